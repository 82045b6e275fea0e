/*
 * Runs the OAuth code flow with PKCE in a popup window. A random verifier and state are made for
 * each sign-in; the hash of the verifier and the state go out with the address, and the window's
 * answer comes back as a message. Only an answer with the same state gets its code exchanged for
 * tokens. One sign-in waits at a time, tracked by a variable of the module.
 */
import type { CloudServiceId } from "@app/model/hub/accounts";
import { isPlainObject } from "@quorvel/core/plainObject";
import { digest } from "@quorvel/forms/digital/keys/provider/digests";
import { urlBase64 } from "../urlBase64";
import { type OAuthEndpoints, oauthEndpoints, type ServiceValues } from "./oauthEndpoints";
import { exchangeOAuthCode, type OAuthTokens } from "./oauthTokens";

/** What the page `oauth` tells the window that opened it. */
interface ReturnedAnswer {
  /**
   * Typed unknown because the members come out of a window message; signInWithOAuth checks them
   * before use.
   */
  readonly code: unknown;
  readonly state: unknown;
  readonly error: unknown;
}

/** Lets the person sign in to a service in a small window. Fails with a sentence. */
export async function signInWithOAuth(service: CloudServiceId, values: ServiceValues): Promise<OAuthTokens> {
  const endpoints = oauthEndpoints(service, values);
  const { clientId } = values;
  if (!endpoints || !clientId) throw new Error("This service is not configured for live use.");
  const redirectUri = values.redirectUri ?? new URL("/oauth", location.origin).href;
  const verifier = randomText(48);
  const state = randomText(16);
  const challenge = urlBase64(await digest("SHA-256", new TextEncoder().encode(verifier)));
  const answer = await askInWindow(authoriseAddress(endpoints, { clientId, redirectUri, challenge, state }));
  // Checked before anything else in the answer is used, since another state means that it belongs
  // to another sign-in.
  if (answer.state !== state) throw new Error("Sign-in answer did not match; try again.");
  if (answer.error) throw new Error(`Sign-in refused: ${String(answer.error).slice(0, MAX_ERROR)}`);
  if (typeof answer.code !== "string" || !answer.code) throw new Error("The service did not return a token.");
  return exchangeOAuthCode(endpoints, clientId, redirectUri, answer.code, verifier);
}

const MAX_ERROR = 200;

/**
 * The length is in bytes, not characters: 48 bytes become 64 characters, within the 43 to 128 that
 * PKCE allows for a verifier.
 */
function randomText(bytes: number): string {
  return urlBase64(crypto.getRandomValues(new Uint8Array(bytes)));
}

interface AuthoriseRequest {
  readonly clientId: string;
  readonly redirectUri: string;
  readonly challenge: string;
  readonly state: string;
}

function authoriseAddress(
  { authorise, scope, extra }: OAuthEndpoints,
  { clientId, redirectUri, challenge, state }: AuthoriseRequest,
): string {
  // An empty scope spreads to nothing, so the parameter is left out instead of being sent empty.
  const query = new URLSearchParams({
    response_type: "code",
    client_id: clientId,
    redirect_uri: redirectUri,
    code_challenge: challenge,
    code_challenge_method: "S256",
    state,
    ...(scope && { scope }),
    ...extra,
  });
  return `${authorise}?${query}`;
}

const LOOK_MS = 500;

/** Gives up the sign-in that is waiting: the next one takes its window. */
let giveUp = () => {};

function askInWindow(address: string): Promise<ReturnedAnswer> {
  return new Promise((resolve, reject) => {
    // The fixed name makes a second sign-in reuse the window of the first.
    const popup = window.open(address, "quorvel-signin", "popup,width=520,height=680");
    if (!popup) {
      reject(new Error("The sign-in window was blocked. Allow pop-ups for this site and try again."));
      return;
    }
    // Has to run before giveUp is set anew below, or it would end this sign-in instead of the
    // earlier one. A blocked window returns above, so the earlier one goes on waiting then.
    giveUp();
    const end = () => {
      clearInterval(timer);
      window.removeEventListener("message", hear);
      giveUp = () => {};
    };
    giveUp = () => {
      end();
      reject(new Error("Sign-in was closed before it finished."));
    };
    const hear = ({ origin, data }: MessageEvent<unknown>) => {
      // Other messages are passed over and the waiting goes on, because extensions and other
      // frames may post here too.
      if (origin !== location.origin || !isPlainObject(data) || data.type !== "quorvel-oauth") return;
      end();
      popup.close();
      resolve({ code: data.code, state: data.state, error: data.error });
    };
    // The opener gets no event when the person closes the window, so it is looked at twice a
    // second.
    const timer = setInterval(() => {
      if (popup.closed) giveUp();
    }, LOOK_MS);
    window.addEventListener("message", hear);
  });
}
