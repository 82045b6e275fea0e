/*
 * Turns what the interpreter placed on a page into the plain records that listings give out, for
 * texts, pictures and paths. The id of a text or picture is a letter and the item's operation
 * index, so it holds only while the content stays as it was read; a path's id comes from the
 * caller, as the path may lie in a form or a pattern. Text origins and path points are mapped
 * through the item's matrices here. Texts and paths with nothing to show come out as null, and
 * callers skip those.
 */
import { colourFromPdf } from "@quorvel/core/geometry/colour";
import type { Colour, Matrix, Point, Quad } from "@quorvel/core/geometry/geometry";
import { matrixScale, multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { flattenSegments } from "../../geometry/pathCutting";
import type { FillColour, PlacedGlyph, PlacedImage, PlacedPath, PlacedText } from "../../stream/interpreter";
import { finiteOr } from "../../stream/operations/contentOp";
import type { PathObject, PictureObject, TextObject } from "./pageObject";

const STROKING: readonly string[] = ["S", "s", "B", "B*", "b", "b*"];
const FILLING: readonly string[] = ["f", "F", "f*", "B", "B*", "b", "b*"];
const EVEN_ODD: readonly string[] = ["f*", "B*", "b*"];

const [FILLED, INVISIBLE] = [0, 3];
const CURVE_STEPS = 12;
const MAX_POINTS = 2000;
const SMALLEST_LENGTH = 1e-9;

/** Whether a text is there for searching alone, as words that were recognised in a scan. Some programs fill those with nothing. */
export function isInvisible({ state: { render }, isClear }: PlacedText): boolean {
  return render === INVISIBLE || (render === FILLED && isClear === true);
}

/** Null for text without letters. */
export function textObjectRecord(page: PageIndex, item: PlacedText): TextObject | null {
  const { glyphs, state, tm, ctm, index } = item;
  // A glyph without a character adds nothing here, so a text of spaces alone ends as null, and so
  // does an empty one. Past this test there is at least one glyph, which `quadAround` relies on.
  const text = glyphs.map(({ unicode }) => unicode ?? "").join("");
  if (text.trim() === "") return null;
  const { font, fontName, size } = state;
  // The page size is the size times the letter size times the scale of both matrices: 10 under a
  // matrix that doubles gives 20.
  return {
    kind: "text",
    id: `t${index}`,
    page,
    text,
    ...(hasUnreadLetters(item) && { unread: true }),
    bounds: rectFromPoints(glyphs.flatMap(({ quad }) => quad)),
    quad: quadAround(glyphs, font.vertical),
    origin: transformPoint(ctm, transformPoint(tm, { x: 0, y: state.rise })),
    fontName,
    baseFont: font.baseFont.replace(/^[A-Z]{6}\+/, ""),
    fontSize: size,
    pageSize: size * (font.letterSize ?? 1) * matrixScale(multiplyMatrices(tm, ctm)),
    colour: fillColourOf(item),
    standardFont: font.standard,
    invisible: isInvisible(item),
    ...(font.vertical && { vertical: true }),
    ...spacesOf(item),
  };
}

/** Some fonts map what has no character to the character of code 0. */
function hasUnreadLetters({ glyphs, state: { font } }: PlacedText): boolean {
  // A code without width doesn't count, so it can't mark the text as unread.
  return glyphs.some(
    ({ unicode, isSpace, code }) => (unicode === null || unicode === "\0") && !isSpace && font.width(code) > 0,
  );
}

function quadAround(glyphs: readonly PlacedGlyph[], vertical: boolean): Quad {
  // The quad keeps the slant of turned text, which a bounding rectangle would lose. Horizontal
  // text takes its starting edge, corners 0 and 3, from the first glyph; vertical text takes
  // corners 0 and 1 from the last.
  const [first, last] = [glyphs[0].quad, glyphs[glyphs.length - 1].quad];
  return vertical ? [last[0], last[1], first[2], first[3]] : [first[0], last[1], last[2], first[3]];
}

/** Justified text shows by the room that its spaces have beyond their own width. */
function spacesOf({ glyphs, state, tm, tmAfter }: PlacedText): Pick<TextObject, "spaceExtra" | "spaceGaps"> {
  const { font, size, charSpacing, scale } = state;
  const spaceGaps = glyphs.filter(({ isSpace, unicode }) => isSpace || unicode === " ").length;
  const unit = Math.hypot(tm[0], tm[1]);
  // The number of spaces, the unit and the size are divisors below, so none of them may be zero.
  if (font.vertical || spaceGaps === 0 || unit <= SMALLEST_LENGTH || size <= 0) return {};
  // For (A ) -500 (b) at size 10 with letters 0.6 wide, the matrix moves by 23 while the three
  // widths sum to 18. The one space has 5 to spare, and 5 / 1 / 10 gives 0.5.
  const actual = Math.hypot(tmAfter[4] - tm[4], tmAfter[5] - tm[5]) / unit;
  const widths = glyphs.map(({ code }) => (font.width(code) * size + charSpacing) * scale);
  const natural = widths.reduce((sum, width) => sum + width, 0);
  return { spaceExtra: (actual - natural) / spaceGaps / size, spaceGaps };
}

const COMPONENTS: Readonly<Record<string, number>> = { g: 1, rg: 3, k: 4 };

/** Null for a colour that isn't plain grey, RGB or CMYK. */
export function fillColourOf({ fill, fillOp }: FillColour): Colour | null {
  // An operator without an entry gives null, and so do too few operands; extra ones are cut off.
  const count = COMPONENTS[fillOp];
  return count && fill.length >= count ? colourFromPdf(fill.slice(0, count).map((value) => finiteOr(value))) : null;
}

export function pictureObjectRecord(page: PageIndex, { index, quad, bounds, stream }: PlacedImage): PictureObject {
  return { kind: "image", id: `i${index}`, page, quad, bounds, inline: stream === null };
}

/** Where a path was found. */
export type PathPlace = Pick<PathObject, "id" | "page" | "inForm" | "source" | "tile">;

/** Null for a path that paints nothing. */
export function pathObjectRecord(place: PathPlace, item: PlacedPath): PathObject | null {
  const { paint, ctm, lineWidth, clip } = item;
  const [stroked, filled] = [STROKING.includes(paint), FILLING.includes(paint)];
  if (!stroked && !filled) return null;
  const rings = ringsOf(item);
  if (rings.length === 0) return null;
  const halfWidth = stroked ? (lineWidth * matrixScale(ctm)) / 2 : 0;
  const bounds = inflateRect(rectFromPoints(rings.flatMap(({ points }) => points)), halfWidth);
  if (!Object.values(bounds).every(Number.isFinite)) return null;
  const evenOdd = EVEN_ODD.includes(paint);
  return { ...place, kind: "path", paint, stroked, filled, evenOdd, rings, halfWidth, bounds, clips: clip !== null };
}

function ringsOf({ segments, ctm }: PlacedPath): PathObject["rings"] {
  const rings: { points: Point[]; closed: boolean }[] = [];
  // One allowance for the whole path, not for each ring: of rings with 1500 and 800 points the
  // second keeps 500, and a third is dropped.
  let left = MAX_POINTS;
  for (const { points, closed } of flattenSegments(segments, CURVE_STEPS)) {
    if (left === 0) break;
    const kept = points.slice(0, left);
    left -= kept.length;
    // A ring that was cut is left open, or its closing line would join points that aren't
    // neighbours.
    rings.push({ points: kept.map(mappedBy(ctm)), closed: closed && kept.length === points.length });
  }
  return rings;
}

const mappedBy = (matrix: Matrix) => (point: Point) => transformPoint(matrix, point);
