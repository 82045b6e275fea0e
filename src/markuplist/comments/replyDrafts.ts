import { originOf } from "@app/collab/library/store/origins";
import { onSaved } from "@app/drawings/save-state/runSave";
import { EntryStore } from "@app/state/browserDatabase";
import type { Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { normaliseRuns, type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { isPlainObject } from "@quorvel/core/plainObject";

/** Replies that aren't sent yet, by markup. */
export interface ReplyDrafts {
  readonly drafts: { readonly [markupId: string]: string };
  /** As `drafts`, with their looks, where they have any. */
  readonly richDrafts: { readonly [markupId: string]: readonly RichTextRun[] };
}

/** What the browser keeps of a drawing's: they are no part of it, and outlive its saves. */
interface KeptReplies {
  /** Where the drawing lives. */
  readonly home: string;
  readonly replies: readonly (readonly [markupId: string, text: string, runs: readonly RichTextRun[] | null])[];
}

export const NO_REPLIES: ReplyDrafts = Object.freeze({ drafts: {}, richDrafts: {} });
const MAX_DRAFTS = 200;
const KEEP_MS = 300;

const store = new EntryStore<KeptReplies>("quorvel-replies", "replies", "home");

/** Those that will be kept in a moment. */
const waiting = new Set<RepliesOfDrawing>();
globalThis.window?.addEventListener("pagehide", () => {
  for (const replies of waiting) replies.keep();
});

/** The half replies of one drawing, from its first showing until its tab closes. */
class RepliesOfDrawing {
  now: ReplyDrafts = NO_REPLIES;
  #reading: Promise<void> | null = null;
  #home: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly drawing: Drawing) {}

  /** Brings back those of the last time, once. It fails while the browser's storage can't be read, and may be asked again. */
  read(): Promise<void> {
    this.#reading ??= this.#read().catch((error) => {
      this.#reading = null;
      throw error;
    });
    return this.#reading;
  }

  /** What was typed since is newer. */
  async #read(): Promise<void> {
    // Whoever opens the drawing says where it comes from, and the library does so once its markups are there.
    await inTurn(() => {});
    await engineInFront().settleBackgroundWork("reading");
    this.#home = homeOf(this.drawing);
    const kept = this.#home === null ? undefined : await store.get(this.#home);
    const read = repliesIn(kept?.replies);
    this.now = {
      drafts: { ...read.drafts, ...this.now.drafts },
      richDrafts: { ...read.richDrafts, ...this.now.richDrafts },
    };
  }

  change(now: ReplyDrafts): void {
    this.now = now;
    waiting.add(this);
    this.#timer ??= setTimeout(() => this.keep(), KEEP_MS);
  }

  keep(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    waiting.delete(this);
    void this.#write().catch((error) => console.warn("Half replies could not be kept:", error));
  }

  async #write(): Promise<void> {
    await this.read(); // or what was kept before would be written over
    const [before, home] = [this.#home, homeOf(this.drawing)];
    this.#home = home;
    const { drafts, richDrafts } = this.now;
    const replies = Object.entries(drafts)
      .slice(-MAX_DRAFTS)
      .map(([id, text]) => [id, text, richDrafts[id] ?? null] as const);
    const isMoved = before !== null && before !== home;
    if (home === null) return;
    if (replies.length > 0) await store.change([{ home, replies }], isMoved ? [before] : []);
    else await store.change([], isMoved ? [before, home] : [home]);
  }

  /** The drawing may live elsewhere from now on. */
  followHome(): void {
    if (homeOf(this.drawing) !== this.#home && this.now !== NO_REPLIES) this.keep();
  }
}

const known = new WeakMap<Drawing, RepliesOfDrawing>();

export function repliesOf(drawing: Drawing): RepliesOfDrawing {
  const replies = known.get(drawing) ?? new RepliesOfDrawing(drawing);
  known.set(drawing, replies);
  return replies;
}

/** For whoever gives the drawing another home. */
export function moveReplies(drawing: Drawing): void {
  known.get(drawing)?.followHome();
}

onSaved(moveReplies);

/** Null for one that nobody can open again. */
function homeOf(drawing: Drawing): string | null {
  const home = drawing.token ?? libraryHooks.fileOf?.(drawing) ?? drawing.drafts[0]?.key;
  if (home) return home;
  const origin = originOf(drawing);
  return origin?.kind === "session" ? `session ${origin.id}` : null;
}

function repliesIn(kept: unknown): ReplyDrafts {
  // Any text may be an id.
  const drafts: { [id: string]: string } = Object.create(null);
  const richDrafts: { [id: string]: readonly RichTextRun[] } = Object.create(null);
  const entries = Array.isArray(kept) ? kept.filter(Array.isArray).slice(-MAX_DRAFTS) : [];
  for (const [id, text, runs] of entries) {
    if (typeof id !== "string" || typeof text !== "string" || text === "") continue;
    drafts[id] = text;
    const rich = Array.isArray(runs) ? normaliseRuns(runs.filter(isRun)) : [];
    if (rich.length > 0 && runsText(rich) === text) richDrafts[id] = rich;
  }
  return { drafts, richDrafts };
}

function isRun(run: unknown): run is RichTextRun {
  if (!isPlainObject(run) || typeof run.text !== "string") return false;
  return run.colour === undefined || typeof run.colour === "string";
}
