import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { applyCuts, type Cut } from "../../content/rewriting/cuts";
import { rewriteContent } from "../../content/rewriting/rewriteContent";
import { TextCutter } from "../../content/rewriting/textCutter";
import { contentOps, MAX_CONTENT_OPS } from "../../content/streams/contentOps";

/** The text rendering mode that paints nothing. */
const INVISIBLE = 3;
const SHOWING = new Set(["Tj", "TJ", "'", '"']);

/** Removes the texts that are drawn invisibly, such as those behind scans. `unread` counts the places left as they were. */
export function removeInvisibleText(document: PDFDocument): { readonly removed: number; readonly unread: number } {
  let removed = 0;
  let unread = 0;
  const content = rewriteContent(document, (text, { resources }) => {
    if (!/\bTr\b/.test(text)) return null;
    const cuts = invisibleTexts(text, resources);
    if (!cuts) unread++;
    removed += cuts?.length ?? 0;
    return cuts && applyCuts(text, cuts);
  });
  for (const { part } of content.unread) if (!part.resources || dictEntry(part.resources, "Font")) unread++;
  return { removed, unread };
}

/** Null when the texts can't be cut. */
function invisibleTexts(text: string, resources: PDFDict | null): Cut[] | null {
  const texts = new TextCutter(resources);
  const cuts: Cut[] = [];
  const saved: number[] = [];
  let mode = 0;
  let operations = 0;
  for (const operation of contentOps(text)) {
    const { op, operands } = operation;
    operations++;
    if (mode === INVISIBLE && SHOWING.has(op)) {
      cuts.push(texts.cut(operation));
      continue;
    }
    texts.keep(operation);
    if (op === "q") saved.push(mode);
    else if (op === "Q") mode = saved.pop() ?? 0;
    else if (op === "Tr") mode = Number(operands[0]);
  }
  const isWhole = operations < MAX_CONTENT_OPS && (!texts.isLost || cuts.length === 0);
  return isWhole ? cuts : null;
}
