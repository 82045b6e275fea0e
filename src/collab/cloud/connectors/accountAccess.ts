import type { CloudAccount } from "@app/model/hub/accounts";
import { localStore } from "../../library/store/opened";
import { oneAtATime } from "../../oneAtATime";
import { serviceState } from "../serviceCatalogue";
import { oauthEndpoints } from "../sign-in/oauthEndpoints";
import { isOAuthTokens, type OAuthTokens, refreshOAuthToken } from "../sign-in/oauthTokens";
import { bearerHttp, type Http } from "./http";

/** How the requests of an account reach its service. Tokens are read when one is sent, and kept nowhere else. */

const tokenKey = (accountId: string) => `token:${accountId}`;

/** They remember what was stored there, until the page is closed. */
const testServices = new Map<string, Promise<Http>>();

/** Fails with a sentence when the account can't be used here. */
export async function httpOf(account: CloudAccount): Promise<Http> {
  if (account.mode === "test") return testServiceOf(account);
  const { spec, live, missing, values } = serviceState(account.service);
  if (!live) {
    const labels = missing.map(({ label }) => label).join(", ") || "nothing";
    throw new Error(`${spec.label} is not configured for live use. Missing: ${labels}.`);
  }
  const token = () => validToken(account);
  if (account.service !== "procore") return bearerHttp(token);
  return bearerHttp(token, { "Procore-Company-Id": values.companyId ?? "0" });
}

function testServiceOf({ id, service }: CloudAccount): Promise<Http> {
  const found = testServices.get(id);
  if (found) return found;
  const made = import("../test-services/makeTestService").then(({ makeTestService }) => makeTestService(service));
  testServices.set(id, made);
  made.catch(() => testServices.delete(id));
  return made;
}

async function validToken(account: CloudAccount): Promise<string> {
  const tokens = await keptTokens(account.id);
  return isValid(tokens) ? tokens.accessToken : renewToken(account);
}

const isValid = ({ expires }: OAuthTokens) => Date.now() <= expires;

/** Many services take a refresh token only once: whoever comes second uses what the first one got. */
function renewToken({ id, service }: CloudAccount): Promise<string> {
  return oneAtATime(`quorvel-cloud ${tokenKey(id)}`, async () => {
    const tokens = await keptTokens(id);
    if (isValid(tokens)) return tokens.accessToken;
    const { values } = serviceState(service);
    const renewed = await refreshOAuthToken(oauthEndpoints(service, values)!, values.clientId ?? "", tokens);
    // An account that was disconnected meanwhile stays so.
    await localStore().changeKv(tokenKey(id), (kept) => (isOAuthTokens(kept) ? renewed : null));
    return renewed.accessToken;
  });
}

async function keptTokens(accountId: string): Promise<OAuthTokens> {
  const kept = await localStore().getKv(tokenKey(accountId));
  if (!isOAuthTokens(kept)) throw new Error("Connect the account again.");
  return kept;
}

export function keepTokens(accountId: string, tokens: OAuthTokens): Promise<void> {
  return localStore().setKv(tokenKey(accountId), tokens);
}

/** The account's sign-in, and what its test service was given. */
export async function forgetAccess(accountId: string): Promise<void> {
  testServices.delete(accountId);
  await localStore().setKv(tokenKey(accountId), null);
}
