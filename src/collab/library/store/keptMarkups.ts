import { comingScales } from "@app/adapter/markups/exchange/comingScales";
import { followPerson, type TouchedMarkups } from "@app/adapter/markups/exchange/touchedMarkups";
import type { ComingScales } from "@app/state/app-store/appState";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";

/** The markups that the library keeps beside a file, until the open drawing has them. */
interface WaitingMarkups {
  readonly xfdf: string;
  readonly laid: (isLaid: boolean) => void;
  readonly touched: TouchedMarkups;
  unfollow: (() => void) | null;
  /** The drawing was left before it had them. */
  isLate: boolean;
}

const waiting = new Map<string, WaitingMarkups>();
/** How often another drawing came to the front. */
let showings = 0;

/**
 * Has a drawing get these markups, in place of those in its file, before any drafts are laid over it. To be called before it
 * is opened under this id. The promise tells whether it has them; it waits while the drawing isn't in front.
 */
export function awaitMarkups(drawingId: string, xfdf: string): Promise<boolean> {
  return new Promise((laid) => {
    waiting.set(drawingId, { xfdf, laid, touched: new Map(), unfollow: null, isLate: false });
  });
}

export function areAwaited(drawingId: string): boolean {
  return waiting.has(drawingId);
}

export function scalesAwaited({ id, pageIds }: Drawing): ComingScales | null {
  const kept = waiting.get(id);
  return kept ? comingScales(kept.xfdf, pageIds.length) : null;
}

export function dropAwaitedMarkups(drawingId: string): void {
  waiting.get(drawingId)?.unfollow?.();
  waiting.delete(drawingId);
}

/** False when the drawing was left meanwhile: then it gets them when it comes back. */
export async function layMarkups(drawing: Drawing): Promise<boolean> {
  const kept = waiting.get(drawing.id);
  if (!kept) return true;
  let isLaid = true;
  try {
    for (let showing = -1; showing !== showings; ) {
      if (frontDrawing() !== drawing) {
        kept.isLate = true;
        return false;
      }
      showing = showings;
      await engineFor(drawing).replaceMarkups(kept.xfdf, kept.touched); // does nothing when the drawing is left meanwhile
    }
  } catch (error) {
    isLaid = false;
    reportEngineFailure("Loading saved markups", error);
  }
  dropAwaitedMarkups(drawing.id);
  kept.laid(isLaid);
  return true;
}

onFrontChange(({ drawing }) => {
  showings++;
  const kept = drawing && waiting.get(drawing.id);
  if (!kept) return;
  kept.unfollow ??= followPerson(drawing, kept.touched);
  if (!kept.isLate) return;
  kept.isLate = false;
  const laying = layMarkups(drawing).then(async (isLaid) => {
    if (isLaid) await draftHooks.layOver?.(drawing);
  });
  engineFor(drawing).trackBackgroundWork(laying, "reading");
});
