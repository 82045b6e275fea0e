/**
 * The text of a scan: words that were recognised, written invisibly over the picture, so that the page can be searched
 * and copied from while it looks as before.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { pointInQuad } from "@quorvel/core/geometry/quad";
import { rectCentre, rectContainsPoint, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { openPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import type { PageObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { isContentWhole, pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import { decodedStreamBytes } from "@quorvel/editing/pages/content/streams/storedStreams";
import { contentBytes, contentText } from "@quorvel/editing/pages/content/streams/streamTokens";
import {
  contentEntries,
  contentNumber,
  contentNumbers,
  drawOver,
  PageResources,
  StandardFont,
} from "@quorvel/editing/pages/output/pageDrawing";
import { type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { OcrBox, RecognisedBlock, RecognisedLine } from "./recognisedText";

/** A recognised word on a page, in page units. */
export interface OcrWord {
  readonly text: string;
  /** Where the baseline begins. */
  readonly x: number;
  readonly y: number;
  /** The direction of the baseline, of length 1. */
  readonly dx: number;
  readonly dy: number;
  /** Along the baseline. */
  readonly width: number;
  /** The font size. */
  readonly size: number;
  /** Another word follows on the same line. */
  readonly space?: boolean;
  /** How sure the engine is, from 0 to 100. */
  readonly conf: number;
}

type ToPage = (pixel: Point) => Point;

/** Shares of the font size in Helvetica. */
const CAP_HEIGHT = 0.718;
const DESCENT = 0.207;
const DESCENDERS = /[gjpqy,;]/;

const LEAST_CONFIDENCE = 30;

export function ocrWordsFromBlocks(
  blocks: readonly RecognisedBlock[],
  toPage: ToPage,
  minConfidence = LEAST_CONFIDENCE,
): OcrWord[] {
  const lines = blocks.flatMap(({ paragraphs }) => paragraphs.flatMap((paragraph) => paragraph.lines));
  return lines.flatMap((line) => {
    if (!isTurned(line)) return wordsOfLine(line, toPage, minConfidence);
    const down = readsDown(line) ? 1 : -1;
    const fromLevelled = ({ x, y }: Point): Point => ({ x: -down * y, y: down * x });
    return wordsOfLine(levelled(line, down), (pixel) => toPage(fromLevelled(pixel)), minConfidence);
  });
}

function wordsOfLine(line: RecognisedLine, toPage: ToPage, minConfidence: number): OcrWord[] {
  return line.words.flatMap(({ text, confidence, bbox }, index) => {
    const shown = text.trim();
    if (shown === "" || !(confidence >= minConfidence)) return [];
    const word = ocrWordFromBox(shown, withBaseline(bbox, line, shown), toPage);
    if (!word) return [];
    return [{ ...word, ...(index < line.words.length - 1 && { space: true }), conf: confidence }];
  });
}

/** The engine also reads lines that run up or down the picture. */
function isTurned({ baseline }: RecognisedLine): boolean {
  return !!baseline && Math.abs(baseline.y1 - baseline.y0) > Math.abs(baseline.x1 - baseline.x0);
}

function readsDown({ baseline }: RecognisedLine): boolean {
  return !baseline || baseline.y1 > baseline.y0;
}

/** Such a line turned so that it reads as others do. `down` is 1 for one that runs down, -1 for one that runs up. */
function levelled({ baseline, words }: RecognisedLine, down: 1 | -1): RecognisedLine {
  const turned = ({ x0, y0, x1, y1 }: OcrBox): OcrBox => ({
    x0: down * y0,
    y0: -down * x0,
    x1: down * y1,
    y1: -down * x1,
  });
  const upright = ({ x0, y0, x1, y1 }: OcrBox): OcrBox => ({
    x0: Math.min(x0, x1),
    y0: Math.min(y0, y1),
    x1: Math.max(x0, x1),
    y1: Math.max(y0, y1),
  });
  return {
    baseline: baseline && turned(baseline),
    words: words.map((word) => ({ ...word, bbox: upright(turned(word.bbox)) })),
  };
}

/** Specks under a word make its box too tall: the line knows better where its letters stand. */
function withBaseline(box: OcrBox, { baseline }: RecognisedLine, text: string): OcrBox {
  if (!baseline || DESCENDERS.test(text)) return box;
  const { x0, y0, x1, y1 } = baseline;
  const middle = (box.x0 + box.x1) / 2;
  const height = x1 === x0 ? y0 : y0 + ((y1 - y0) * (middle - x0)) / (x1 - x0);
  return height > box.y0 && height <= box.y1 + 1 ? { ...box, y1: height } : box;
}

/** Null for a box without an extent. */
export function ocrWordFromBox(text: string, box: OcrBox, toPage: ToPage): Omit<OcrWord, "space" | "conf"> | null {
  const { x0, y0, x1, y1 } = box;
  if (!(x1 > x0 && y1 > y0)) return null;
  const hasDescender = DESCENDERS.test(text);
  const pixelSize = (y1 - y0) / (hasDescender ? CAP_HEIGHT + DESCENT : CAP_HEIGHT);
  const baseline = y1 - (hasDescender ? pixelSize * DESCENT : 0);
  const start = toPage({ x: x0, y: baseline });
  const end = toPage({ x: x1, y: baseline });
  const width = pointDistance(start, end);
  const size = pointDistance(start, toPage({ x: x0, y: baseline - pixelSize }));
  if (!(width > 0 && size > 0)) return null;
  return { text, x: start.x, y: start.y, dx: (end.x - start.x) / width, dy: (end.y - start.y) / width, width, size };
}

const MOST_WORDS = 20_000;
const LEAST_EXTENT = 0.1;

const FACE = "Helvetica";

/** The face of the layer. One serves all pages of a document. */
export function ocrLayerFont(document: PDFDocument): StandardFont {
  return new StandardFont(document, FACE);
}

/** Writes words over a page and gives how many. Those of an earlier reading of the same place make way for them. */
export function writeOcrTextLayer(
  document: PDFDocument,
  index: PageIndex,
  words: readonly OcrWord[],
  font: StandardFont = ocrLayerFont(document),
): number {
  const written = words.filter((word) => isWritable(word, font)).slice(0, MOST_WORDS);
  if (written.length === 0) return 0;
  removeWordsIn(document, index, rectFromPoints(written.flatMap(cornersOf)));
  const page = pageByIndex(document, index);
  const fontName = new PageResources(page).font(FONT_NAME, font.ref);
  drawOver(document, page, ocrLayerContent(written, fontName, font));
  return written.length;
}

function cornersOf({ x, y, dx, dy, width, size }: OcrWord): Point[] {
  const at = (along: number, up: number): Point => ({ x: x + dx * along - dy * up, y: y + dy * along + dx * up });
  return [at(0, 0), at(width, 0), at(width, size), at(0, size)];
}

/** Of words that lie over each other, since they were read in two directions, the one of which the engine is surest. */
export function surestWords(words: readonly OcrWord[]): OcrWord[] {
  const kept: { readonly word: OcrWord; readonly box: Rect }[] = [];
  for (const word of words.toSorted((a, b) => b.conf - a.conf)) {
    const box = rectFromPoints(cornersOf(word));
    const isRead = kept.some(
      (other) => rectContainsPoint(other.box, rectCentre(box)) || rectContainsPoint(box, rectCentre(other.box)),
    );
    if (!isRead) kept.push({ word, box });
  }
  const left = new Set(kept.map(({ word }) => word));
  return words.filter((word) => left.has(word));
}

/**
 * The words that a page doesn't have as text where they stand: read off a text and written over it, they would be found and
 * counted twice. Those of an earlier reading make way for the new ones, so they don't count.
 */
export function wordsToAdd(document: PDFDocument, index: PageIndex, words: readonly OcrWord[]): readonly OcrWord[] {
  if (!isContentWhole(pageByIndex(document, index))) return words;
  const { objects, leave } = openPageObjects(document, index);
  leave();
  const texts = objects.flatMap((object) => {
    const letters = object.kind === "text" && !isOurs(object) ? lettersOf(object.text) : "";
    return letters === "" ? [] : [{ ...object, letters }];
  });
  return words.filter((word) => {
    const middle = rectCentre(rectFromPoints(cornersOf(word)));
    const read = lettersOf(word.text);
    // One operation may show a whole line, or a part of the word.
    const isSame = (letters: string) => letters.includes(read) || read.includes(letters);
    return !texts.some(
      ({ bounds, quad, letters }) => rectContainsPoint(bounds, middle) && pointInQuad(quad, middle) && isSame(letters),
    );
  });
}

const lettersOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

/** Whether it belongs to a layer of ours. A word that was edited since has the same face under another name. */
function isOurs(object: PageObject): boolean {
  return object.kind === "text" && object.invisible && object.baseFont === FACE;
}

/** Takes away the words of our layers in an area. */
function removeWordsIn(document: PDFDocument, index: PageIndex, area: Rect): void {
  if (!isContentWhole(pageByIndex(document, index))) return;
  const { objects, remove } = openPageObjects(document, index);
  const words = objects.filter((object) => isOurs(object) && rectContainsPoint(area, rectCentre(object.bounds)));
  if (words.length > 0) remove(words.map(({ id }) => id));
}

function isWritable({ text, x, y, dx, dy, width, size }: OcrWord, font: StandardFont): boolean {
  const isLegible = font.drawable(text).replaceAll("?", "").trim() !== "";
  return isLegible && size > LEAST_EXTENT && width > LEAST_EXTENT && [x, y, dx, dy].every(Number.isFinite);
}

const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

function ocrLayerContent(words: readonly OcrWord[], fontName: string, font: StandardFont): string {
  const lines = words.map(({ text, x, y, dx, dy, width, size, space }) => {
    const shown = font.drawable(oneLine(text));
    return [
      `/${fontName} ${contentNumber(size)} Tf`,
      `${contentNumber(scalingFor(width, font.width(shown, size)))} Tz`,
      `${contentNumbers([dx, dy, -dy, dx, x, y])} Tm`,
      `${font.encoded(space ? `${shown} ` : shown)} Tj\n`,
    ].join("\n");
  });
  return `q\nBT\n3 Tr\n${lines.join("")}ET\nQ\n`;
}

/** How much wider than by nature a text has to be drawn, in percent. */
function scalingFor(width: number, naturalWidth: number): number {
  return naturalWidth > 0 ? Math.min(1000, Math.max(1, (100 * width) / naturalWidth)) : 100;
}

/** The name of the layer's font on a page. Changes of a page join its layers with the rest of what it draws. */
const FONT_NAME = "QwOcr";

export interface LayerCorrection {
  readonly from: string;
  readonly to: string;
  /** Which of the equal words is meant, from 0; the first that isn't corrected yet when it is missing. */
  readonly place?: number;
}

export interface CorrectedLayer {
  readonly text: string;
  /** How many words were written anew. */
  readonly changed: number;
  /** Those whose word isn't here, with their places counted from the next layer on. */
  readonly left: readonly LayerCorrection[];
}

/** A layer may be as long as this. */
const MOST_LAYER_BYTES = 64 * 1024 * 1024;

/** Corrected layers of a page, not yet in place. */
export interface CorrectedPage {
  readonly changed: number;
  /** Words that no layer of the page has. */
  readonly missed: number;
  /** Puts them in place of the old ones. */
  apply(): void;
}

/** Corrects the text that `writeOcrTextLayer` has written on a page. All other text is left alone. */
export function correctOcrLayers(
  document: PDFDocument,
  index: PageIndex,
  corrections: readonly LayerCorrection[],
  font: StandardFont,
): CorrectedPage {
  const { context } = document;
  const page = pageByIndex(document, index);
  const contents = contentEntries(page);
  const texts = contents.map((entry) => {
    const stream = context.lookup(entry);
    const bytes = stream instanceof PDFStream ? decodedStreamBytes(stream, MOST_LAYER_BYTES) : null;
    const text = bytes && contentText(bytes);
    return text?.includes(`/${FONT_NAME}`) ? text : null;
  });
  let left = corrections;
  const correct = () => {
    for (const [at, text] of texts.entries()) {
      if (text === null || left.length === 0) continue;
      const corrected = correctOcrLayerText(text, left, font);
      texts[at] = corrected.text;
      if (corrected.changed > 0) changed.add(at);
      left = corrected.left;
    }
  };
  const changed = new Set<number>();
  correct();
  // Text by other programs may hold the same words: then their places say nothing about these.
  left = left.map(({ from, to }) => ({ from, to }));
  correct();
  return {
    changed: corrections.length - left.length,
    missed: left.length,
    apply() {
      if (changed.size === 0) return;
      const entries = contents.map((entry, at) =>
        changed.has(at) ? context.register(context.flateStream(contentBytes(texts[at]!))) : entry,
      );
      page.set(PDFName.of("Contents"), context.obj(entries));
    },
  };
}

/** Writes words of a layer anew, each as wide as it was. */
function correctOcrLayerText(
  text: string,
  corrections: readonly LayerCorrection[],
  font: StandardFont,
): CorrectedLayer {
  const open = corrections.filter(({ from, to }) => from !== "" && to !== "" && from !== to);
  if (open.length === 0) return { text, changed: 0, left: [] };
  const lines = text.split("\n");
  const passed = new Map<string, number>();
  let size = 0;
  let scaleLine = -1;
  let changed = 0;
  let isOurs = false;
  for (const [at, line] of lines.entries()) {
    if (line.endsWith(" Tf")) {
      size = Number(line.split(" ")[1]) || 0;
      isOurs = line.startsWith(`/${FONT_NAME}`);
    } else if (line.endsWith(" Tz")) scaleLine = at;
    const shown = isOurs ? shownText(line, font) : null;
    if (shown === null) continue;
    const word = shown.trimEnd();
    const place = passed.get(word) ?? 0;
    passed.set(word, place + 1);
    const found = open.findIndex(({ from, place: wanted = place }) => from === word && wanted === place);
    if (found < 0) continue;
    const [{ to }] = open.splice(found, 1);
    if (scaleLine >= 0 && size > 0) {
      const drawnWidth = (font.width(word, size) * (Number.parseFloat(lines[scaleLine]!) || 100)) / 100;
      lines[scaleLine] = `${contentNumber(scalingFor(drawnWidth, font.width(font.drawable(to), size)))} Tz`;
    }
    lines[at] = `${font.encoded(font.drawable(to) + shown.slice(word.length))} Tj`;
    changed++;
  }
  const left = open.map(({ place, ...correction }) =>
    place === undefined ? correction : { ...correction, place: place - (passed.get(correction.from) ?? 0) },
  );
  return { text: lines.join("\n"), changed, left };
}

/** Null for a line that shows no text. */
function shownText(line: string, font: StandardFont): string | null {
  const digits = /^<((?:[\da-f]{2})+)> Tj$/i.exec(line)?.[1];
  if (!digits) return null;
  return digits.replace(/../g, (code) => font.characterOf(Number.parseInt(code, 16)) ?? "");
}
