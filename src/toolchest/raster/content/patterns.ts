/*
 * Turns pattern and soft-mask entries into what the canvas paints with: a function that gives the
 * colour at a sample, or one byte for each sample. Tiles and masks take the same path: a form is
 * drawn by the `draw` function handed in, on a canvas of its own and one level deeper, and the
 * samples are read back. Finished tiles stay in `context.tiles`, so a pattern used again costs no
 * second drawing. Counts kept in the context, the depth and the shared meter bound the work.
 */
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { matrixScale, multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { entryName, entryNumber, entryNumbers, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import { fromSamples } from "../shadings/gradients";
import { isMeshShading, shaderFor } from "../shadings/shaderFor";
import { colourOfComponents, type RasterContext, type StreamObject } from "./context";
import { type DrawForm, formBoxOf, MAX_FORM_DEPTH, ownMatrix, type PaintState } from "./graphicsState";
import { RasterCanvas, SAMPLES, type Shader } from "./rasterCanvas";
import { resourceIdOf } from "./streamObject";

const MAX_TILES = 16;
/**
 * In pixels, so a tile has at most 768 samples along a side.
 */
const MAX_TILE_SIDE = 256;
const MAX_MASKS = 4;

/**
 * Not the same as null: null makes the caller use its plain fill colour, this leaves the area
 * unpainted.
 */
const PAINTS_NOTHING: Shader = () => null;

export interface PatternUse {
  readonly value: MarkupDictValue | undefined;
  /** The colour of a pattern that has none of its own. */
  readonly components: readonly number[];
  /** Of the form that uses it, without what its operators changed. */
  readonly matrix: Matrix;
  readonly depth: number;
}

/** Null where the plain fill colour is to be used. */
export function patternShader(context: RasterContext, use: PatternUse, draw: DrawForm): Shader | null {
  const pattern = context.object(use.value);
  const type = pattern?.dictionary.get("PatternType");
  if (!pattern || (type !== 1 && type !== 2)) return null;
  // The pattern's own matrix applies first, then that of the form, so a `cm` in the content does
  // not move the pattern.
  const matrix = multiplyMatrices(ownMatrix(pattern.dictionary), use.matrix);
  if (type === 1) return tileShader(context, pattern, { ...use, matrix }, draw) ?? PAINTS_NOTHING;
  const shading = context.object(pattern.dictionary.get("Shading"));
  if (!shading) return null;
  const shader = shaderFor(context, shading.dictionary, matrix, shading.body);
  // A mesh that can't be made paints nothing; other shadings fall back on the plain fill colour.
  return shader ?? (isMeshShading(shading.dictionary) ? PAINTS_NOTHING : null);
}

/** A small picture that is repeated. It is drawn once for each size and colour. */
function tileShader(context: RasterContext, pattern: StreamObject, use: PatternUse, draw: DrawForm): Shader | null {
  const { value, components, matrix, depth } = use;
  const id = resourceIdOf(value);
  if (id === null || !pattern.body || depth >= MAX_FORM_DEPTH) return null;
  // The components are part of the key because a tile without colours of its own takes them.
  // Matrices that agree to three decimals share a tile.
  const key = `tile|${id}|${matrix.map((part) => roundTo(part, 3)).join(",")}|${components.join(",")}`;
  const known = context.tiles.get(key);
  if (known !== undefined) return known;
  // Failed tiles count too, since their null stays in the map. Once it is full, new patterns paint
  // nothing and known ones go on working.
  if (context.tiles.size >= MAX_TILES) return null;
  context.tiles.set(key, null); // a tile that draws itself ends here
  const shader = drawTile(context, pattern, use, draw);
  context.tiles.set(key, shader);
  return shader;
}

function drawTile(context: RasterContext, { dictionary, body }: StreamObject, use: PatternUse, draw: DrawForm) {
  const box = formBoxOf(dictionary);
  const back = fromSamples(use.matrix);
  if (!box || !back) return null;
  // The sign of a step doesn't matter, and a missing or zero step becomes the size of the box.
  const step = {
    x: Math.abs(entryNumber(dictionary.get("XStep")) ?? 0) || rectWidth(box),
    y: Math.abs(entryNumber(dictionary.get("YStep")) ?? 0) || rectHeight(box),
  };
  if (!(step.x > 0 && step.y > 0)) return null;
  const scale = matrixScale(use.matrix);
  // One step in whole pixels, rounded up: a step of 10.2 at scale 2 is 20.4 and gives 21.
  const side = (length: number) => clamp(Math.ceil(length * scale), 1, MAX_TILE_SIDE);
  const [width, height] = [side(step.x), side(step.y)];
  if (!context.meter.charge(2 * width * height * SAMPLES ** 2)) return null;

  const tile = new RasterCanvas(width, height, context.meter);
  const [across, down] = [width / step.x, height / step.y];
  // Stretches one step to exactly the rounded size, so that repeats meet without a seam: `x1`
  // lands on 0 and `x1` plus a step on `width`.
  const toTile: Matrix = [across, 0, 0, down, -box.x1 * across, -box.y1 * down];
  // The pattern's matrix is already in `use.matrix`, and `draw` would apply it a second time.
  const form = { dictionary: new Map([...dictionary].filter(([key]) => key !== "Matrix")), body };
  const whole = { x1: 0, y1: 0, x2: width, y2: height };
  context.drawOn(tile, () => draw(context, form, toTile, whole, use.depth + 1));

  // With PaintType 2 the tile gives just the alpha, and the colour comes from the components.
  const own = dictionary.get("PaintType") === 2 ? colourOfComponents(use.components) : null;
  const { samples, columns, rows } = tile;
  const shader: Shader = (x, y) => {
    const place = transformPoint(back, { x, y });
    // With a step of 10, 30 columns and a box from 0, x = -2.5 gives the fraction 0.75 and column
    // 22.
    const column = Math.floor(fraction((place.x - box.x1) / step.x) * columns);
    const row = Math.floor(fraction((place.y - box.y1) / step.y) * rows);
    const at = 4 * (row * columns + column);
    if (!samples[at + 3]) return null;
    const alpha = samples[at + 3] / 255;
    return own ? { ...own, a: alpha } : { r: samples[at], g: samples[at + 1], b: samples[at + 2], a: alpha };
  };
  return shader;
}

/**
 * Wraps below zero as well: -0.25 gives 0.75, where `%` would give -0.25.
 */
function fraction(value: number): number {
  return value - Math.floor(value);
}

/** The mask of a graphics state dictionary; the one of before where none can be made. */
export function softMask(
  context: RasterContext,
  value: MarkupDictValue | undefined,
  state: PaintState,
  depth: number,
  draw: DrawForm,
): Uint8Array | null {
  if (entryName(value) === "None") return null;
  const dictionary = context.object(value)?.dictionary;
  const form = context.object(dictionary?.get("G"));
  const { canvas, meter } = context;
  if (!dictionary || !form?.body || depth >= MAX_FORM_DEPTH || context.masks >= MAX_MASKS) return state.mask;
  if (!meter.charge(canvas.columns * canvas.rows * 3)) return state.mask;
  context.masks++;
  // As large as the current canvas, because `paintRun` looks up mask and samples at the same
  // place.
  const drawn = new RasterCanvas(canvas.width, canvas.height, meter);
  context.drawOn(drawn, () => draw(context, form, state.matrix, state.clip, depth + 1));
  return drawn.maskValues(entryName(dictionary.get("S")) === "Alpha" ? null : backdropOf(dictionary));
}

/**
 * Without a usable BC the backdrop is that of a single component 0.
 */
function backdropOf(dictionary: MarkupDictionary) {
  return colourOfComponents(entryNumbers(dictionary.get("BC")) ?? []) ?? colourOfComponents([0])!;
}

/** The samples that a box of pixels takes up. */
export function inSamples({ x1, y1, x2, y2 }: Rect): Rect {
  return { x1: x1 * SAMPLES, y1: y1 * SAMPLES, x2: x2 * SAMPLES, y2: y2 * SAMPLES };
}
