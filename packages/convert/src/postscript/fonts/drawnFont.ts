/*
 * Makes a Type 3 font usable as outlines by translating each glyph's content stream into plain m,
 * l, c and h operators, scaled to thousandths of the font size. The code of a byte serves as the
 * glyph's id, and outline follows it through the encoding's names to the procedure. Anything that
 * is more than a filled path is refused, so a glyph is never drawn in part.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import type { FontInfo } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import { differencesIn } from "@quorvel/editing/pages/content/fonts/embeddedLetters";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { resourceKey } from "@quorvel/editing/pages/frame/resolvedValues";
import { type PDFDict, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { psNumber } from "../pageProgram";
import { refuseVector } from "../vectorLimits";
import type { VectorFont } from "./vectorFaces";

const SPACE = 32;
const MAX_GLYPH_BYTES = 262_144;
const MAX_LINES = 20_000;

/** What sets a glyph's width and what fills it: the outline stands between them. */
const AROUND_OUTLINE: ReadonlySet<string> = new Set(["d0", "d1", "f", "F"]);

/** How many numbers the others take. */
const OPERANDS: ReadonlyMap<string, number> = new Map([
  ["m", 2],
  ["l", 2],
  ["c", 6],
  ["v", 4],
  ["y", 4],
  ["re", 4],
  ["h", 0],
]);

/** A font whose glyphs are content of their own, as far as that is a filled outline. */
export function drawnFont(font: PDFDict, info: FontInfo): VectorFont {
  const [a, b, c, d, e, f] = info.fontMatrix ?? [0.001, 0, 0, 0.001, 0, 0];
  // Only positive scaling is accepted, since outlineOf has just one factor for each axis. The
  // negated test also refuses NaN.
  if (b !== 0 || c !== 0 || e !== 0 || f !== 0 || !(a > 0 && d > 0)) refuseVector("a Type 3 font with a turned matrix");
  const procedures = dictEntry(font, "CharProcs");
  const encoding = dictEntry(font, "Encoding");
  if (!procedures || !encoding) refuseVector("a Type 3 font with no glyph names");
  const names = differencesIn(encoding);
  return {
    isVertical: false,
    glyphs: (bytes) =>
      Array.from(bytes, (code) => ({ id: code, width: info.width(code) * 1000, isSpace: code === SPACE })),
    outline(code) {
      const procedure = procedures.lookup(resourceKey(names.get(code) ?? ""));
      const bytes = procedure instanceof PDFStream ? readStreamBytes(procedure, MAX_GLYPH_BYTES) : null;
      // The usual 0.001 gives a factor of 1; a matrix with 0.01 gives 10, so 50 glyph units become
      // 500.
      return bytes ? outlineOf(bytes, a * 1000, d * 1000) : refuseVector("a glyph that cannot be read");
    },
  };
}

function outlineOf(bytes: Uint8Array, across: number, up: number): string {
  const lines: string[] = [];
  // The last point in the glyph's own units, not yet scaled, because "v" feeds it back through
  // add, which scales it. It is empty until the first "m".
  let current: readonly number[] = [];
  const add = (op: string, values: readonly number[]) => {
    if (lines.length >= MAX_LINES) refuseVector("a glyph too large");
    if (op !== "m" && current.length === 0) return; // lines without a start stop a printer
    // Values alternate between x and y, so even places take the horizontal factor and odd ones the
    // vertical.
    const scaled = values.map((value, index) => roundTo(value * (index % 2 === 0 ? across : up), 2));
    lines.push([...scaled.map(psNumber), op].join(" "));
    if (values.length > 0) current = values.slice(-2);
  };
  for (const { op, args } of parseContentStream(bytes)) {
    const values = args.filter((value) => typeof value === "number");
    const [x, y, width, height] = values;
    if (AROUND_OUTLINE.has(op)) continue;
    // Operators outside the table, such as a stroke or a change of matrix, end here.
    const count = OPERANDS.get(op) ?? refuseVector("a Type 3 glyph with more than a filled outline");
    if (values.length < count) refuseVector("a glyph that cannot be read");
    if (op === "m" || op === "l") add(op, values.slice(0, 2));
    else if (op === "c") add("c", values.slice(0, 6));
    else if (op === "v") add("c", [...current, ...values.slice(0, 4)]);
    else if (op === "y") add("c", [...values.slice(0, 4), ...values.slice(2, 4)]);
    else if (op === "h") add("h", []);
    else {
      // A rectangle is spelled out: 10 20 30 40 becomes a move to 10 20, lines to 40 20, 40 60 and
      // 10 60, and a close.
      add("m", [x, y]);
      for (const corner of [
        [x + width, y],
        [x + width, y + height],
        [x, y + height],
      ]) {
        add("l", corner);
      }
      add("h", []);
    }
  }
  return lines.join("\n");
}
