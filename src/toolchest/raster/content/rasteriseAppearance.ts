/*
 * Reads the operators of a content stream and paints them on the context's current canvas.
 * `rasteriseAppearance` settles matrix and clip, then `run` gathers operands until an operator
 * comes, and `operate` offers it to one handler after another. Forms, tiles and soft masks come
 * back into `rasteriseAppearance` one level deeper, and the limits they use up are counted in the
 * shared context. The paint state is replaced and not modified, so saving it takes no copy. The
 * path under construction and the text painter stand beside that state.
 */
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, isMatrix, matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectIntersection, transformRect } from "@quorvel/core/geometry/rect";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { entryNumber } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import { unescapeName } from "../../btx/dictionary/syntax";
import { fontForResource } from "../fonts/rasterFont";
import { shaderFor } from "../shadings/shaderFor";
import { contentTokens } from "./contentTokens";
import { colourOfComponents, type RasterContext, type StreamObject } from "./context";
import {
  fillPainting,
  formBoxOf,
  initialState,
  MAX_FORM_DEPTH,
  ownMatrix,
  type PaintState,
  strokePainting,
} from "./graphicsState";
import { drawImage, isImage, readImage } from "./images";
import { inkColour } from "./inks";
import { PathBuilder } from "./pathBuilder";
import { inSamples, patternShader, softMask } from "./patterns";
import { SAMPLES } from "./rasterCanvas";
import type { InkColour } from "./readParts";
import { resourceIdOf } from "./streamObject";
import { TextPainter } from "./textPainter";

const MAX_SAVED = 64;
/**
 * Fewer would be enough for the fixed operators, which need six at most; colours in `sc` and `scn`
 * may have more.
 */
const MAX_NUMBERS = 16;
const MAX_STRINGS = 4;
const MAX_ARRAY = 4096;
/**
 * A box without area, for when two boxes don't meet: a clip that lets nothing through.
 */
const NOWHERE: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** Draws the content of a form. `matrix` maps its space to the canvas's pixels, `clip` is a box of them. */
export function rasteriseAppearance(
  context: RasterContext,
  form: StreamObject,
  matrix: Matrix,
  clip: Rect,
  depth: number,
): void {
  // Tiles and masks stop at `depth >= MAX_FORM_DEPTH` because they pass on `depth + 1`; here the
  // depth is already raised, so the deepest level is the same.
  if (depth > MAX_FORM_DEPTH || !form.body || !context.beginStream(form.body.length)) return;
  // The form's own matrix applies first, then the one that places it on the canvas.
  const toPixels = multiplyMatrices(ownMatrix(form.dictionary), matrix);
  const box = formBoxOf(form.dictionary);
  const visible = box ? cut(clip, transformRect(toPixels, box)) : clip;
  new ContentPainter(context, form, toPixels, visible, depth).run(form.body);
}

function cut(clip: Rect, box: Rect): Rect {
  return rectIntersection(clip, box) ?? NOWHERE;
}

/** What stood before an operator. */
class Operands {
  numbers: number[] = [];
  names: string[] = [];
  strings: string[] = [];
  array: (number | string)[] | null = null;
  /**
   * While this is true, numbers and strings go to `array`, which `TJ` needs in their mixed order;
   * names still go to `names`.
   */
  private isArrayOpen = false;

  /** False for a word that is an operator. */
  take(word: string): boolean {
    // A new bracket drops the array before it.
    if (word === "[") {
      this.array = [];
      this.isArrayOpen = true;
    } else if (word === "]") this.isArrayOpen = false;
    else if (word[0] === "/") keepLast(this.names, unescapeName(word.slice(1)), MAX_STRINGS);
    else if (/^[\d+.-]/.test(word)) this.addNumber(Number(word));
    else return ["<<", ">>", "{", "}", "<", ">", ")"].includes(word);
    return true;
  }

  addString(text: string): void {
    if (!this.isArrayOpen) keepLast(this.strings, text, MAX_STRINGS);
    else if (this.array!.length < MAX_ARRAY) this.array!.push(text);
  }

  private addNumber(value: number): void {
    // A word such as `1-2` gives NaN and is dropped here, but `take` still reports it as an
    // operand, so it isn't run as an operator.
    if (!Number.isFinite(value)) return;
    if (!this.isArrayOpen) keepLast(this.numbers, value, MAX_NUMBERS);
    else if (this.array!.length < MAX_ARRAY) this.array!.push(value);
  }
}

/**
 * The oldest goes first, because operators read their operands from the end: of 17 numbers the
 * first is lost.
 */
function keepLast<Value>(list: Value[], value: Value, most: number): void {
  list.push(value);
  if (list.length > most) list.shift();
}

type ResourceKind = "ColorSpace" | "XObject" | "ExtGState" | "Font" | "Shading" | "Pattern";

/** Runs the operators of one content stream (ISO 32000-1, 8 and 9). What it can't read draws nothing. */
class ContentPainter {
  /**
   * Replaced through `change`, not written into, as `saved` may hold the same object.
   */
  private state: PaintState;
  private readonly saved: PaintState[] = [];
  private readonly path = new PathBuilder();
  private readonly text: TextPainter;
  /**
   * `W` and `W*` just set this; the painting operator that ends the path applies the clip.
   */
  private isClipPending = false;

  constructor(
    private readonly context: RasterContext,
    private readonly form: StreamObject,
    private readonly matrix: Matrix,
    clip: Rect,
    private readonly depth: number,
  ) {
    this.state = initialState(matrix, clip);
    this.text = new TextPainter(context);
  }

  run(body: Uint8Array): void {
    let operands = new Operands();
    for (const token of contentTokens(latin1Text(body))) {
      // Strings come as a token of their own kind, so text such as `(q)` is not taken for an
      // operator.
      if ("string" in token) operands.addString(token.string);
      else if (!operands.take(token.word)) {
        // Counted before it runs, and `isExhausted` is asked again afterwards, since one operator
        // can draw a whole form.
        if (!this.context.countOperator()) return;
        this.operate(token.word, operands);
        if (this.context.isExhausted) return;
        // Operands belong to one operator, so they are dropped even when it was unknown or did
        // nothing.
        operands = new Operands();
      }
    }
  }

  private change(changes: Partial<PaintState>): void {
    this.state = { ...this.state, ...changes };
  }

  private operate(operator: string, operands: Operands): void {
    const numbers = OPERAND_COUNTS.get(operator) ?? 0;
    // This is what lets the handlers read `values` without checking that they are there.
    if (operands.numbers.length < numbers) return;
    // Takes the numbers nearest the operator: `1 2 3 4 5 re` uses 2 3 4 5. An operator without a
    // fixed count gets whatever was kept.
    const values = numbers > 0 ? operands.numbers.slice(-numbers) : operands.numbers;
    // Stops at the first handler that knows the operator, so each one must return true even where
    // it changes nothing.
    const isDone =
      this.paintPath(operator) ||
      this.buildPath(operator, values) ||
      this.setState(operator, values) ||
      this.setColour(operator, values, operands) ||
      this.setText(operator, values, operands);
    if (!isDone) this.applyResource(operator, operands);
  }

  private setState(operator: string, values: readonly number[]): boolean {
    const [value] = values;
    switch (operator) {
      case "q":
        if (this.saved.length < MAX_SAVED) this.saved.push(this.state);
        return true;
      case "Q":
        // A `Q` without its `q` leaves the state as it is.
        this.state = this.saved.pop() ?? this.state;
        return true;
      case "cm":
        // The new matrix goes in front of the present one: after a shift by 10, a `cm` that
        // doubles takes x = 5 to 10 and then to 20.
        if (isMatrix(values)) this.change({ matrix: multiplyMatrices(values, this.state.matrix) });
        return true;
      case "w":
        // Width 0 still shows, because `stroke` widens lines to one pixel.
        this.change({ lineWidth: Math.max(0, value) });
        return true;
      case "J":
        this.change({ cap: value });
        return true;
      case "j":
        this.change({ join: value });
        return true;
      default:
        return false;
    }
  }

  private setColour(operator: string, values: readonly number[], { names, numbers }: Operands): boolean {
    switch (operator) {
      case "RG":
      case "G":
      case "K":
        // The count was checked in `operate`, so there is a colour here. The ink is dropped, or a
        // later `SC` would convert its components by the old colour space.
        this.change({ stroke: colourOfComponents(values)!, strokeInk: null });
        return true;
      case "SC":
      case "SCN":
        // The ink turns the components of its colour space into ones that can be read; without an
        // ink they are read as they stand. If no colour results, the old one stays.
        this.change({ stroke: colourOfComponents(this.state.strokeInk?.(values) ?? values) ?? this.state.stroke });
        return true;
      case "CS":
        this.change({ strokeInk: this.ink(names[0]) });
        return true;
      case "rg":
      case "g":
      case "k":
        this.change({ fill: colourOfComponents(values)!, shader: null, fillsPatterns: false, fillInk: null });
        return true;
      case "cs": {
        const fillsPatterns = names[0] === "Pattern";
        // Choosing patterns keeps fill and shader until `scn` names one; another space drops the
        // shader at once.
        this.change(fillsPatterns ? { fillsPatterns } : { fillsPatterns, shader: null, fillInk: this.ink(names[0]) });
        return true;
      }
      case "sc":
      case "scn":
        this.setFill(names[0], numbers);
        return true;
      default:
        return false;
    }
  }

  private setFill(pattern: string | undefined, components: readonly number[]): void {
    const value = pattern === undefined ? undefined : this.resource("Pattern", pattern);
    if (value !== undefined) {
      // `this.matrix` and not `state.matrix`: a pattern stays fixed to the form, however `cm` has
      // moved the content.
      const use = { value, components, matrix: this.matrix, depth: this.depth };
      this.change({ shader: patternShader(this.context, use, rasteriseAppearance) });
    } else if (!this.state.fillsPatterns) {
      const { fill, fillInk } = this.state;
      this.change({ fill: colourOfComponents(fillInk?.(components) ?? components) ?? fill, shader: null });
    }
  }

  private ink(name: string | undefined): InkColour | null {
    const space = name === undefined ? undefined : this.resource("ColorSpace", name);
    const { inks } = this.context;
    const known = inks.get(space);
    // A null in the map is an answer too, so a space that gave no ink is not worked out again.
    if (known !== undefined || space === undefined) return known ?? null;
    const ink = inkColour(this.context, space);
    inks.set(space, ink);
    return ink;
  }

  private buildPath(operator: string, values: readonly number[]): boolean {
    const { path, state, context } = this;
    // Adds to the shared count before the points are made; a curve counts as 12.
    const add = (points: number, draw: () => void) => {
      context.pathPoints += points;
      draw();
      return true;
    };
    switch (operator) {
      case "m":
        // The matrix is applied while the path is built, because `paintPath` hands the points to
        // the canvas without one. A `cm` in between thus leaves earlier points where they are.
        return add(1, () => path.move(state.matrix, values));
      case "l":
        return add(1, () => path.line(state.matrix, values));
      case "c":
        return add(12, () => path.curve(state.matrix, values, "none"));
      case "v":
        return add(12, () => path.curve(state.matrix, values, "first"));
      case "y":
        return add(12, () => path.curve(state.matrix, values, "second"));
      case "re":
        return add(4, () => path.rectangle(state.matrix, values));
      case "h":
        return add(0, () => path.close());
      case "W":
      case "W*":
        this.isClipPending = true;
        return true;
      default:
        return false;
    }
  }

  private paintPath(operator: string): boolean {
    // `n` has an entry as well, though it paints nothing: it must still apply a pending clip and
    // clear the path.
    const use = PAINTING.get(operator);
    if (!use) return false;
    const { path, state } = this;
    const { canvas } = this.context;
    if (use.closes) path.close();
    if ((use.fill || use.strokes) && path.all.length > 0) this.context.hasShapes = true;
    // Filled before it is stroked, so that the line lies over the edge of the fill.
    if (use.fill) {
      const rings = path.all.map(({ points }) => points);
      canvas.fill(rings, use.fill === "even-odd", fillPainting(state));
    }
    if (use.strokes) {
      // From the content's units to samples: width 2 at scale 1.5 is 3 pixels, or 9 samples.
      const width = state.lineWidth * matrixScale(state.matrix) * SAMPLES;
      canvas.stroke(path.all, { ...state, width }, strokePainting(state));
    }
    // After the painting, so the path itself is still painted under the old clip. The clip is a
    // box, so it is narrowed to the bounds of the path; an empty path leaves nothing visible.
    if (this.isClipPending) this.change({ clip: cut(state.clip, path.bounds ?? NOWHERE) });
    this.isClipPending = false;
    path.clear();
    return true;
  }

  private setText(operator: string, values: readonly number[], { strings, array }: Operands): boolean {
    const { text, state } = this;
    const [x, y] = values;
    switch (operator) {
      case "BT":
        text.place(IDENTITY_MATRIX);
        return true;
      case "Tc":
        text.characterSpacing = x;
        return true;
      case "Tw":
        text.wordSpacing = x;
        return true;
      case "Tz":
        // The operand is a percentage: 50 gives 0.5.
        text.horizontalScale = x / 100;
        return true;
      case "TL":
        text.leading = x;
        return true;
      case "Ts":
        text.rise = x;
        return true;
      case "Tr":
        text.mode = x;
        return true;
      case "TD":
        // `0 -14 TD` sets a leading of 14, so a later `T*` moves down by the same 14.
        text.leading = -y;
        text.nextLine(x, y);
        return true;
      case "Td":
        text.nextLine(x, y);
        return true;
      case "Tm":
        if (isMatrix(values)) text.place(values);
        return true;
      case "T*":
        text.nextLine(0, -text.leading);
        return true;
      case '"':
        // The word spacing comes first of the two numbers, and both must be set before the text is
        // shown.
        text.wordSpacing = x;
        text.characterSpacing = y;
        text.nextLine(0, -text.leading);
        text.show(strings.at(-1) ?? "", state);
        return true;
      case "'":
        text.nextLine(0, -text.leading);
        text.show(strings.at(-1) ?? "", state);
        return true;
      case "Tj":
        text.show(strings.at(-1) ?? "", state);
        return true;
      case "TJ":
        // Strings are shown and numbers shift the position between them, in the order of the
        // array. Without an array nothing happens.
        for (const part of array ?? []) {
          if (typeof part === "string") text.show(part, state);
          else text.moveBack(part);
        }
        return true;
      default:
        return false;
    }
  }

  /** What a name means in this stream. */
  private resource(kind: ResourceKind, name: string): MarkupDictValue | undefined {
    // Looks in the resources of this form and not in those of the form that draws it; a name that
    // isn't there gives undefined.
    const resources = this.context.object(this.form.dictionary.get("Resources"))?.dictionary;
    return this.context.object(resources?.get(kind))?.dictionary.get(name);
  }

  private applyResource(operator: string, { names, numbers }: Operands): void {
    const name = names.at(-1);
    // Operators that no handler knows end up here too, and do nothing.
    if (name === undefined) return;
    if (operator === "Do") this.drawObject(this.resource("XObject", name));
    else if (operator === "gs") this.setGraphicsState(this.resource("ExtGState", name));
    else if (operator === "sh") this.paintShading(this.resource("Shading", name));
    else if (operator === "Tf") {
      const dictionary = this.context.object(this.resource("Font", name))?.dictionary;
      // A font that isn't found replaces the earlier one with null, so text after it isn't set in
      // the wrong font.
      this.text.setFont(dictionary ? fontForResource(this.context, dictionary) : null, numbers.at(-1) ?? 0);
    }
  }

  private drawObject(value: MarkupDictValue | undefined): void {
    const { context, state } = this;
    const id = resourceIdOf(value);
    const bytes = id === null ? null : context.resource(id);
    if (id === null || !bytes) return;
    // The bytes decide between image and form, not an entry in the dictionary.
    if (isImage(bytes)) {
      const image = readImage(context, id);
      if (image) drawImage(context, image, state.matrix, { ...state, alpha: state.fillAlpha });
      return;
    }
    const form = context.object(value);
    // The nested form starts from the current matrix and clip, and its patterns are fixed to that
    // matrix. The raised depth ends a form that draws itself.
    if (form) rasteriseAppearance(context, form, state.matrix, state.clip, this.depth + 1);
  }

  private setGraphicsState(value: MarkupDictValue | undefined): void {
    const { context, state, depth } = this;
    const dictionary = context.object(value)?.dictionary;
    if (!dictionary) return;
    // A missing key keeps the present value, and others are brought into range: 1.5 becomes 1.
    const alphaOf = (key: string, now: number) => clamp(entryNumber(dictionary.get(key)) ?? now, 0, 1);
    const mask = dictionary.get("SMask");
    this.change({
      strokeAlpha: alphaOf("CA", state.strokeAlpha),
      fillAlpha: alphaOf("ca", state.fillAlpha),
      mask: mask === undefined ? state.mask : softMask(context, mask, state, depth, rasteriseAppearance),
    });
  }

  private paintShading(value: MarkupDictValue | undefined): void {
    const { context, state } = this;
    const shading = context.object(value);
    // Here the current matrix counts, so unlike a pattern the shading follows `cm`.
    const paint = shading && shaderFor(context, shading.dictionary, state.matrix, shading.body);
    // The clip is in pixels and `shade` takes samples. The shading replaces the fill colour, while
    // the rest of the fill's painting stays.
    if (paint) context.canvas.shade(inSamples(state.clip), { ...fillPainting(state), paint });
  }
}

/** How many numbers an operator needs; with fewer it does nothing. */
const OPERAND_COUNTS: ReadonlyMap<string, number> = new Map([
  ...(["G", "g", "w", "J", "j", "Tc", "Tw", "Tz", "TL", "Ts", "Tr", "Tf"].map((name) => [name, 1]) as [
    string,
    number,
  ][]),
  ...(["m", "l", "Td", "TD", '"'].map((name) => [name, 2]) as [string, number][]),
  ...(["RG", "rg"].map((name) => [name, 3]) as [string, number][]),
  ...(["K", "k", "v", "y", "re"].map((name) => [name, 4]) as [string, number][]),
  ...(["cm", "Tm", "c"].map((name) => [name, 6]) as [string, number][]),
]);

/**
 * `paintPath` closes first, then fills, then strokes, whichever of them are set.
 */
interface PathUse {
  readonly closes?: boolean;
  readonly fill?: "nonzero" | "even-odd";
  readonly strokes?: boolean;
}

/**
 * `f` and `F` need no `closes`, because `fill` joins the last point of a ring to its first; a
 * stroke has to be closed to get that side and its corner.
 */
const PAINTING: ReadonlyMap<string, PathUse> = new Map([
  ["n", {}],
  ["S", { strokes: true }],
  ["s", { strokes: true, closes: true }],
  ["f", { fill: "nonzero" }],
  ["F", { fill: "nonzero" }],
  ["f*", { fill: "even-odd" }],
  ["B", { fill: "nonzero", strokes: true }],
  ["B*", { fill: "even-odd", strokes: true }],
  ["b", { fill: "nonzero", strokes: true, closes: true }],
  ["b*", { fill: "even-odd", strokes: true, closes: true }],
]);
