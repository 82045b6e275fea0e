/*
 * Trades a sign-in code, or an earlier refresh token, for the tokens of an account. Both ways post
 * a form to the service's token address and read the answer alike; they differ in what happens
 * when no new refresh token comes back. Nothing is stored here: the caller keeps the result and
 * hands it in again to renew it.
 */
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { OAuthEndpoints } from "./oauthEndpoints";

/** What lets the application use a person's account. It is kept with the library, and goes to the service alone. */
export interface OAuthTokens {
  readonly accessToken: string;
  /** Null when the service lets nobody renew the sign-in. */
  readonly refreshToken: string | null;
  /** In milliseconds since 1970. */
  readonly expires: number;
}

/**
 * Checks the shape alone, so tokens that have expired pass too. A refreshToken that is undefined
 * fails; it has to be a text or null.
 */
export function isOAuthTokens(value: unknown): value is OAuthTokens {
  return (
    isPlainObject(value) &&
    typeof value.accessToken === "string" &&
    (value.refreshToken === null || typeof value.refreshToken === "string") &&
    typeof value.expires === "number"
  );
}

export async function exchangeOAuthCode(
  { token }: OAuthEndpoints,
  clientId: string,
  redirectUri: string,
  code: string,
  verifier: string,
): Promise<OAuthTokens> {
  // The redirect address must equal the one in the authorise request, and the verifier must be the
  // text whose hash was sent there, or the service refuses the code.
  const answer = await postForm(token, {
    grant_type: "authorization_code",
    code,
    client_id: clientId,
    redirect_uri: redirectUri,
    code_verifier: verifier,
  });
  if (!answer.ok) throw new Error(`Sign-in failed (${answer.status}).`);
  return tokensIn(answer, null);
}

export async function refreshOAuthToken(
  { token }: OAuthEndpoints,
  clientId: string,
  { refreshToken }: OAuthTokens,
): Promise<OAuthTokens> {
  if (!refreshToken) throw new Error("Sign in again; this connection cannot renew itself.");
  const answer = await postForm(token, {
    grant_type: "refresh_token",
    refresh_token: refreshToken,
    client_id: clientId,
  });
  if (!answer.ok) throw new Error("Sign in again; the connection has expired.");
  // The old refresh token goes along because many services send no new one when renewing.
  return tokensIn(answer, refreshToken);
}

async function postForm(address: string, fields: Readonly<Record<string, string>>): Promise<Response> {
  try {
    return await fetch(address, {
      method: "POST",
      headers: { "Content-Type": "application/x-www-form-urlencoded" },
      body: new URLSearchParams(fields).toString(),
      credentials: "omit",
      cache: "no-store",
      referrerPolicy: "no-referrer",
      redirect: "error", // codes and tokens go to this address, and no further
    });
  } catch {
    // Reached when fetch itself fails, as without a network or on a redirect. A status such as 400
    // doesn't throw, which is why the callers look at ok.
    throw new Error(`${new URL(address).host} is not answering, so nobody could be signed in. Try again.`);
  }
}

const HOUR = 3600;
/** They are renewed a little before they end. */
const SPARE_MS = 60_000;

async function tokensIn(answer: Response, refreshToken: string | null): Promise<OAuthTokens> {
  const value = parseJson(await answer.text().catch(() => null));
  // Anything but a plain object counts as an empty one and ends in the same error as a missing
  // token.
  const { access_token, refresh_token, expires_in } = isPlainObject(value) ? value : {};
  if (typeof access_token !== "string" || !access_token) throw new Error("The service did not return a token.");
  // With expires_in 1800 the tokens count as expired after 1,740 seconds. An absent, zero or
  // unreadable value is taken as an hour, so 3,540 seconds.
  return {
    accessToken: access_token,
    refreshToken: typeof refresh_token === "string" && refresh_token ? refresh_token : refreshToken,
    expires: Date.now() + (Number(expires_in) || HOUR) * 1000 - SPARE_MS,
  };
}
