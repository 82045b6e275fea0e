import { DEFAULT_SESSION_SERVER } from "@app/model/hub/hubState";
import { keptText } from "@app/model/keptSetting";
import { hubStore } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** The optional file beside the page in which a site keeps its settings. */
const SITE_SETTINGS = "integrations.json";

type SiteSettings = Readonly<Record<string, unknown>>;

/** An empty object when the site keeps none, and when they can't be read. */
export async function fetchSiteSettings(signal?: AbortSignal): Promise<SiteSettings> {
  return (await askSite(signal)) ?? {};
}

/** Null without a network: the page itself is kept in the browser. */
async function askSite(signal?: AbortSignal): Promise<SiteSettings | null> {
  const answer = await fetch(SITE_SETTINGS, { cache: "no-store", signal }).catch(() => null);
  if (!answer) return null;
  if (!answer.ok || !answer.headers.get("Content-Type")?.includes("json")) return {};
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
  return serverIn(await fetchSiteSettings(signal)) ?? sessionServer;
}

function serverIn({ session }: SiteSettings): string | null {
  const server = isPlainObject(session) ? session.server : null;
  return typeof server === "string" && /^https?:\/\/[^/]/i.test(server) ? server : null;
}

let named: Promise<string | null> | null = null;
/** Who starts without a network comes back to the server that has their work. */
const namedLast = keptText("quorvel-hub.site-server", (text) => text || null, String);

/** The session server that the site names, asked for once; null where it names none, or the page reaches no server. */
export function serverNamedBySite(): Promise<string | null> {
  named ??= reachesServers() ? fetchNamedServer() : Promise.resolve(null);
  return named;
}

async function fetchNamedServer(): Promise<string | null> {
  const settings = await askSite();
  if (!settings) {
    named = null; // asked again the next time
    return namedLast.get();
  }
  const server = serverIn(settings);
  namedLast.set(server ?? "");
  return server;
}

/** From now on everything asks the server that the site names, unless the person chose one. */
export async function adoptSiteServer(): Promise<void> {
  const sessionServer = await serverNamedBySite();
  if (sessionServer === null) return;
  hubStore.set(({ settings }) => {
    const isChosen = settings.sessionServer !== DEFAULT_SESSION_SERVER;
    return isChosen ? {} : { settings: { ...settings, sessionServer } };
  });
}
