import { signInPage, type CognitoParams } from "./awsparameters.js";

/** What the page that opened the sign-in window puts on it. */
export interface SignInRequest {
  regionName: string;
  identityPoolId: string;
  cognitoParams: CognitoParams;
}

/** What comes back from the sign-in window, and what it is told at the end. */
export interface TokenMessage {
  aws_id_token: string;
}
export type ResultMessage = { success: string } | { failure: string; error: string };

declare global {
  interface Window {
    /** Only the sign-in window has it. */
    authParams?: SignInRequest;
  }
}

/** Milliseconds for the whole sign-in. */
const longestWait = 20_000;

function isToken(data: unknown): data is TokenMessage {
  return typeof (data as TokenMessage | null)?.aws_id_token === "string";
}

/**
 * Lets the user sign in in a window of its own. `exchange` makes something of the token that comes
 * back, and the window tells the user how that went.
 */
export async function signIn<Result>(
  request: SignInRequest,
  exchange: (idToken: string) => Promise<Result>,
): Promise<Result> {
  const popup = window.open(signInPage, "_blank", "width=400,height=400");
  if (!popup) {
    throw new Error("The browser kept the sign-in window closed. Please allow it to open windows.");
  }
  const listeners = new AbortController();
  const { signal } = listeners;
  const token = new Promise<string>((resolve, reject) => {
    const handOver = () => {
      popup.authParams = request;
      popup.dispatchEvent(new Event("handleIncoming"));
    };
    window.addEventListener("awsready", handOver, { once: true, signal });
    const receive = ({ data, origin, source }: MessageEvent) => {
      if (origin === location.origin && source === popup && isToken(data)) {
        resolve(data.aws_id_token);
      }
    };
    window.addEventListener("message", receive, { signal });
    const timer = setTimeout(
      () => reject(new Error("Timed out waiting for AWS to respond")),
      longestWait,
    );
    signal.addEventListener("abort", () => clearTimeout(timer));
  });
  const tell = (message: ResultMessage) => popup.postMessage(message, location.origin);
  const idToken = await token.finally(() => listeners.abort());
  try {
    const result = await exchange(idToken);
    tell({ success: "auth complete" });
    popup.close();
    return result;
  } catch (error) {
    tell({ failure: "auth failed", error: String(error) });
    throw error;
  }
}
