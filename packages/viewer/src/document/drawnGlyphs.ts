/*
 * Works out where the letters of a drawing list stand in page space by following its operations
 * without painting. `fontsOf` comes first, since glyph widths can't be read without their fonts;
 * `drawnGlyphs` then feeds the operations in order to a `GlyphReader`, which carries graphics
 * state, pen, annotation and layer visibility from one to the next. `DrawingListMatrixFollower`
 * keeps just the matrix, by the same rules for saves, forms and annotations. In the matrix
 * products the inner step stands on the left and applies first.
 */
import type { Matrix, Point } from "@quorvel/core/geometry/geometry";
import {
  IDENTITY_MATRIX,
  isMatrix,
  multiplyMatrices,
  transformPoint,
  translationMatrix,
} from "@quorvel/core/geometry/matrix";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { OPERATION, TEXT_OPERATION } from "./renderer/operations";
import type {
  FontObject,
  GlyphRecord,
  OperatorList,
  OptionalContentConfig,
  RendererPage,
} from "./renderer/rendererLibrary";

/** A letter as the renderer would draw it, in page space. */
export interface DrawnGlyph {
  readonly text: string;
  readonly origin: Point;
  /** From the origin to the end of what the glyph advances by, and one em upwards. */
  readonly along: Point;
  readonly up: Point;
  readonly isVisible: boolean;
  /** True for what lies on a hidden layer; only told when the layers are given. */
  readonly isOnHiddenLayer?: boolean;
  /** The object of the markup or the field that shows it; null for what the page itself shows. */
  readonly annotation: string | null;
}

/**
 * A list with exactly this many glyphs still counts as whole; the next one stops the reader.
 */
const MAX_GLYPHS = 400_000;
/**
 * Letters in these modes are still listed, with `isVisible` false.
 */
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

/**
 * A missing, non-numeric or non-finite argument counts as 0, so that NaN can't spread through the
 * matrices.
 */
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

  /**
   * A form saves the matrix on its own when it begins, and its end pops it like a restore. With
   * nothing saved, the current matrix stays.
   */
  follow(operation: number, args: readonly unknown[]): void {
    if (operation === OPERATION.save) this.#saved.push(this.ctm);
    else if (operation === OPERATION.restore || operation === OPERATION.endForm)
      this.ctm = this.#saved.pop() ?? this.ctm;
    else if (operation === OPERATION.transform || operation === OPERATION.beginForm) {
      if (operation === OPERATION.beginForm) this.#saved.push(this.ctm);
      const matrix = matrixOf(args);
      // The new matrix applies before the old one: a scale by 2 inside a shift of (10, 0) takes
      // (1, 0) to (2, 0) and then to (12, 0).
      if (matrix) this.ctm = multiplyMatrices(matrix, this.ctm);
    } else if (operation === OPERATION.beginAnnotation) {
      // Without this, a restore too many inside the annotation would bring back a matrix of the
      // page.
      this.#saved.length = 0;
      this.ctm = annotationMatrix(args);
    }
  }
}

/** Each annotation starts afresh, whatever the page has left open. */
function annotationMatrix([, , placement, own]: readonly unknown[]): Matrix {
  // The annotation's own matrix applies first, then its placement; either counts as identity when
  // it can't be read. The brackets make each look like an operation's single argument.
  return multiplyMatrices(matrixOf([own]) ?? IDENTITY_MATRIX, matrixOf([placement]) ?? IDENTITY_MATRIX);
}

export type DrawnFonts = ReadonlyMap<unknown, FontObject>;

/** How long to wait for the fonts of a page, in milliseconds. */
const FONT_PATIENCE_MS = 5000;

/** The fonts of a drawing list: their widths have units of their own. Those that never come are left out. */
export async function fontsOf({ commonObjs }: RendererPage, { fnArray, argsArray }: OperatorList): Promise<DrawnFonts> {
  // A set, so that a font used many times is asked for once.
  const ids = new Set<string>();
  for (let index = 0; index < fnArray.length; index++) {
    const [operation, args] = [fnArray[index], argsArray[index] ?? []];
    const id =
      operation === OPERATION.setFont ? args[0] : operation === OPERATION.setGraphicsState && stateFont(args)?.[0];
    if (typeof id === "string") ids.add(id);
  }
  const fonts = new Map<unknown, FontObject>();
  const loads = Array.from(ids, async (id) => {
    // The callback may never come, which is why the wait below has an end.
    const font = await new Promise<unknown>((resolve) => commonObjs.get(id, resolve));
    if (font) fonts.set(id, font);
  });
  let patience: ReturnType<typeof setTimeout> | undefined;
  const tooLong = new Promise<void>((resolve) => {
    patience = setTimeout(resolve, FONT_PATIENCE_MS);
  });
  // Each load enters its font as it arrives, so the fonts that came in time are kept when the wait
  // runs out.
  await Promise.race([Promise.all(loads), tooLong]);
  clearTimeout(patience);
  return fonts;
}

/** The id and the size of the font that a graphics state brings along. */
function stateFont([parameters]: readonly unknown[]): readonly unknown[] | null {
  const pairs = Array.isArray(parameters) ? (parameters as readonly (readonly unknown[])[]) : [];
  // The state is a list of pairs of key and value; the value under "Font" is itself a pair of id
  // and size.
  const value = pairs.find(([key]) => key === "Font")?.[1];
  return Array.isArray(value) ? value : null;
}

/**
 * The letters of a page, in the order in which they are drawn; `spell` says what their texts become. Those on hidden
 * layers are among them.
 */
export function drawnGlyphs(
  { fnArray, argsArray }: OperatorList,
  fonts: DrawnFonts,
  spell: (text: string) => string = (text) => text,
  layers?: OptionalContentConfig,
): { glyphs: DrawnGlyph[]; isWhole: boolean } {
  const reader = new GlyphReader(fonts, spell, layers);
  // Ends early once the reader has hit its limit; the glyphs read so far are still returned.
  for (let index = 0; index < fnArray.length && reader.isWhole; index++)
    reader.run(fnArray[index], argsArray[index] ?? []);
  return { glyphs: reader.glyphs, isWhole: reader.isWhole };
}

class GlyphReader {
  readonly glyphs: DrawnGlyph[] = [];
  isWhole = true;
  /**
   * Replaced as a whole, never changed in place, so `#saved` can hold earlier states without
   * copying them.
   */
  #state = START;
  readonly #saved: TextState[] = [];
  /**
   * The start of the current line, from which moves are measured; `#text` is the pen, which runs
   * ahead as glyphs are shown. Neither is part of the saved state.
   */
  #line = IDENTITY_MATRIX;
  #text = IDENTITY_MATRIX;
  #annotation: string | null = null;
  #isOnHiddenLayer = false;
  /** What held before each marked part that is open. */
  readonly #marked: boolean[] = [];

  constructor(
    private readonly fonts: DrawnFonts,
    private readonly spell: (text: string) => string,
    private readonly layers?: OptionalContentConfig,
  ) {}

  run(operation: number, args: readonly unknown[]): void {
    // Read ahead for the operations whose first argument is a number; the others ignore it.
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
        // Font, spacing and the rest go back to their defaults along with the matrix.
        this.#state = { ...START, ctm: annotationMatrix(args) };
        this.#annotation = String(args[0]);
        break;
      case OPERATION.beginMarkedContent:
        // Pushed though nothing changes here, because the end of marked content pops one value
        // whatever kind of part it closes.
        this.#marked.push(this.#isOnHiddenLayer);
        break;
      case OPERATION.beginMarkedContentWithProperties:
        this.#marked.push(this.#isOnHiddenLayer);
        // A visible layer inside a hidden one stays hidden, since the flag can only go up here;
        // the matching end puts the earlier value back.
        if (args[0] === "OC" && args[1] && this.layers) this.#isOnHiddenLayer ||= !this.layers.isVisible(args[1]);
        break;
      case OPERATION.endMarkedContent:
        this.#isOnHiddenLayer = this.#marked.pop() ?? false;
        break;
      case TEXT_OPERATION.beginText:
        this.#line = IDENTITY_MATRIX;
        this.#text = IDENTITY_MATRIX;
        break;
      case OPERATION.setFont:
        this.#setFont(args);
        break;
      case OPERATION.setGraphicsState:
        // A graphics state without a font gives an empty list, which leaves the current font
        // alone.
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
        // A move by (0, -12) sets the leading to 12, so a later `nextLine` goes down by 12 again.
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
        // Comes as a percentage: 50 becomes 0.5.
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
        // Word spacing comes first in the arguments, then character spacing, then the text.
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
    // A font that never loaded becomes an empty object, for which `#show` falls back on default
    // units and height. A size of 0 or none keeps the previous size.
    if (args.length > 0)
      this.#set({ font: this.fonts.get(args[0]) ?? {}, size: numberAt(args, 1) || this.#state.size });
  }

  #transform(args: readonly unknown[]): void {
    const matrix = matrixOf(args);
    if (matrix) this.#set({ ctm: multiplyMatrices(matrix, this.#state.ctm) });
  }

  #move(x: number, y: number): void {
    // Starts from the line's beginning, not from the pen, so text already shown on the line
    // doesn't shift the next one. The offset is in the line's own units.
    this.#line = multiplyMatrices(translationMatrix(x, y), this.#line);
    this.#text = this.#line;
  }

  #show(list: unknown): void {
    if (!Array.isArray(list)) return;
    const { ctm, size, scale, rise, characterSpacing, wordSpacing, mode, font } = this.#state;
    const unit = font.fontMatrix?.[0] || THOUSANDTH;
    const height = heightOf(font);
    const advance = (by: number) => {
      // The horizontal scale has no effect on text that runs downwards.
      const step = font.vertical ? translationMatrix(0, by) : translationMatrix(by * scale, 0);
      this.#text = multiplyMatrices(step, this.#text);
    };
    for (const item of list as readonly (number | null | ShownGlyph)[]) {
      // Numbers between glyphs are thousandths of the size and pull against the advance: 250 at
      // size 12 moves the pen by -3, before the horizontal scale.
      if (typeof item === "number") advance((-item / 1000) * size);
      if (typeof item !== "object" || item === null) continue;
      if (this.glyphs.length === MAX_GLYPHS) {
        this.isWhole = false;
        return;
      }
      // Turns glyph units into em: a width of 500 at a unit of 0.001 gives 0.5.
      const width = (item.width ?? 0) * unit;
      // Without vertical metrics the glyph takes a full em downwards, as the unit cancels out to
      // -1.
      const down = (item.vmetric?.[0] ?? -1 / unit) * unit;
      // From em through size, scale and rise to text space, then through the text matrix and the
      // page's matrix. It must be taken before the pen advances.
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
      // Subtracting the origin afterwards removes the shift, so `along` and `up` are directions
      // with a length. With plain matrices, size 12 and width 0.5, `along` is (6, 0).
      const [origin, end, top] = corners.map((corner) => transformPoint(place, corner));
      this.glyphs.push({
        text: this.spell(item.unicode ?? ""),
        origin,
        along: subtractPoints(end, origin),
        up: subtractPoints(top, origin),
        isVisible: !INVISIBLE_MODES.includes(mode),
        isOnHiddenLayer: this.layers && this.#isOnHiddenLayer,
        annotation: this.#annotation,
      });
      // The spacings aren't multiplied by the size, but `advance` scales them along with the width
      // in horizontal text. A space of width 0.5 at size 12 with spacings 1 and 2 gives 6 + 1 + 2
      // = 9, which a scale of 0.5 makes 4.5.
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
  // The top of the font's box in the font's own matrix: 80 at a factor of 0.01 gives 0.8. A
  // missing or zero value falls back to 1, so `up` doesn't collapse to nothing.
  const height = isType3Font ? (fontMatrix?.[3] ?? 0) * (bbox?.[3] ?? 0) : 0;
  return height || 1;
}
