import { decodeStream } from "@quorvel/pdf/library/boundedDecoding";
import { PDFDict, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { isStringValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { dictEntry, nameEntry } from "../page-measures/readEntries";
import { lookOf } from "./keptAppearance";

const windows = new TextDecoder("windows-1252");
const MAX_BYTES = 1_000_000;
/** Texts whose baselines are closer than this, in points, stand in one line. */
const SAME_LINE = 0.5;

/** The text that an annotation shows, for one that tells it nowhere else. Null where its codes may not be plain characters. */
export function drawnText(annotation: PDFDict): string | null {
  const look = lookOf(annotation);
  if (!(look instanceof PDFRawStream) || !hasPlainFonts(look.dict)) return null;
  try {
    return shownText(new Lexer(decodeStream(look, MAX_BYTES), 0)) || null;
  } catch {
    return null; // the decoders throw at the first error
  }
}

function hasPlainFonts(look: PDFDict): boolean {
  const resources = dictEntry(look, "Resources");
  const fonts = resources && dictEntry(resources, "Font");
  return (fonts?.keys() ?? []).every((key) => {
    const font = fonts!.lookup(key);
    return font instanceof PDFDict && nameEntry(font, "Encoding") === "WinAnsiEncoding";
  });
}

function shownText(lexer: Lexer): string {
  let [text, strings] = ["", ""];
  let [baseline, last, number] = [0, 0, 0];
  for (let token = lexer.token(); token; token = lexer.token()) {
    if (token.kind === "int") number = token.n;
    else if (token.kind === "value" && typeof token.v === "number") number = token.v;
    else if (token.kind === "value" && isStringValue(token.v)) strings += windows.decode(token.v.bytes);
    if (token.kind !== "word") continue;
    const { w: operator } = token;
    if (operator === "BT") baseline = 0;
    else if (operator === "Td" || operator === "TD") baseline += number;
    else if (operator === "Tm") baseline = number;
    else if (["T*", "'", '"'].includes(operator)) baseline -= 1;
    if (["Tj", "TJ", "'", '"'].includes(operator)) {
      text += (text && Math.abs(baseline - last) > SAME_LINE ? "\n" : "") + strings;
      last = baseline;
    }
    strings = "";
  }
  return text.trim();
}
