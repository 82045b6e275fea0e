import { readPageToLeave, writePageState } from "@quorvel/editing/content/objects/page-objects/pageState";
import { type ContentOp, isDictOperand } from "@quorvel/editing/content/stream/operations/contentOp";
import { formatOperand } from "@quorvel/editing/content/stream/operations/serializeContent";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "../text-blocks/textBlock";

/**
 * Takes the mark off a text by which the document's structure knows it, and gives the operation that begins it, for the text
 * that comes in its place. Null for a text without one, or that shares it with others.
 */
export function takeTag(document: PDFDocument, { page, runs }: TextBlock): string | null {
  const { state, leave } = readPageToLeave(document, page);
  leave(); // a text without a tag is changed next, on the page as it is
  const own = new Set(runs.map(({ id }) => Number(id.slice(1))));
  const mark = tagAround(state.ops, Math.min(...own));
  if (!mark) return null;
  const drawn = state.items.filter(({ index }) => index > mark.start && index < mark.end);
  const isShared = drawn.some(({ kind, index }) => kind !== "path" && !own.has(index));
  if (isShared) return null;
  const { args } = state.ops[mark.start];
  writePageState(state, state.ops.with(mark.start, { op: "BMC", args: args.slice(0, 1) }));
  return `${args.map(formatOperand).join(" ")} BDC`;
}

function tagAround(ops: readonly ContentOp[], place: number): { readonly start: number; readonly end: number } | null {
  const open: number[] = [];
  for (let at = 0; at < place; at++) {
    if (ops[at].op === "BDC" || ops[at].op === "BMC") open.push(at);
    else if (ops[at].op === "EMC") open.pop();
  }
  const start = open.findLast((at) => {
    const properties = ops[at].args[1];
    return isDictOperand(properties) && typeof properties.entries.get("MCID") === "number";
  });
  if (start === undefined) return null;
  let depth = 0;
  for (let end = start; end < ops.length; end++) {
    if (ops[end].op === "BDC" || ops[end].op === "BMC") depth++;
    if (ops[end].op === "EMC" && --depth === 0) return { start, end };
  }
  return null;
}
