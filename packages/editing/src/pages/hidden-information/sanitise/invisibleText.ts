/*
 * Cuts out text that paints nothing: text in rendering mode 3, or filled at opacity 0. Each piece
 * of content comes to a callback with its resources. The callback follows the graphics state
 * through the operators and gives back the shortened text, or null to leave the piece as it is. A
 * piece is cut completely or not at all, and `unread` counts what had to stay.
 */
import { dictEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { applyCuts, type Cut } from "../../content/rewriting/cuts";
import { rewriteContent } from "../../content/rewriting/rewriteContent";
import { TextCutter } from "../../content/rewriting/textCutter";
import { contentOps, MAX_CONTENT_OPS } from "../../content/streams/contentOps";

/** Text rendering modes: the second paints nothing. */
const [FILLED, INVISIBLE] = [0, 3];
const SHOWING = new Set(["Tj", "TJ", "'", '"']);

/** Removes the texts that are drawn invisibly, such as those behind scans. `unread` counts the places left as they were. */
export function removeInvisibleText(document: PDFDocument): { readonly removed: number; readonly unread: number } {
  let removed = 0;
  let unread = 0;
  const content = rewriteContent(document, (text, { resources }) => {
    const opacities = fillOpacities(resources);
    // The state starts filled and opaque, so without a `Tr` or an opacity of 0 it can't become
    // unseen, and parsing is spared.
    if (!/\bTr\b/.test(text) && ![...opacities.values()].includes(0)) return null;
    const cuts = invisibleTexts(text, resources, opacities);
    if (!cuts) unread++;
    removed += cuts?.length ?? 0;
    return cuts && applyCuts(text, cuts);
  });
  // Unreadable content counts if it may show text: its resources name fonts, or aren't known.
  for (const { part } of content.unread) if (!part.resources || dictEntry(part.resources, "Font")) unread++;
  return { removed, unread };
}

/** What the graphics states of these resources that tell it fill with. Some programs hide text by filling it with nothing. */
function fillOpacities(resources: PDFDict | null): ReadonlyMap<string, number> {
  const states = resources && dictEntry(resources, "ExtGState");
  const opacities = new Map<string, number>();
  for (const name of states?.keys() ?? []) {
    const state = states!.lookup(name);
    const opacity = state instanceof PDFDict ? numberEntry(state, "ca") : null;
    if (typeof opacity === "number") opacities.set(`/${name.decodeText()}`, opacity);
  }
  return opacities;
}

/** Null when the texts can't be cut. */
function invisibleTexts(text: string, resources: PDFDict | null, opacities: ReadonlyMap<string, number>): Cut[] | null {
  const texts = new TextCutter(resources);
  const cuts: Cut[] = [];
  const start = { mode: FILLED, opacity: 1 };
  const saved: (typeof start)[] = [];
  let state = start;
  let operations = 0;
  for (const operation of contentOps(text)) {
    const { op, operands } = operation;
    operations++;
    // Opacity of the fill matters in mode 0 alone: mode 1 draws outlines, which stay visible.
    const isUnseen = state.mode === INVISIBLE || (state.mode === FILLED && state.opacity === 0);
    if (isUnseen && SHOWING.has(op)) {
      cuts.push(texts.cut(operation));
      continue;
    }
    texts.keep(operation);
    if (op === "q") saved.push(state);
    else if (op === "Q") state = saved.pop() ?? start;
    else if (op === "Tr") state = { ...state, mode: Number(operands[0]) };
    else if (op === "gs") state = { ...state, opacity: opacities.get(operands[0]) ?? state.opacity };
  }
  // At the limit the rest may be unread. A lost position does no harm while there is nothing to
  // cut.
  const isWhole = operations < MAX_CONTENT_OPS && (!texts.isLost || cuts.length === 0);
  return isWhole ? cuts : null;
}
