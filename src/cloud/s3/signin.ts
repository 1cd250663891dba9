import { signInPage, type CognitoParams } from "./awsparameters.js";

/** The data that a page passes to the sign-in window that it has opened. */
export interface SignInRequest {
  regionName: string;
  identityPoolId: string;
  cognitoParams: CognitoParams;
}

/** The message from the sign-in window. */
export interface TokenMessage {
  aws_id_token: string;
}
export type ResultMessage = { success: string } | { failure: string; error: string };

declare global {
  interface Window {
    /** Only set in the sign-in window. */
    authParams?: SignInRequest;
  }
}

/** How many milliseconds the whole sign-in may take. */
const longestWait = 20_000;

function isToken(data: unknown): data is TokenMessage {
  return typeof (data as TokenMessage | null)?.aws_id_token === "string";
}

/**
 * Lets the user sign in, in a separate window. `exchange` uses the token that the window sends
 * back. The window then tells the user whether it worked.
 */
export async function signIn<Result>(
  request: SignInRequest,
  exchange: (idToken: string) => Promise<Result>,
): Promise<Result> {
  const popup = window.open(signInPage, "_blank", "width=400,height=400");
  if (!popup) {
    throw new Error(
      "The browser blocked the sign-in window. Please allow this page to open windows.",
    );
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
