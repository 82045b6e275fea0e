import {
  dictEntry,
  dictsEntry,
  entryOf,
  finiteNumber,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { parseTextCMap } from "@quorvel/fonts/pdf-fonts/cmaps/textCMap";
import { standardFaceOf } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import { type PDFArray, type PDFDict, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { cidWidths } from "../font-metrics/cidWidths";
import { decodedStreamBytes } from "../streams/storedStreams";

/** What a string moves the text position by, in thousandths of the font size, and how many characters it shows. */
export interface StringAdvance {
  readonly width: number;
  readonly characters: number;
  /** Single-byte codes 32, which word spacing widens. */
  readonly spaces: number;
}

/** Null where the font doesn't tell. */
export type FontAdvance = (bytes: Uint8Array) => StringAdvance | null;

const SPACE = 32;
const MAX_CMAP_BYTES = 4 * 1024 * 1024;
const DEFAULT_VERTICAL_ADVANCE = -1000;

export function fontAdvance(font: PDFDict): FontAdvance {
  const widthOf = nameEntry(font, "Subtype") === "Type0" ? compositeFont(font) : simpleFont(font);
  return widthOf ?? (() => null);
}

function simpleFont(font: PDFDict): FontAdvance | null {
  const widthOf = simpleWidths(font);
  return (bytes) => {
    let width = 0;
    for (const code of bytes) width += widthOf(code);
    if (!Number.isFinite(width)) return null;
    return { width, characters: bytes.length, spaces: bytes.filter((code) => code === SPACE).length };
  };
}

/** Not a number for a code whose width isn't known. */
export function simpleWidths(font: PDFDict): (code: number) => number {
  const widths = arrayEntry(font, "Widths");
  const isDrawing = nameEntry(font, "Subtype") === "Type3";
  if (!widths) return isDrawing ? () => Number.NaN : standardWidths(nameEntry(font, "BaseFont"));
  const scale = isDrawing ? 1000 * (numberAt(arrayEntry(font, "FontMatrix"), 0) ?? 0.001) : 1;
  const first = numberEntry(font, "FirstChar") ?? 0;
  const descriptor = dictEntry(font, "FontDescriptor");
  const missing = (descriptor && numberEntry(descriptor, "MissingWidth")) ?? 0;
  return (code) => scale * (numberAt(widths, code - first) ?? missing);
}

/** The standard fonts may leave out their widths. */
function standardWidths(name: string | null): (code: number) => number {
  const { family, bold, italic, symbolic } = standardFaceOf(null, name);
  if (symbolic) return () => Number.NaN;
  const font = { family, bold, italic, size: 1000 };
  // Letters beyond ASCII depend on the encoding.
  return (code) =>
    code < SPACE || code > 126 ? Number.NaN : standardTextWidth(String.fromCharCode(code), font, { kern: false });
}

function compositeFont(font: PDFDict): FontAdvance | null {
  const [descendant] = dictsEntry(font, "DescendantFonts");
  const cids = cidsOf(font);
  if (!descendant || !cids) return null;
  const widths = cids.vertical ? verticalWidths(descendant) : horizontalWidths(descendant);
  if (!widths) return null;
  return (bytes) => {
    let width = 0;
    const codes = cids.read(bytes);
    for (const cid of codes) width += widths(cid);
    return { width, characters: codes.length, spaces: 0 };
  };
}

export interface CidReading {
  readonly vertical: boolean;
  read(bytes: Uint8Array): number[];
}

/** How the strings of a composite font are read; null for one whose codes can't be followed. */
export function cidsOf(font: PDFDict): CidReading | null {
  const encoding = entryOf(font, "Encoding");
  const name = nameEntry(font, "Encoding");
  if (name === "Identity-H" || name === "Identity-V") {
    return { vertical: name === "Identity-V", read: (bytes) => codesOf(bytes, 2) };
  }
  const program = encoding instanceof PDFStream ? decodedStreamBytes(encoding, MAX_CMAP_BYTES) : null;
  const cmap = parseTextCMap(program);
  if (!cmap || cmap.mixed || (encoding as PDFStream).dict.has(PDFName.of("UseCMap"))) return null;
  return {
    vertical: numberEntry((encoding as PDFStream).dict, "WMode") === 1,
    read: (bytes) => codesOf(bytes, cmap.bytes).map((code) => cmap.cids.get(code) ?? 0),
  };
}

function codesOf(bytes: Uint8Array, width: 1 | 2): number[] {
  if (width === 1) return [...bytes];
  return Array.from({ length: bytes.length >> 1 }, (_, index) => 256 * bytes[2 * index] + bytes[2 * index + 1]);
}

/** The width of each CID, as a composite font's descendant states it. */
export function horizontalWidths(font: PDFDict): (cid: number) => number {
  const { usual, own } = cidWidths(font, font);
  return (cid) => own.get(cid) ?? usual;
}

/** Fonts with heights of their own for single characters are rare, and not read. */
function verticalWidths(font: PDFDict): ((cid: number) => number) | null {
  if (font.has(PDFName.of("W2"))) return null;
  const advance = numberAt(arrayEntry(font, "DW2"), 1) ?? DEFAULT_VERTICAL_ADVANCE;
  return () => advance;
}

function numberAt(list: PDFArray | null, index: number): number | null {
  return finiteNumber(list && index >= 0 && index < list.size() ? list.lookup(index) : undefined);
}
