import { type NumberingCounter, recordPlaced, takeNumber } from "@app/model/count-numbering/numbering";
import { adoptExistingNumbers } from "@app/model/count-numbering/renumbering";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { linkToEngine } from "@app/model/saved-tools/toolLinks";
import { symbolLabelPlace } from "@app/model/tool-registry/controlsSymbols";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { chestHooks } from "../chestHooks";
import { countedDrawing, isNumbering, type NumberingTool, putCounters } from "./counters";
import { labelledMarkups, standingNumbers } from "./standingNumbers";

/** Markups that a saved tool has just put on the sheet. */
export interface Placement {
  readonly page: PageIndex;
  readonly ids: readonly string[];
  /** Drawn with the tool's style, and not placed as a copy of its shape. */
  readonly isDrawn: boolean;
}

/**
 * What was placed while the markups of the drawing's own file were still being read, with the id of its tool. Which numbers
 * are free isn't known before.
 */
const early = new WeakMap<Drawing, readonly (readonly [string, Placement])[]>();

/** Gives markups the number and the link of their tool. One undo takes all of it back with them. */
export function finishPlacement(toolId: string, placement: Placement): void {
  const drawing = frontDrawing();
  if (drawing && appStore.get().areMarkupsAwaited) {
    early.set(drawing, [...(early.get(drawing) ?? []), [toolId, placement]]);
    return;
  }
  // It counts on with each placement.
  const tool = appStore.get().savedTools.find(({ id }) => id === toolId);
  if (!tool || (!isNumbering(tool) && !tool.link)) return;
  callEngine("Numbering", (adapter) =>
    adapter.asOneHistoryStep(() => {
      if (isNumbering(tool)) numberMarkups(adapter, tool, placement);
      // The last one: a link ends the step that it is in.
      linkMarkups(tool, placement.ids);
    }, placement.ids[0]),
  );
}

/** To be called whenever the markups of the drawing in front may all be there. */
export function finishEarlyPlacements(drawing: Drawing): void {
  const waiting = early.get(drawing);
  if (!waiting || appStore.get().areMarkupsAwaited || frontDrawing() !== drawing) return;
  early.delete(drawing);
  for (const [toolId, placement] of waiting) {
    if (drawing.store.has(placement.ids[0]!)) finishPlacement(toolId, placement);
  }
}

function numberMarkups(adapter: DrawingEngine, tool: NumberingTool, { page, ids, isDrawn }: Placement): void {
  const doc = countedDrawing(frontDrawing());
  const { text, value, counter } = takeNumber(tool.sequence, tool.counter, doc, page, standingNumbers(ids));
  const tagged = isDrawn ? tagDrawn(adapter, tool, ids[0]!, text) : tagCopy(adapter, ids, text);
  if (!tagged) return;
  const placed = recordPlaced(counter, tagged, page, value);
  // Those that it passed over are its own from now on: their numbers close up with the others.
  const hasPassedOver = value !== takeNumber(tool.sequence, tool.counter, doc, page).value;
  putCounters(new Map([[tool.id, hasPassedOver ? withStanding(tool, placed) : placed]]));
}

function withStanding({ id, sequence }: NumberingTool, counter: NumberingCounter): NumberingCounter {
  const others = appStore.get().savedTools.filter((tool) => tool.id !== id && isNumbering(tool));
  return adoptExistingNumbers(
    sequence,
    counter,
    labelledMarkups(),
    others.flatMap((tool) => tool.sequence ?? []),
  );
}

/** Gives the markup and its tag; null for a markup that can't have one, which takes no number. */
function tagDrawn(adapter: DrawingEngine, { symbol }: SavedTool, id: string, text: string): readonly string[] | null {
  if (symbol) adapter.addChestSymbol(id, symbol);
  const tag = adapter.addChestTag(id, text, symbol && symbolLabelPlace(symbol));
  return tag === null ? null : [id, tag];
}

/** The copy has a text of its own for the number. An empty one would only wipe that out. */
function tagCopy(adapter: DrawingEngine, ids: readonly string[], text: string): readonly string[] {
  const tagged = text === "" ? null : adapter.setChestTagText(ids, text);
  return tagged === null ? ids : [tagged, ...ids.filter((id) => id !== tagged)];
}

function linkMarkups({ link }: SavedTool, ids: readonly string[]): void {
  const target = link && linkToEngine(link, appStore.get().doc.pages.length);
  if (target) chestHooks.addLinkOver?.(ids, target.kind === "page" ? { ...target, at: null } : target);
}
