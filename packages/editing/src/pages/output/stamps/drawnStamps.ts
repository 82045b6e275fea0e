/** What the stamps of a drawing look like on their pages, for the dialogs that change them. */
import { dictEntry, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  type PDFDict,
  type PDFDocument,
  PDFHexString,
  type PDFPageLeaf,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { contentOps } from "../../content/streams/contentOps";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { StandardFont } from "../pageDrawing";
import { type NormalLook, normalLook, type StampKind, type StampPosition } from "./stampSpec";
import { StampStreams } from "./stampStreams";
import { type TypedStamp, typedIn } from "./typedStamp";

/**
 * One page with a stamp of the requested kind; pages without one have no entry, so the page number
 * can't be told from the place in the list.
 */
export interface DrawnStamp {
  readonly page: PageNumber;
  readonly sheet: ReaderSpace;
  readonly content: string;
  /** Under what the page itself draws. */
  readonly isBehind: boolean;
  /**
   * Null where the content holds no typed entry that can be read back; the lines are then still
   * found from the drawing operators.
   */
  readonly typed: TypedStamp | null;
  readonly opacity: number;
  /** Those in letters that the standard fonts have. */
  readonly lines: readonly DrawnLine[];
}

/**
 * The start of the baseline and the width, in the same space as the sheet.
 */
export interface DrawnLine {
  readonly text: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly look: NormalLook;
}

export function drawnStamps(document: PDFDocument, kind: StampKind): readonly DrawnStamp[] {
  const streams = new StampStreams(document);
  const infos = pageInfoOf(document);
  return document.getPages().flatMap(({ node }, index) => {
    const drawn = streams.contentOn(node, kind);
    if (!drawn) return [];
    const { content } = drawn;
    const opacity = opacityOf(node, content);
    const [typed, lines] = [typedIn(content), drawnLines(document, node, content, opacity)];
    return [{ ...drawn, page: index + 1, sheet: readerSpace(infos[index]), typed, opacity, lines }];
  });
}

/**
 * Names come from the content with their slash, which the dictionary lookup must not have: /F1 is
 * sought as F1.
 */
function resourceOf(page: PDFPageLeaf, category: string, name = ""): PDFDict | null {
  const resources = dictEntry(page, "Resources");
  const values = resources && dictEntry(resources, category);
  return (values && dictEntry(values, name.slice(1))) ?? null;
}

/**
 * Takes the first graphics state that the content sets. Without one, or without a fill opacity in
 * it, the stamp counts as opaque; an opacity of 0 is kept.
 */
function opacityOf(page: PDFPageLeaf, content: string): number {
  const name = /(\/\S+)\s+gs\b/.exec(content)?.[1];
  const state = resourceOf(page, "ExtGState", name);
  return (state && numberEntry(state, "ca")) ?? 1;
}

function drawnLines(document: PDFDocument, page: PDFPageLeaf, content: string, opacity: number): DrawnLine[] {
  // The latest operands of each operator. A shown text takes its font, place and colour from them,
  // so those set once hold for all the lines after it.
  const last = new Map<string, readonly string[]>();
  const lines: DrawnLine[] = [];
  for (const { op, operands } of contentOps(content)) {
    last.set(op, operands);
    if (op !== "Tj") continue;
    const [fontName = "", size] = last.get("Tf") ?? [];
    // The last two of the six matrix numbers are the place: 1 0 0 1 56 30 gives x 56 and y 30.
    const [x = 0, y = 0] = (last.get("Tm") ?? []).slice(4).map(Number);
    const baseFont = resourceOf(page, "Font", fontName);
    const look = normalLook({
      font: (baseFont && nameEntry(baseFont, "BaseFont")) ?? undefined,
      size: Number(size),
      colour: (last.get("rg") ?? []).map(Number) as [number, number, number],
      opacity,
    });
    const font = new StandardFont(document, look.font);
    // Codes without a character in the font are dropped, and the width is measured on what
    // remains.
    const text = Array.from(codesOf(operands[0]), (code) => font.characterOf(code) ?? "").join("");
    lines.push({ text, x, y, width: font.width(text, look.size), look });
  }
  return lines;
}

/**
 * Accepts both spellings of a PDF string, in angle brackets as hex digits or in round ones as
 * text. A missing operand gives no bytes.
 */
function codesOf(token = "<>"): Uint8Array {
  const inside = token.slice(1, -1);
  return (token.startsWith("<") ? PDFHexString.of(inside) : PDFString.of(inside)).asBytes();
}

export function positionOf({ x, y, width }: DrawnLine, sheet: ReaderSpace): StampPosition {
  const [left, right] = [x, sheet.width - x - width];
  const side = Math.abs(left - right) < 1 ? "centre" : left < right ? "left" : "right";
  return `${y > sheet.height / 2 ? "top" : "bottom"}-${side}`;
}
