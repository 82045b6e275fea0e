/*
 * Sets text in columns that follow each other from right to left, and writes them to a page.
 * setVerticalText checks the text, chooses a face for its Latin parts and lays it out without
 * drawing, so that callers can measure the columns first; writeColumns then draws that layout.
 * Pieces are placed relative to the upper left corner of the columns, with y going down as
 * negative numbers, and one matrix takes them to the page. Around them goes a record with the text
 * and its measures, from which it can be read back.
 */
import type { Matrix, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix, multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { rectFromCoords, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { colourOperator } from "@quorvel/editing/content/fonts/standardFaces";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { formatPdfNumber } from "@quorvel/editing/content/stream/operations/serializeContent";
import { pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import { literalString } from "@quorvel/editing/pages/frame/dictionaryEntries";
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { PageFonts } from "../paragraphs/pageFonts";
import type { KeptLook } from "../text-blocks/textBlock";
import { chooseFace } from "../textFaces/chooseFace";
import { type FaceUse, measureText } from "../textFaces/faceUse";
import { textMatrix, textSize } from "../textWriter/layoutText";
import type { WrittenText } from "../textWriter/textWriter";
import { replaceLinks } from "../textWriter/uriLinks";
import { drawWithFonts, inLayers, utf16Hex } from "../textWriter/writeTexts";
import { layoutVerticalText, type VerticalLayout, type VerticalPiece } from "./layoutVerticalText";
import { canSetVertical, splitVerticalRuns, withoutLineBreaks } from "./verticalCharacters";
import { recordStart, type VerticalRecord } from "./verticalRecord";

/** Where columns stand, and whose letters they have. */
export interface ColumnsPlace {
  /** The upper left corner of the columns. */
  readonly origin: Point;
  /**
   * 0 when absent, and the region is "jp".
   */
  readonly angle?: PageRotation;
  readonly region?: CjkRegion;
  readonly look?: KeptLook;
}

export interface NewVerticalText extends ColumnsPlace {
  readonly text: string;
  readonly style: Partial<TextStyle>;
  /** Null or absent for one column of any length. */
  readonly height?: number | null;
}

/**
 * The three belong together: the encoding turns two-byte Unicode codes into glyph numbers of that
 * ordering, and its ending V makes the text run downwards.
 */
interface RegionFont {
  readonly baseFont: string;
  readonly ordering: string;
  readonly encoding: string;
}

/** Every reader has a font of its own for these. */
export const REGION_FONTS: Readonly<Record<CjkRegion, RegionFont>> = {
  jp: { baseFont: "HeiseiMin-W3", ordering: "Japan1", encoding: "UniJIS-UCS2-V" },
  sc: { baseFont: "STSong-Light", ordering: "GB1", encoding: "UniGB-UCS2-V" },
  tc: { baseFont: "MSung-Light", ordering: "CNS1", encoding: "UniCNS-UCS2-V" },
  kr: { baseFont: "HYSMyeongJo-Medium", ordering: "Korea1", encoding: "UniKS-UCS2-V" },
};

/** Latin letters stand in the middle of the column when their baseline lies that far from it. */
const MIDDLE_SHIFT = 0.36;

/** A text that is laid out in columns. */
export interface SetVerticalText {
  /**
   * Without line breaks, just as the layout has it.
   */
  readonly text: string;
  readonly style: TextStyle;
  readonly size: number;
  /**
   * Null for a single column without a limit, also when the height asked for was too small.
   */
  readonly height: number | null;
  readonly use: FaceUse;
  readonly layout: VerticalLayout;
}

/** Null when the text can't be set in columns, or needs too many. */
export function setVerticalText(
  document: PDFDocument,
  text: string,
  partialStyle: Partial<TextStyle>,
  columnHeight: number | null = null,
): SetVerticalText | null {
  const style = { ...defaultTextStyle, ...partialStyle };
  const size = textSize(style);
  if (!canSetVertical(text) || !Number.isFinite(size)) return null;
  // A column has to hold at least one character, so at size 12 a height of 10 counts as none and
  // gives one column of any length.
  const height = columnHeight !== null && Number.isFinite(columnHeight) && columnHeight >= size ? columnHeight : null;
  // Only turned words and short groups are drawn with the chosen face; upright characters get the
  // region's font. A text without Latin parts still needs a face, and "0" stands in to choose one.
  const latin = splitVerticalRuns(text).filter(({ kind }) => kind === "turn" || kind === "tcy");
  const { use } = chooseFace(document, style, latin.map((run) => run.text).join("") || "0");
  const layout = layoutVerticalText(text, size, height, (piece) => measureText(use, piece, size));
  return layout.overflow ? null : { text: withoutLineBreaks(text), style, size, height, use, layout };
}

/** From one column to the next. */
function pitchOf({ size, style: { lineSpacing } }: SetVerticalText): number {
  // Columns may not overlap, so the pitch is at least the size: at size 12, a line spacing of 1.5
  // gives 18 and one of 0.8 gives 12.
  return size * (Number.isFinite(lineSpacing) ? Math.max(1, lineSpacing) : 1);
}

/** How much room all columns take beside each other. */
export function widthOfColumns(set: SetVerticalText): number {
  // The last column adds its own size instead of a pitch: three columns with a pitch of 18 and
  // size 12 take 2 × 18 + 12 = 48.
  return (set.layout.columns - 1) * pitchOf(set) + set.size;
}

/** Writes text in columns from right to left; null when it can't be set so. */
export function addVerticalText(document: PDFDocument, index: PageIndex, request: NewVerticalText): WrittenText | null {
  const { origin, text, style, height } = request;
  if (!Number.isFinite(origin.x) || !Number.isFinite(origin.y)) return null;
  const set = setVerticalText(document, text, style, height);
  return set && writeColumns(document, index, set, request);
}

/**
 * Draws a layout that setVerticalText has accepted. The record gets the same size, pitch, origin
 * and angle that place the pieces, so what is stored agrees with what is drawn.
 */
export function writeColumns(
  document: PDFDocument,
  index: PageIndex,
  set: SetVerticalText,
  { origin, angle = 0, region = "jp", look }: ColumnsPlace,
): WrittenText {
  const { text, style, size, height, layout, use } = set;
  const pitch = pitchOf(set);
  const record: VerticalRecord = { size, pitch, region, origin, angle, height, text };
  const page = pageByIndex(document, index);
  drawWithFonts(document, page, (fonts) => {
    const hasUpright = layout.pieces.some(({ kind }) => kind === "cjk");
    // The font is added only when upright characters need it. The empty name isn't written
    // anywhere, as only "cjk" pieces ask for it.
    const uprightFont = hasUpright ? fonts.add("QwV", regionFont(document, region)) : "";
    const writer = new ColumnWriter(fonts, use, uprightFont, record, layout.columns);
    const pieces = layout.pieces.map((piece) => writer.write(piece));
    // Pieces are separate text objects, scattered over columns; this span gives a reader the whole
    // text in order when it is copied.
    const copied = `/Span <</ActualText <FEFF${utf16Hex(text)}>>> BDC`;
    const colour = look?.ink ?? colourOperator(style.colour);
    // The first EMC closes the span and the second the record. Colour is set between q and Q so
    // that it ends with the text, and the closing line break is needed because inLayers appends
    // its own operators directly.
    const written = [recordStart(record), copied, `q ${colour}`, ...pieces, "Q", "EMC", "EMC\n"].join("\n");
    return inLayers(written, look);
  });
  const bounds = columnBounds(record, layout);
  // Links lie on the page, not in the content, so they need the bounds in page coordinates.
  if (style.link !== null) replaceLinks(document, page, bounds, style.link);
  return { bounds, substituted: false, face: null };
}

/** Where columns begin in a box that was drawn on a page, and how they stand there. `turn` is the reader's. */
export function newColumnsPlace(box: Rect, turn: PageRotation): Pick<VerticalRecord, "origin" | "angle"> {
  // The box is taken back into the reader's view, where its upper left corner is x1 and y2, and
  // that corner is then brought to the page. With no turn it is simply the box's own upper left
  // corner.
  const matrix = textMatrix(ORIGIN, turn);
  const { x1, y2 } = transformRect(invertMatrix(matrix), box);
  return { origin: transformPoint(matrix, { x: x1, y: y2 }), angle: turn };
}

function columnBounds({ origin, angle, pitch, size, height }: VerticalRecord, layout: VerticalLayout): Rect {
  // A set height counts in full, even if the text ends sooner. With two columns, a pitch of 18,
  // size 12 and height 100, the box is 30 wide and 100 deep before it is turned and moved.
  const depth = height ?? Math.max(layout.tallest, size);
  return transformRect(textMatrix(origin, angle), rectFromCoords(0, -depth, (layout.columns - 1) * pitch + size, 0));
}

/**
 * Turns one piece of the layout into a text object of its own, with an absolute matrix, so the
 * pieces don't depend on the order in which they are written.
 */
class ColumnWriter {
  constructor(
    private readonly fonts: PageFonts,
    private readonly use: FaceUse,
    private readonly uprightFont: string,
    private readonly record: VerticalRecord,
    private readonly columns: number,
  ) {}

  write({ kind, text, column, y }: VerticalPiece): string {
    const { size, pitch } = this.record;
    // Column 0 is the rightmost, so the count is reversed: of three columns with a pitch of 18 and
    // size 12, column 0 has its middle at 42 and column 2 at 6.
    const middle = (this.columns - 1 - column) * pitch + size / 2;
    const top = -y;
    // In vertical writing the text position is the top centre of a character, hence the middle and
    // the top without any shift. Characters that canSetVertical accepts are single UTF-16 units,
    // which is what the two-byte encoding expects.
    if (kind === "cjk") {
      const font = `/${this.uprightFont} ${formatPdfNumber(size)} Tf`;
      return `BT ${font} ${this.#place([1, 0, 0, 1, middle, top])} <${utf16Hex(text).toLowerCase()}> Tj ET`;
    }
    // Turned clockwise, the letters run down with their tops to the right, so the baseline lies to
    // the left of the middle: at size 10, by 3.6.
    if (kind === "turn") return this.#latin(text, size, this.#place([0, -1, 1, 0, middle - MIDDLE_SHIFT * size, top]));
    // What is left are the short groups, since gaps give no pieces. The width is measured at size
    // 1: a group 1.25 wide at size 10 is set at size 8, so that it fills exactly the 10 of the
    // column.
    const width = measureText(this.use, text, 1);
    const narrowed = width > 1 ? size / width : size;
    const left = middle - (width * narrowed) / 2;
    // Centres the group in its square of one size: at size 10 and set at 8, the baseline lies 5 +
    // 2.88 = 7.88 below the top.
    const baseline = top - size / 2 - MIDDLE_SHIFT * narrowed;
    return this.#latin(text, narrowed, this.#place([1, 0, 0, 1, left, baseline]));
  }

  /** From the columns to the page. */
  #place(matrix: Matrix): string {
    // The piece's own matrix applies first and the one of the columns second; the other way round,
    // a turn would be applied about the wrong point.
    const { origin, angle } = this.record;
    return `${multiplyMatrices(matrix, textMatrix(origin, angle)).map(formatPdfNumber).join(" ")} Tm`;
  }

  #latin(text: string, size: number, place: string): string {
    return `BT ${this.fonts.select(this.use, size)} ${place} ${this.fonts.show(this.use, text, size)} ET`;
  }
}

function regionFont({ context }: PDFDocument, region: CjkRegion): PDFDict {
  const { baseFont, ordering, encoding } = REGION_FONTS[region];
  // No font file is attached, so a reader has to find a font by its name and ordering. The same
  // measures serve all four regions.
  const descriptor = context.obj({
    Type: "FontDescriptor",
    FontName: baseFont,
    Flags: 6,
    FontBBox: [-123, -257, 1001, 910],
    ItalicAngle: 0,
    Ascent: 859,
    Descent: -140,
    CapHeight: 709,
    StemV: 80,
  });
  // With a width of 1000 and no vertical metrics of its own, the font moves down by one size per
  // character, which is the length that the layout counts for it.
  const descendant = context.obj({
    Type: "Font",
    Subtype: "CIDFontType0",
    BaseFont: baseFont,
    CIDSystemInfo: { Registry: literalString("Adobe"), Ordering: literalString(ordering), Supplement: 2 },
    DW: 1000,
    FontDescriptor: context.register(descriptor),
  });
  return context.obj({
    Type: "Font",
    Subtype: "Type0",
    BaseFont: baseFont,
    Encoding: encoding,
    DescendantFonts: [context.register(descendant)],
    Quorvel: { Vertical: true },
  });
}
