import { safeDecodeUri } from "@app/state/app-store/drawingNames";
import { isPlainObject } from "@quorvel/core/plainObject";
import { askServer, readAnswer, readJsonAnswer, serverBase } from "./serverRequests";
import { currentSignIn, keepSignIn, type SignIn } from "./signIns";

/** How people can sign in at a session server. */
export interface AuthConfig {
  /** Nothing works there without an account. */
  readonly needsAccount: boolean;
  /** New accounts may be made. */
  readonly register: boolean;
  /** The provider that vouches for people; null without one. */
  readonly oidc: { readonly label: string } | null;
  /** What the server still lacks for such a provider. */
  readonly oidcMissing: readonly string[];
}

const PASSWORD = "password";
/** After this a server that says nothing counts as one that doesn't answer. */
const PATIENCE_MS = 30_000;
const MAX_ERROR = 300;
/** How long a sign-in counts as good where the clock can't tell. */
const WRONG_CLOCK_MS = 12 * 3_600_000;

/** Null when the server can't be asked. */
export async function fetchAuthConfig(server: string, signal?: AbortSignal): Promise<AuthConfig | null> {
  const limit = AbortSignal.timeout(PATIENCE_MS);
  try {
    const answer = await askServer(server, "/api/auth/config", {
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    const config = await readJsonAnswer(answer);
    return isPlainObject(config) ? readConfig(config) : null;
  } catch {
    return null;
  }
}

function readConfig({ mode, register, oidc, oidcMissing }: Readonly<Record<string, unknown>>): AuthConfig {
  const label = isPlainObject(oidc) ? oidc.label : null;
  return {
    needsAccount: mode === "accounts",
    register: register === true,
    oidc: isPlainObject(oidc) ? { label: typeof label === "string" && label ? label : "Quorvel" } : null,
    oidcMissing: Array.isArray(oidcMissing) ? oidcMissing.filter((item) => typeof item === "string") : [],
  };
}

export function signIn(server: string, email: string, password: string): Promise<SignIn> {
  return signInBy(server, "/api/auth/sign-in", { email, password }, PASSWORD);
}

export function register(server: string, email: string, name: string, password: string): Promise<SignIn> {
  return signInBy(server, "/api/auth/register", { email, name, password }, PASSWORD);
}

/** Takes the code that a provider sent the person back with. */
export function redeemSignIn(server: string, code: string, via: string): Promise<SignIn> {
  return signInBy(server, "/api/auth/oidc/redeem", { code }, via);
}

async function signInBy(server: string, path: string, body: object, via: string): Promise<SignIn> {
  const { token, account, expires } = await readAnswer(await postSoon(server, path, body));
  const { email, name } = isPlainObject(account) ? account : {};
  if (typeof token !== "string" || !token || typeof email !== "string" || typeof expires !== "string") {
    throw new Error("The session server's answer could not be read.");
  }
  const signedIn = { token, email, name: typeof name === "string" ? name : "", expires: expiryHere(expires), via };
  keepSignIn(server, signedIn);
  return signedIn;
}

/** By a clock that is ahead, a new sign-in could be over already. The server says when it is. */
function expiryHere(expires: string): string {
  const isOver = Date.parse(expires) <= Date.now();
  return isOver ? new Date(Date.now() + WRONG_CLOCK_MS).toISOString() : expires;
}

async function postSoon(server: string, path: string, body: object, headers?: Record<string, string>) {
  const signal = AbortSignal.timeout(PATIENCE_MS);
  try {
    return await askServer(server, path, { body, headers, signal });
  } catch (error) {
    throw signal.aborted ? new Error(`The session server at ${server} is not answering.`) : error;
  }
}

/** The person is signed out here, whatever the server says to it. */
export async function signOut(server: string): Promise<void> {
  const current = currentSignIn(server);
  keepSignIn(server, null);
  if (!current) return;
  await postSoon(server, "/api/auth/sign-out", {}, { Authorization: `Bearer ${current.token}` }).catch(() => {});
}

/** Where the person signs in with a provider, who then sends them back to this page. */
export function oidcStartAddress(server: string, returnAddress = location.origin + location.pathname): string {
  return `${serverBase(server)}/api/auth/oidc/start?return=${encodeURIComponent(returnAddress)}`;
}

export type SignInReturn = { readonly code: string } | { readonly error: string };

/** What the page's address tells of a sign-in with a provider; null for any other address. */
export function parseSignInReturn(fragment: string): SignInReturn | null {
  const [, code] = /^#\/signin\/([\w-]{10,100})$/.exec(fragment) ?? [];
  if (code) return { code };
  const [, error] = /^#\/signin-failed\/(.*)$/s.exec(fragment) ?? [];
  if (error === undefined) return null;
  return { error: safeDecodeUri(error)?.slice(0, MAX_ERROR) || "Sign-in failed." };
}
