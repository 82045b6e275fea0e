import { interpretContent, type PlacedGlyph } from "@quorvel/editing/content/stream/interpreter";
import {
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isStringOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { ContentOpReader } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { decodeTextString } from "@quorvel/pdf/objects/syntax/text";
import { textOfGlyphs } from "./checkedGlyphs";
import { plainLetters } from "./searchTerms";

/** What matters for texts. A drawing may have a million other operations. */
const TEXT_OPERATIONS: ReadonlySet<string> = new Set([
  ...["q", "Q", "cm", "BT", "ET", "Tf", "Td", "TD", "Tm", "T*", "Tc", "Tw", "Tz", "TL", "Ts", "Tr"],
  ...["Tj", "TJ", "'", '"', "gs"],
]);

/**
 * All texts of a content stream, as its fonts and its properties tell them. Its numbers and names aren't texts: every
 * drawing has a 100 somewhere.
 */
export function contentTexts(
  document: PDFDocument,
  bytes: Uint8Array,
  resources: PDFDict | null,
  deadline: number,
): string {
  const ops: ContentOp[] = [];
  const properties: string[] = [];
  const reader = new ContentOpReader(bytes);
  for (let op = reader.next(); op; op = reader.next()) {
    if (TEXT_OPERATIONS.has(op.op)) ops.push(op);
    else for (const value of op.args) if (typeof value === "object") collectStrings(value, properties);
  }
  const items = interpretContent(ops, new ResourceScope(document, resources ?? undefined), { deadline });
  const glyphs = items.flatMap((item) => (item.kind === "text" ? item.glyphs : []));
  return [textOfGlyphs(glyphs.map(readGlyph)), ...properties].join("\n");
}

/** A glyph of the content as the check reads texts. */
export function readGlyph({ unicode, quad: [start, end, , top] }: Pick<PlacedGlyph, "unicode" | "quad">) {
  return {
    text: plainLetters(unicode ?? ""),
    origin: start,
    along: { x: end.x - start.x, y: end.y - start.y },
    up: { x: top.x - start.x, y: top.y - start.y },
  };
}

function collectStrings(value: Operand, found: string[]): void {
  if (isStringOperand(value)) found.push(decodeTextString(value.bytes));
  else if (isArrayOperand(value)) for (const item of value) collectStrings(item, found);
  else if (isDictOperand(value)) for (const item of value.entries.values()) collectStrings(item, found);
}
