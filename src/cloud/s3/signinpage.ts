/**
 * The small window in which the user signs in to S3. It opens without tokens, goes to the
 * provider's sign-in page, and returns with tokens in its address.
 */
import type { ResultMessage, TokenMessage } from "./signin.js";

function show(title: string, text: string): void {
  document.title = title;
  document.querySelector("p")!.textContent = text;
}

function logIntoUserPool(): void {
  const { cognitoParams } = window.authParams!;
  const domain = cognitoParams.AppWebDomain.trim().replace(/^https:\/\//, "");
  if (!URL.canParse(`https://${domain}`)) {
    return show("Error", `The bucket's App Web Domain is not a web address: ${domain}`);
  }
  const address = new URL("/oauth2/authorize", `https://${domain}`);
  address.search = new URLSearchParams({
    response_type: "token",
    client_id: cognitoParams.ClientId,
    redirect_uri: cognitoParams.RedirectUriSignIn,
    identity_provider: cognitoParams.IdentityProvider,
    scope: cognitoParams.TokenScopesArray.join(" "),
  }).toString();
  location.assign(address);
}

/** Sends the token to the page that opened this window, and shows the result. */
function exchangeTokenForCredentials(opener: Window, answer: string): void {
  window.addEventListener("message", ({ data, origin, source }: MessageEvent<ResultMessage>) => {
    if (origin !== location.origin || source !== opener) return;
    if ("success" in data) show("Done", "Login complete, you may now close this window");
    else show("Error", `An error occured during login.\n\n${data.error}`);
  });
  const token = new URLSearchParams(answer).get("id_token") ?? "";
  opener.postMessage({ aws_id_token: token } satisfies TokenMessage, location.origin);
}

export function startSignInPage(): void {
  const opener = window.opener as Window | null;
  const answer = location.hash.slice(1);
  // The token must not stay in the window's history, even if no page waits for it any more.
  history.replaceState(null, "", location.pathname);
  if (!opener) {
    show("Error", "A viewer opens this page when you choose a file from S3.");
  } else if (answer.includes("&")) {
    exchangeTokenForCredentials(opener, answer);
  } else {
    window.addEventListener("handleIncoming", logIntoUserPool, { once: true });
    opener.dispatchEvent(new Event("awsready"));
  }
}
