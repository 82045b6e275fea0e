import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import {
  IDENTITY_MATRIX,
  isMatrix,
  multiplyMatrices,
  transformPoint,
  translationMatrix,
} from "@quorvel/core/geometry/matrix";
import { dotProduct, subtractPoints } from "@quorvel/core/geometry/point";
import { clipPolygonToRect } from "@quorvel/editing/content/geometry/pathCutting";
import { OPERATION, TEXT_OPERATION } from "@quorvel/viewer/document/renderer/operations";
import type {
  FontObject,
  GlyphRecord,
  OperatorList,
  RendererPage,
} from "@quorvel/viewer/document/renderer/rendererLibrary";
import { plainLetters } from "./searchTerms";

/** A letter as the renderer would draw it, in page space. */
export interface CheckedGlyph {
  readonly text: string;
  readonly origin: Point;
  /** From the origin to the end of what the glyph advances by, and one em upwards. */
  readonly along: Point;
  readonly up: Point;
  readonly isVisible: boolean;
  /** The object of the markup or the field that shows it; null for what the page itself shows. */
  readonly annotation: string | null;
}

const MAX_GLYPHS = 400_000;
const INVISIBLE_MODES = [3, 7];

interface TextState {
  readonly ctm: Matrix;
  readonly size: number;
  readonly characterSpacing: number;
  readonly wordSpacing: number;
  readonly scale: number;
  readonly leading: number;
  readonly rise: number;
  readonly mode: number;
  readonly font: FontObject;
}

const START: TextState = {
  ...{ ctm: IDENTITY_MATRIX, size: 1, characterSpacing: 0, wordSpacing: 0 },
  ...{ scale: 1, leading: 0, rise: 0, mode: 0, font: {} },
};

const numberAt = (args: readonly unknown[], at: number) => {
  const value = args[at];
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
};

/** The matrix that an operation brings along, as one argument or as six. */
function matrixOf(args: readonly unknown[]): Matrix | null {
  const numbers = ArrayBuffer.isView(args[0]) || Array.isArray(args[0]) ? Array.from(args[0] as number[]) : args;
  return isMatrix(numbers) ? numbers : null;
}

/** Follows the matrix of a drawing list, operation by operation. */
export class DrawingListMatrixFollower {
  ctm: Matrix = IDENTITY_MATRIX;
  readonly #saved: Matrix[] = [];

  follow(operation: number, args: readonly unknown[]): void {
    if (operation === OPERATION.save) this.#saved.push(this.ctm);
    else if (operation === OPERATION.restore || operation === OPERATION.endForm)
      this.ctm = this.#saved.pop() ?? this.ctm;
    else if (operation === OPERATION.transform || operation === OPERATION.beginForm) {
      if (operation === OPERATION.beginForm) this.#saved.push(this.ctm);
      const matrix = matrixOf(args);
      if (matrix) this.ctm = multiplyMatrices(matrix, this.ctm);
    } else if (operation === OPERATION.beginAnnotation) {
      this.#saved.length = 0;
      this.ctm = annotationMatrix(args);
    }
  }
}

/** Each annotation starts afresh, whatever the page has left open. */
function annotationMatrix([, , placement, own]: readonly unknown[]): Matrix {
  return multiplyMatrices(matrixOf([own]) ?? IDENTITY_MATRIX, matrixOf([placement]) ?? IDENTITY_MATRIX);
}

export type DrawnFonts = ReadonlyMap<unknown, FontObject>;

/** How long to wait for the fonts of a page, in milliseconds. */
const FONT_PATIENCE_MS = 5000;

/** The fonts of a drawing list: their widths have units of their own. Those that never come are left out. */
export async function fontsOf({ commonObjs }: RendererPage, { fnArray, argsArray }: OperatorList): Promise<DrawnFonts> {
  const ids = new Set<string>();
  for (let index = 0; index < fnArray.length; index++) {
    const [operation, args] = [fnArray[index], argsArray[index] ?? []];
    const id =
      operation === OPERATION.setFont ? args[0] : operation === OPERATION.setGraphicsState && stateFont(args)?.[0];
    if (typeof id === "string") ids.add(id);
  }
  const fonts = new Map<unknown, FontObject>();
  const loads = Array.from(ids, async (id) => {
    const font = await new Promise<unknown>((resolve) => commonObjs.get(id, resolve));
    if (font) fonts.set(id, font);
  });
  let patience: ReturnType<typeof setTimeout> | undefined;
  const tooLong = new Promise<void>((resolve) => {
    patience = setTimeout(resolve, FONT_PATIENCE_MS);
  });
  await Promise.race([Promise.all(loads), tooLong]);
  clearTimeout(patience);
  return fonts;
}

/** The id and the size of the font that a graphics state brings along. */
function stateFont([parameters]: readonly unknown[]): readonly unknown[] | null {
  const pairs = Array.isArray(parameters) ? (parameters as readonly (readonly unknown[])[]) : [];
  const value = pairs.find(([key]) => key === "Font")?.[1];
  return Array.isArray(value) ? value : null;
}

/** The letters of a page, in the order in which they are drawn. */
export function glyphsOf(
  { fnArray, argsArray }: OperatorList,
  fonts: DrawnFonts,
): { glyphs: CheckedGlyph[]; isWhole: boolean } {
  const reader = new GlyphReader(fonts);
  for (let index = 0; index < fnArray.length && reader.isWhole; index++)
    reader.run(fnArray[index], argsArray[index] ?? []);
  return { glyphs: reader.glyphs, isWhole: reader.isWhole };
}

class GlyphReader {
  readonly glyphs: CheckedGlyph[] = [];
  isWhole = true;
  #state = START;
  readonly #saved: TextState[] = [];
  #line = IDENTITY_MATRIX;
  #text = IDENTITY_MATRIX;
  #annotation: string | null = null;

  constructor(private readonly fonts: DrawnFonts) {}

  run(operation: number, args: readonly unknown[]): void {
    const value = numberAt(args, 0);
    switch (operation) {
      case OPERATION.save:
        this.#saved.push(this.#state);
        break;
      case OPERATION.restore:
      case OPERATION.endForm:
        this.#state = this.#saved.pop() ?? this.#state;
        break;
      case OPERATION.beginForm:
        this.#saved.push(this.#state);
        this.#transform(args);
        break;
      case OPERATION.transform:
        this.#transform(args);
        break;
      case OPERATION.beginAnnotation:
        this.#saved.length = 0;
        this.#state = { ...START, ctm: annotationMatrix(args) };
        this.#annotation = String(args[0]);
        break;
      case TEXT_OPERATION.beginText:
        this.#line = IDENTITY_MATRIX;
        this.#text = IDENTITY_MATRIX;
        break;
      case OPERATION.setFont:
        this.#setFont(args);
        break;
      case OPERATION.setGraphicsState:
        this.#setFont(stateFont(args) ?? []);
        break;
      case TEXT_OPERATION.setTextMatrix:
        this.#line = matrixOf(args) ?? this.#line;
        this.#text = this.#line;
        break;
      case TEXT_OPERATION.moveText:
        this.#move(value, numberAt(args, 1));
        break;
      case TEXT_OPERATION.setLeadingMoveText:
        this.#set({ leading: -numberAt(args, 1) });
        this.#move(value, numberAt(args, 1));
        break;
      case TEXT_OPERATION.nextLine:
        this.#move(0, -this.#state.leading);
        break;
      case TEXT_OPERATION.setLeading:
        this.#set({ leading: value });
        break;
      case TEXT_OPERATION.setCharacterSpacing:
        this.#set({ characterSpacing: value });
        break;
      case TEXT_OPERATION.setWordSpacing:
        this.#set({ wordSpacing: value });
        break;
      case TEXT_OPERATION.setScale:
        this.#set({ scale: value / 100 });
        break;
      case TEXT_OPERATION.setRise:
        this.#set({ rise: value });
        break;
      case TEXT_OPERATION.setRenderingMode:
        this.#set({ mode: value });
        break;
      case OPERATION.showText:
      case TEXT_OPERATION.showSpacedText:
        this.#show(args[0]);
        break;
      case TEXT_OPERATION.nextLineShowText:
        this.#move(0, -this.#state.leading);
        this.#show(args[0]);
        break;
      case TEXT_OPERATION.nextLineSetSpacingShowText:
        this.#set({ wordSpacing: value, characterSpacing: numberAt(args, 1) });
        this.#move(0, -this.#state.leading);
        this.#show(args[2]);
        break;
    }
  }

  #set(patch: Partial<TextState>): void {
    this.#state = { ...this.#state, ...patch };
  }

  #setFont(args: readonly unknown[]): void {
    if (args.length > 0)
      this.#set({ font: this.fonts.get(args[0]) ?? {}, size: numberAt(args, 1) || this.#state.size });
  }

  #transform(args: readonly unknown[]): void {
    const matrix = matrixOf(args);
    if (matrix) this.#set({ ctm: multiplyMatrices(matrix, this.#state.ctm) });
  }

  #move(x: number, y: number): void {
    this.#line = multiplyMatrices(translationMatrix(x, y), this.#line);
    this.#text = this.#line;
  }

  #show(list: unknown): void {
    if (!Array.isArray(list)) return;
    const { ctm, size, scale, rise, characterSpacing, wordSpacing, mode, font } = this.#state;
    const unit = font.fontMatrix?.[0] || THOUSANDTH;
    const height = heightOf(font);
    const advance = (by: number) => {
      const step = font.vertical ? translationMatrix(0, by) : translationMatrix(by * scale, 0);
      this.#text = multiplyMatrices(step, this.#text);
    };
    for (const item of list as readonly (number | null | ShownGlyph)[]) {
      if (typeof item === "number") advance((-item / 1000) * size);
      if (typeof item !== "object" || item === null) continue;
      if (this.glyphs.length === MAX_GLYPHS) {
        this.isWhole = false;
        return;
      }
      const width = (item.width ?? 0) * unit;
      const down = (item.vmetric?.[0] ?? -1 / unit) * unit;
      const place = multiplyMatrices(multiplyMatrices([size * scale, 0, 0, size, 0, rise], this.#text), ctm);
      // Glyphs of a line that runs downwards hang below the pen, with their middle under it.
      const corners = font.vertical
        ? [
            { x: -0.5, y: 0 },
            { x: -0.5, y: down },
            { x: 0.5, y: 0 },
          ]
        : [
            { x: 0, y: 0 },
            { x: width, y: 0 },
            { x: 0, y: height },
          ];
      const [origin, end, top] = corners.map((corner) => transformPoint(place, corner));
      this.glyphs.push({
        text: plainLetters(item.unicode ?? ""),
        origin,
        along: subtractPoints(end, origin),
        up: subtractPoints(top, origin),
        isVisible: !INVISIBLE_MODES.includes(mode),
        annotation: this.#annotation,
      });
      advance((font.vertical ? down : width) * size + characterSpacing + (item.isSpace ? wordSpacing : 0));
    }
  }
}

interface ShownGlyph extends Partial<GlyphRecord> {
  readonly isSpace?: boolean;
}

const THOUSANDTH = 0.001;

/** In em. Where glyphs are drawings, an em says nothing of how high they are. */
function heightOf({ isType3Font, fontMatrix, bbox }: FontObject): number {
  const height = isType3Font ? (fontMatrix?.[3] ?? 0) * (bbox?.[3] ?? 0) : 0;
  return height || 1;
}

const FLAT = 1e-12;
const HALF = 0.499999;

/** At least half of its advance and of the lower half of its em. */
export function isGlyphInside({ text, origin, along, up }: CheckedGlyph, area: Rect): boolean {
  const [width, height] = [dotProduct(along, along), dotProduct(up, up)];
  if (text.trim() === "" || width < FLAT || height < FLAT) return false;
  const corner = (a: number, u: number) => ({
    x: origin.x + a * along.x + u * up.x,
    y: origin.y + a * along.y + u * up.y,
  });
  const inside = clipPolygonToRect([corner(0, 0), corner(1, 0), corner(1, 0.5), corner(0, 0.5)], area);
  if (inside.length < 3) return false;
  const from = inside.map((point) => subtractPoints(point, origin));
  return (
    spanOf(from.map((point) => dotProduct(point, along) / width)) >= HALF &&
    spanOf(from.map((point) => dotProduct(point, up) / height / 0.5)) >= HALF
  );
}

function spanOf(values: readonly number[]): number {
  return Math.max(...values) - Math.min(...values);
}

/** The letters inside an area, with the blanks between them: these are in it only as far as their letters are. */
export function lettersInside(glyphs: readonly CheckedGlyph[], area: Rect): CheckedGlyph[] {
  const inside: CheckedGlyph[] = [];
  let last = -1;
  for (const [index, glyph] of glyphs.entries()) {
    const isBetween = glyph.text.trim() === "" && inside.length > 0 && last === index - 1;
    if (!isBetween && !isGlyphInside(glyph, area)) continue;
    inside.push(glyph);
    last = index;
  }
  return inside;
}

type TextGlyph = Pick<CheckedGlyph, "text" | "origin" | "along" | "up">;

export interface JoinedText {
  readonly text: string;
  /** For each character the glyph that shows it; -1 for a space between glyphs that lie apart. */
  readonly sources: readonly number[];
}

/** The text of glyphs in their order, with single spaces. */
export function joinGlyphs(glyphs: readonly TextGlyph[], wordGap = WORD_GAP): JoinedText {
  const parts: string[] = [];
  const sources: number[] = [];
  let before: TextGlyph | null = null;
  let endsBlank = true;
  const add = (text: string, source: number) => {
    parts.push(text);
    for (let at = 0; at < text.length; at++) sources.push(source);
    endsBlank = text === " ";
  };
  for (const [index, glyph] of glyphs.entries()) {
    if (glyph.text === "") continue;
    const text = glyph.text.replace(/\s+/g, " ");
    if (before && !endsBlank && text !== " " && isApart(before, glyph.origin, wordGap)) add(" ", -1);
    if (text !== " " || !endsBlank) add(text, index);
    before = glyph;
  }
  return { text: parts.join(""), sources };
}

export function textOfGlyphs(glyphs: readonly TextGlyph[], wordGap?: number): string {
  return joinGlyphs(glyphs, wordGap).text.trim();
}

/** How far words lie apart at least, in em; with the second, letters that are set wide apart count as words. */
const WORD_GAP = 0.25;
export const NARROW_WORD_GAP = 0.12;

function isApart(before: TextGlyph, next: Point, wordGap: number): boolean {
  const { height, forward, across } = stepTo(before, next);
  return across > 0.5 * height || forward > wordGap * height || forward < -0.5 * height;
}

/** Where a point lies from the end of a glyph, along its line and beside it. */
function stepTo({ origin, along, up }: TextGlyph, next: Point) {
  const length = Math.hypot(along.x, along.y);
  const direction = length > 0 ? { x: along.x / length, y: along.y / length } : { x: 1, y: 0 };
  const gap = { x: next.x - origin.x - along.x, y: next.y - origin.y - along.y };
  return {
    height: Math.hypot(up.x, up.y) || 1,
    forward: dotProduct(gap, direction),
    across: Math.abs(gap.x * direction.y - gap.y * direction.x),
  };
}

export function linesOfGlyphs<Glyph extends TextGlyph>(glyphs: readonly Glyph[]): Glyph[][] {
  const lines: Glyph[][] = [];
  for (const glyph of glyphs) {
    const before = lines.at(-1)?.at(-1);
    const step = before && stepTo(before, glyph.origin);
    if (step && step.across <= 0.5 * step.height && step.forward >= -0.5 * step.height) lines.at(-1)!.push(glyph);
    else lines.push([glyph]);
  }
  return lines;
}
