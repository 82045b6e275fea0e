import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { Colour, Quad } from "@quorvel/core/geometry/geometry";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectUnionAll } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextRange } from "@quorvel/text/page-text/building/pageText";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { textOfRange } from "@quorvel/text/page-text/textSelection";
import { engineHandles } from "../menu-actions/selectedText";

/** The name of the highlights that show it. */
const SELECTION = "selection";
const OPACITY = 0.28;
const BLUE: Colour = { r: 15, g: 103, b: 224, a: 1 };

/** Marks a range of a page's text as selected, in place of what was marked before. Null marks nothing. */
export function showTextSelection(range: TextRange | null): void {
  const handles = engineHandles();
  handles?.viewer.highlights.clear(SELECTION);
  const pageText = range && handles?.seenText?.peek(range.page);
  if (!handles || !pageText) return;
  const quads = rangeQuads(pageText, range);
  handles.viewer.highlights.set(range.page, SELECTION, quads, { colour: selectionColour(), mode: "fill" });
}

function selectionColour(): Colour {
  const accent = getComputedStyle(document.documentElement).getPropertyValue("--accent").trim();
  return { ...(parseHexColour(accent) ?? BLUE), a: OPACITY };
}

/** Offers what can be done with the range that is marked; with null nothing is selected. */
export function commitTextSelection(range: TextRange | null): void {
  const pageText = range && engineHandles()?.seenText?.peek(range.page);
  const box = pageText && clientBoxOf(range.page, rangeQuads(pageText, range));
  if (!pageText || !box) {
    viewerStore.set({ textSelection: null });
    return;
  }
  const { page, start, end } = range;
  const text = textOfRange(pageText, range);
  viewerStore.set({ textSelection: { page, start, end, text, pageText, box }, menu: null });
}

/** True when there was a selection. */
export function clearTextSelection(): boolean {
  showTextSelection(null);
  const isSelected = viewerStore.get().textSelection !== null;
  if (isSelected) viewerStore.set({ textSelection: null });
  return isSelected;
}

/** What can be done with the text stays beside it while the sheet moves. */
export function followTextSelection(): void {
  const { textSelection } = viewerStore.get();
  const box = textSelection && clientBoxOf(textSelection.page, rangeQuads(textSelection.pageText, textSelection));
  if (box) viewerStore.set({ textSelection: { ...textSelection, box } });
}

function clientBoxOf(page: PageIndex, quads: readonly Quad[]): ClientRect | null {
  if (quads.length === 0) return null;
  const { x1, y1, x2, y2 } = rectUnionAll(quads.map(rectFromQuad));
  const place = callEngine("Selecting text", (adapter) =>
    adapter.pdfSpanClientRect(page, { x: x1, y: y1 }, { x: x2, y: y2 }),
  );
  return place ?? null;
}
