import { DEFAULT_SESSION_SERVER } from "@app/model/hub/hubState";
import { hubStore } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** The optional file beside the page in which a site keeps its settings. */
const SITE_SETTINGS = "integrations.json";

/** An empty object when the site keeps none, and when they can't be read. */
export async function fetchSiteSettings(signal?: AbortSignal): Promise<Readonly<Record<string, unknown>>> {
  const answer = await fetch(SITE_SETTINGS, { cache: "no-store", signal }).catch(() => null);
  if (!answer?.ok || !answer.headers.get("Content-Type")?.includes("json")) return {};
  const settings = parseJson(await answer.text().catch(() => null));
  return isPlainObject(settings) ? settings : {};
}

/**
 * The session server of the settings; for people who never chose one, that of the site: `{"session": {"server": "https://…"}}`.
 * Whoever is sent a signing link has no settings yet.
 */
export async function sessionServerOfSite(signal?: AbortSignal): Promise<string> {
  const { sessionServer } = hubStore.get().settings;
  if (sessionServer !== DEFAULT_SESSION_SERVER) return sessionServer;
  const settings = await fetchSiteSettings(signal);
  const { session } = settings;
  const server = isPlainObject(session) ? session.server : null;
  return typeof server === "string" && /^https?:\/\/[^/]/i.test(server) ? server : sessionServer;
}

let adopting: Promise<void> | null = null;

/** From now on everything asks the server that the site names, unless the person chose one. */
export function adoptSiteServer(): Promise<void> {
  adopting ??= reachesServers() ? adopt() : Promise.resolve();
  return adopting;
}

async function adopt(): Promise<void> {
  const sessionServer = await sessionServerOfSite();
  hubStore.set(({ settings }) => {
    const isChosen = settings.sessionServer !== DEFAULT_SESSION_SERVER; // meanwhile
    return isChosen ? {} : { settings: { ...settings, sessionServer } };
  });
}
