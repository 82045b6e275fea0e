import { dictEntry, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type PDFDocument, PDFHexString, type PDFPageLeaf, PDFString } from "@quorvel/pdf/library/pdfLibrary";
import { contentOps } from "../../content/streams/contentOps";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { StandardFont } from "../pageDrawing";
import { type BatesNumbering, type NormalLook, normalLook, type StampPosition } from "./stampSpec";
import { StampStreams } from "./stampStreams";
import { batesNumber } from "./stampTexts";

/** The Bates numbers that stand on a drawing, as they were chosen. */
export interface PlacedBates {
  readonly numbering: Required<BatesNumbering>;
  readonly position: StampPosition;
  readonly look: NormalLook;
  /** Those that the numbers run through. */
  readonly pages: readonly PageNumber[];
  readonly isOnAllPages: boolean;
}

/** Null without any, and for names in letters that the standard fonts lack. */
export async function readPlacedBates(bytes: Uint8Array): Promise<PlacedBates | null> {
  const document = await loadPdf(bytes);
  const streams = new StampStreams(document);
  const infos = pageInfoOf(document);
  const lines = document.getPages().flatMap(({ node }, index) => {
    const content = streams.contentOn(node, "Bates");
    const line = content && shownLine(document, node, content);
    return line ? [{ page: index + 1, ...line }] : [];
  });
  const [first, second] = lines;
  const numbering = first && numberingIn(first.text, second?.text);
  if (!numbering) return null;
  const pages: PageNumber[] = [];
  for (const { page, text } of lines) if (text === batesNumber(numbering, pages.length)) pages.push(page);
  const { width, height } = readerSpace(infos[first.page - 1]);
  const [left, right] = [first.x, width - first.x - first.width];
  const side = Math.abs(left - right) < 1 ? "centre" : left < right ? "left" : "right";
  const position = `${first.y > height / 2 ? "top" : "bottom"}-${side}` as const;
  return { numbering, position, look: first.look, pages, isOnAllPages: pages.length === infos.length };
}

function shownLine(document: PDFDocument, page: PDFPageLeaf, content: string) {
  const resources = dictEntry(page, "Resources");
  const resource = (category: string, name: string) => {
    const values = resources && dictEntry(resources, category);
    return values && dictEntry(values, name.slice(1));
  };
  const last = new Map<string, readonly string[]>();
  for (const { op, operands } of contentOps(content)) {
    last.set(op, operands);
    if (op !== "Tj") continue;
    const [fontName = "", size] = last.get("Tf") ?? [];
    const [state = ""] = last.get("gs") ?? [];
    const [x = 0, y = 0] = (last.get("Tm") ?? []).slice(4).map(Number);
    const [baseFont, opacity] = [resource("Font", fontName), resource("ExtGState", state)];
    const look = normalLook({
      font: (baseFont && nameEntry(baseFont, "BaseFont")) ?? undefined,
      size: Number(size),
      colour: (last.get("rg") ?? []).map(Number) as [number, number, number],
      opacity: (opacity && numberEntry(opacity, "ca")) ?? undefined,
    });
    const font = new StandardFont(document, look.font);
    const text = Array.from(codesOf(operands[0]), (code) => font.characterOf(code) ?? "").join("");
    return { text, x, y, width: font.width(text, look.size), look };
  }
  return null;
}

function codesOf(token = "<>"): Uint8Array {
  const inside = token.slice(1, -1);
  return (token.startsWith("<") ? PDFHexString.of(inside) : PDFString.of(inside)).asBytes();
}

const MAX_DIGITS = 15;

/** The digits that count are those that are one more on the next page; without one, the most that stand together. */
function numberingIn(text: string, next: string | undefined): Required<BatesNumbering> | null {
  const ways = [...text.matchAll(/\d+/g)].flatMap(({ 0: { length }, index }) => {
    const from = index + Math.max(0, length - MAX_DIGITS);
    return Array.from({ length: index + length - from }, (_, less) => {
      const end = index + length - less;
      const [prefix, number, suffix] = [text.slice(0, from), text.slice(from, end), text.slice(end)];
      return { prefix, start: Number(number), digits: number.length, suffix };
    });
  });
  ways.reverse().sort((one, other) => other.digits - one.digits);
  return ways.find((way) => batesNumber(way, 1) === next) ?? ways[0] ?? null;
}
