import { hubStore } from "@app/adapter/models/hubStore";
import { SETTINGS_KEY } from "@app/model/hub/hubState";
import { storedText } from "@app/state/browserStorage";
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
  const stored = parseJson(storedText(SETTINGS_KEY));
  if (isPlainObject(stored) && typeof stored.sessionServer === "string") return sessionServer;
  const settings = await fetchSiteSettings(signal);
  const { session } = settings;
  const server = isPlainObject(session) ? session.server : null;
  return typeof server === "string" && /^https?:\/\/[^/]/i.test(server) ? server : sessionServer;
}
