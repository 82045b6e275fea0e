/** Prints of drawings on other sheets: booklets to fold and posters to tape together. */

import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Size } from "@quorvel/core/geometry/geometry";
import { composeMatrices } from "@quorvel/core/geometry/matrix";
import {
  PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPage,
  PDFRawStream,
  type PDFRef,
  type PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes, pageContentStreams } from "../content/streams/storedStreams";
import { contentBytes, contentText } from "../content/streams/streamTokens";
import { loadPdf, savePdf } from "../frame/loadAndSavePdf";
import { ObjectCopier } from "../frame/objectCopier";
import { PagesError } from "../frame/pagesError";
import { setPages, settleInheritedAttributes } from "../frame/pageTree";
import { carryOptionalContent } from "../sequence/apply-plan/carriedLayers";
import { type PageInfo, pageInfoOf } from "../sequence/pageGeometry";
import { IMPOSE_LIMITS } from "./impositionLimits";
import { contentNumber, contentNumbers, drawnPage, StandardFont, textOperators, uprightMatrix } from "./pageDrawing";
import { tilesAlong, USUAL_OVERLAP } from "./posterTiles";

/** A chosen page ready to be drawn on a sheet. */
interface PlacedPage extends Size {
  readonly form: PDFRef;
  /** Draws it upright with its lower left corner at the origin. */
  readonly matrix: Matrix;
  /** How many points its own unit stands for. */
  readonly unit: number;
}

export interface BookletOrder {
  readonly sheets: number;
  /** Front and back of each sheet: which chosen pages are on its left and right half. */
  readonly sides: readonly (readonly [left: number | null, right: number | null])[];
}

export interface Booklet {
  readonly bytes: Uint8Array;
  readonly sheets: number;
  /** The number of sheet sides. */
  readonly sides: number;
}

export interface PosterOptions {
  readonly sheet: Size;
  /** What neighbouring sheets share, in points. */
  readonly overlap?: number;
  /** How many sheets a page is to fill, in place of a scale. */
  readonly tiles?: { readonly cols: number; readonly rows: number };
  readonly scale?: number;
  readonly cutMarks?: boolean;
  readonly labels?: boolean;
  /** What the labels call the chosen pages: those of a print have other numbers in the drawing. */
  readonly names?: readonly string[];
}

export interface PosterLayout {
  readonly cols: number;
  readonly rows: number;
  readonly scale: number;
}

export interface Poster {
  readonly bytes: Uint8Array;
  readonly sheets: number;
  /** One for each chosen page. */
  readonly layout: readonly PosterLayout[];
}

const MAX_JOINED_BYTES = 512 * 1024 * 1024;
const [MIN_SHEET_SIDE, MAX_SHEET_SIDE] = [72, 14_400];

const MARK = { from: 3, to: 12, width: 0.5, grey: 0.2 } as const;
const LABEL = { x: 16, y: 5, size: 7, grey: 0.25 } as const;

const refused = (sentence: string) => new PagesError("range", sentence);

export function bookletOrder(count: number, binding: "left" | "right"): BookletOrder {
  if (!Number.isInteger(count) || count < 1) throw refused("Choose at least one page.");
  const sheets = Math.ceil(count / 4);
  if (sheets > IMPOSE_LIMITS.sheets) throw refused("A booklet is at most 1000 sheets.");
  const last = 4 * sheets - 1;
  const existing = (place: number) => (place < count ? place : null);
  const sides = Array.from({ length: 2 * sheets }, (_, side) => {
    // The lower page is on the right of a front and on the left of a back.
    const outer = [existing(last - side), existing(side)] as const;
    const isFront = side % 2 === 0;
    const [left, right] = isFront === (binding === "left") ? outer : ([outer[1], outer[0]] as const);
    return [left, right] as const;
  });
  return { sheets, sides };
}

export async function makeBooklet(
  bytes: Uint8Array,
  pages: readonly number[],
  binding: "left" | "right" = "left",
): Promise<Booklet> {
  if (pages.length > IMPOSE_LIMITS.sourcePages) throw refused("Too many pages for a booklet.");
  const { sheets, sides } = bookletOrder(pages.length, binding);
  const document = await PDFDocument.create({ updateMetadata: false });
  const placed = await embedChosenPages(document, bytes, pages);
  const width = placed.reduce((widest, page) => Math.max(widest, page.width), 0);
  const height = placed.reduce((tallest, page) => Math.max(tallest, page.height), 0);
  const sheetSides = sides.map((halves) => {
    const drawn = new Sheet();
    for (const [half, index] of halves.entries()) {
      if (index === null) continue;
      const page = placed[index];
      const scale = Math.min(1, width / page.width, height / page.height);
      const x = half * width + (width - page.width * scale) / 2;
      drawn.draw(page, scale, x, (height - page.height * scale) / 2);
    }
    return drawn.page(document, { width: 2 * width, height });
  });
  setPages(document, sheetSides);
  return { bytes: await savePdf(document), sheets, sides: sides.length };
}

export async function makePoster(bytes: Uint8Array, pages: readonly number[], options: PosterOptions): Promise<Poster> {
  const { sheet, overlap = USUAL_OVERLAP, cutMarks = true, labels = true, names = [] } = options;
  const isSide = (side: number) => side >= MIN_SHEET_SIDE && side <= MAX_SHEET_SIDE;
  if (!isSide(sheet.width) || !isSide(sheet.height)) throw refused("The sheet size is out of range.");
  if (!(overlap >= 0 && overlap < Math.min(sheet.width, sheet.height) / 2))
    throw refused("The overlap is out of range.");
  if (pages.length > IMPOSE_LIMITS.sourcePages) throw refused("Too many pages.");
  const document = await PDFDocument.create({ updateMetadata: false });
  const font = new StandardFont(document, "Helvetica");
  const placed = (await embedChosenPages(document, bytes, pages)).map(inRealSize);
  const layout = placed.map((page) => posterLayout(page, { ...options, overlap }));
  const sheets = layout.reduce((total, { cols, rows }) => total + cols * rows, 0);
  if (sheets > IMPOSE_LIMITS.sheets) throw refused("A poster is at most 1000 sheets.");
  const [stepX, stepY] = [sheet.width - overlap, sheet.height - overlap];
  const tiles: PDFRef[] = [];
  for (const [index, { cols, rows, scale }] of layout.entries()) {
    for (let row = 0; row < rows; row++) {
      for (let col = 0; col < cols; col++) {
        const tile = new Sheet();
        tile.draw(placed[index], scale, -col * stepX, sheet.height - placed[index].height * scale + row * stepY);
        if (cutMarks) tile.add(cutMarkOperators(sheet));
        if (labels) {
          const place = `row ${row + 1} of ${rows}  column ${col + 1} of ${cols}`;
          tile.label(font, `${names[index] ?? `Page ${pages[index] + 1}`}  ${place}`);
        }
        tiles.push(tile.page(document, sheet));
      }
    }
  }
  setPages(document, tiles);
  return { bytes: await savePdf(document), sheets, layout };
}

/** Very large pages count in larger units, and a poster of one has to be as large as the page. */
function inRealSize({ width, height, matrix, unit, ...page }: PlacedPage): PlacedPage {
  const enlarged = composeMatrices(matrix, [unit, 0, 0, unit, 0, 0]);
  return { ...page, width: width * unit, height: height * unit, matrix: enlarged, unit: 1 };
}

function posterLayout(page: Size, options: PosterOptions & { readonly overlap: number }): PosterLayout {
  const layout = options.tiles ? filledTiles(page, options, options.tiles) : scaledTiles(page, options);
  if (layout.cols * layout.rows > IMPOSE_LIMITS.tilesPerPage) throw refused("A page is at most 400 sheets.");
  return layout;
}

type Tiling = Required<Pick<PosterOptions, "sheet" | "overlap">>;

function filledTiles(page: Size, { sheet, overlap }: Tiling, tiles: NonNullable<PosterOptions["tiles"]>): PosterLayout {
  const [cols, rows] = [Math.round(tiles.cols), Math.round(tiles.rows)];
  if (!(cols >= 1 && rows >= 1)) throw refused("Choose at least one sheet across and down.");
  const room = (count: number, side: number) => count * (side - overlap) + overlap;
  return { cols, rows, scale: Math.min(room(cols, sheet.width) / page.width, room(rows, sheet.height) / page.height) };
}

function scaledTiles(page: Size, { sheet, overlap, scale = 1 }: Tiling & Pick<PosterOptions, "scale">): PosterLayout {
  if (!(scale > 0.01 && scale <= 50)) throw refused("The scale is out of range.");
  const cols = tilesAlong(page.width * scale, sheet.width, overlap);
  return { cols, rows: tilesAlong(page.height * scale, sheet.height, overlap), scale };
}

/** What is drawn on one side of a new sheet. */
class Sheet {
  readonly #pieces: string[] = [];
  readonly #forms: Record<string, PDFObject> = {};
  readonly #fonts: Record<string, PDFObject> = {};

  draw({ form, matrix }: PlacedPage, scale: number, x: number, y: number): void {
    const name = `Imp${Object.keys(this.#forms).length}`;
    this.#forms[name] = form;
    const place = composeMatrices(matrix, [scale, 0, 0, scale, x, y]);
    this.add(`q ${contentNumbers(place, 6)} cm /${name} Do Q`);
  }

  label(font: StandardFont, text: string): void {
    const { x, y, size, grey } = LABEL;
    this.#fonts.Label = font.ref;
    this.add(textOperators({ text, font, fontName: "Label", size, colour: [grey, grey, grey], x, y }));
  }

  add(piece: string): void {
    this.#pieces.push(piece);
  }

  page(document: PDFDocument, size: Size): PDFRef {
    return drawnPage(document, size, this.#pieces.join("\n"), { XObject: this.#forms, Font: this.#fonts });
  }
}

/** Two short lines at each corner, along the edges that meet there. */
function cutMarkOperators({ width, height }: Size): string {
  const lines = [0, width].flatMap((x) =>
    [0, height].flatMap((y) => {
      const [right, up] = [x === 0 ? 1 : -1, y === 0 ? 1 : -1];
      return [
        `${contentNumbers([x + right * MARK.from, y])} m ${contentNumbers([x + right * MARK.to, y])} l`,
        `${contentNumbers([x, y + up * MARK.from])} m ${contentNumbers([x, y + up * MARK.to])} l`,
      ];
    }),
  );
  const colour = contentNumbers([MARK.grey, MARK.grey, MARK.grey]);
  return `q ${contentNumber(MARK.width)} w ${colour} RG ${lines.join(" ")} S Q`;
}

/** Brings the chosen pages into a new document, each cut to what is shown of it, with their layers. */
async function embedChosenPages(
  target: PDFDocument,
  bytes: Uint8Array,
  chosen: readonly number[],
): Promise<PlacedPage[]> {
  const source = await loadPdf(bytes);
  const pages = source.getPages();
  if (!chosen.every((index) => pages[index])) throw refused("A chosen page is not in the document.");
  const infos = pageInfoOf(source);
  // No page comes along as such: what leads to one ends there.
  const copier = new ObjectCopier(source, target, []);
  const placed = new Map(
    Array.from(new Set(chosen), (index) => {
      const { width, height } = infos[index];
      const form = target.context.register(pageForm(target, copier, pages[index], infos[index]));
      const unit = numberEntry(pages[index].node, "UserUnit") ?? 1;
      return [index, { form, width, height, matrix: uprightMatrix(infos[index]), unit: unit > 0 ? unit : 1 }];
    }),
  );
  carryOptionalContent(target, source, copier, "");
  return chosen.map((index) => placed.get(index)!);
}

/** Brings values to where the form stands; within one document they stay what they are. */
type ValueCopier = Pick<ObjectCopier, "copy">;

/** What is shown of a page as a form, in the space of that page. */
export function pageForm(
  { context }: PDFDocument,
  copier: ValueCopier,
  { node, doc }: PDFPage,
  { cropBox, index }: PageInfo,
): PDFStream {
  settleInheritedAttributes(node);
  const streams = pageContentStreams(doc, node.get(PDFName.of("Contents")));
  const form = streams.length === 1 ? sameContent(context, copier, streams[0]) : joinedContent(context, streams, index);
  const entries = { Type: "XObject", Subtype: "Form", BBox: [cropBox.x1, cropBox.y1, cropBox.x2, cropBox.y2] };
  for (const [key, value] of context.obj(entries).entries()) form.dict.set(key, value);
  // Without its group, what is transparent on the page would mix its colours in another way.
  for (const key of ["Resources", "Group"].map((name) => PDFName.of(name))) {
    const value = node.get(key);
    if (value) form.dict.set(key, copier.copy(value));
  }
  return form;
}

/** The stream as it is stored, without unpacking it. */
function sameContent(context: PDFDocument["context"], copier: ValueCopier, stream: PDFStream): PDFStream {
  const dict = context.obj({});
  for (const key of ["Filter", "DecodeParms"].map((name) => PDFName.of(name))) {
    const value = stream.dict.get(key);
    if (value) dict.set(key, copier.copy(value));
  }
  return PDFRawStream.of(dict, stream.getContents());
}

function joinedContent(context: PDFDocument["context"], streams: readonly PDFStream[], page: number): PDFStream {
  let left = MAX_JOINED_BYTES;
  const texts = streams.map((stream) => {
    const bytes = decodedStreamBytes(stream, left);
    if (!bytes) throw new PagesError("unreadable", `The content of page ${page + 1} could not be read.`);
    left -= bytes.length;
    return contentText(bytes);
  });
  return context.flateStream(contentBytes(texts.join("\n")));
}
