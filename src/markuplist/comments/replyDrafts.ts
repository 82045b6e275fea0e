import { browserStorage, storedText } from "@app/state/browserStorage";
import { normaliseRuns, type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";

/** Replies that aren't sent yet, by markup. */
export interface ReplyDrafts {
  readonly drafts: { readonly [markupId: string]: string };
  /** The same with their looks, where they have any. */
  readonly richDrafts: { readonly [markupId: string]: readonly RichTextRun[] };
}

const KEY = "quorvel-markup.reply-drafts";
const MAX_DRAFTS = 200;
const MAX_LENGTH = 1_000_000;

/** Those of the last time: a window may close on a half written reply. */
export function readReplyDrafts(): ReplyDrafts {
  // Any text may be an id.
  const drafts: { [id: string]: string } = Object.create(null);
  const richDrafts: { [id: string]: readonly RichTextRun[] } = Object.create(null);
  for (const [id, text, runs] of storedEntries()) {
    if (typeof id !== "string" || typeof text !== "string" || text === "") continue;
    drafts[id] = text;
    const rich = Array.isArray(runs) ? normaliseRuns(runs.filter(isRun)) : [];
    if (rich.length > 0 && runsText(rich) === text) richDrafts[id] = rich;
  }
  return { drafts, richDrafts };
}

function storedEntries(): unknown[][] {
  const stored = storedText(KEY) ?? "";
  const list = stored.length <= MAX_LENGTH ? parseJson(stored) : null;
  return Array.isArray(list) ? list.filter(Array.isArray).slice(-MAX_DRAFTS) : [];
}

function isRun(run: unknown): run is RichTextRun {
  if (!isPlainObject(run) || typeof run.text !== "string") return false;
  return run.colour === undefined || typeof run.colour === "string";
}

export function writeReplyDrafts({ drafts, richDrafts }: ReplyDrafts): void {
  const entries = Object.entries(drafts).slice(-MAX_DRAFTS);
  try {
    const storage = browserStorage();
    if (entries.length === 0) storage?.removeItem(KEY);
    else storage?.setItem(KEY, JSON.stringify(entries.map(([id, text]) => [id, text, richDrafts[id] ?? null])));
  } catch {
    // Without storage they last until the page is closed.
  }
}
