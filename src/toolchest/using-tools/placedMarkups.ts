import {
  adoptExistingNumbers,
  isCounterOf,
  type NumberingCounter,
  recordPlaced,
  takeNumber,
} from "@app/model/countNumbering";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { linkToEngine } from "@app/model/saved-tools/toolLinks";
import { symbolLabelPlace } from "@app/model/tool-registry/controlsSymbols";
import { appStore } from "@app/state/app-store/appStore";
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

/** Gives markups the number and the link of their tool. One undo takes all of it back with them. */
export function finishPlacement(tool: SavedTool, placement: Placement): void {
  if (!isNumbering(tool) && !tool.link) return;
  callEngine("Numbering", (adapter) =>
    adapter.asOneHistoryStep(() => {
      if (isNumbering(tool)) numberMarkups(adapter, tool, placement);
      // The last one: a link ends the step that it is in.
      linkMarkups(tool, placement.ids);
    }, placement.ids[0]),
  );
}

function numberMarkups(adapter: DrawingEngine, tool: NumberingTool, { page, ids, isDrawn }: Placement): void {
  const doc = countedDrawing(frontDrawing());
  const { text, value, counter } = takeNumber(tool.sequence, tool.counter, doc, page, standingNumbers(ids));
  const tagged = isDrawn ? tagDrawn(adapter, tool, ids[0]!, text) : tagCopy(adapter, ids, text);
  if (!tagged) return;
  const placed = recordPlaced(counter, tagged, page, value);
  // Those that it passes over are its own from now on: their numbers close up with the others.
  const isNewHere = !isCounterOf(tool.counter, doc);
  putCounters(new Map([[tool.id, isNewHere ? withStanding(tool, placed) : placed]]));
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
