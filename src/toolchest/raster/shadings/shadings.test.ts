/*
 * Checks the functions and shadings that colour a fill, from dictionary text down to single
 * sampled values. Both paths start in `contextOf`, whose resources stand behind the `/BBObjPtr_`
 * names in the texts. `readFunction` is then asked for one input, while `shade` gives a painter
 * that takes pixel coordinates. Null is expected for a function or shading that can't be read, and
 * also for a point that a shading leaves unpainted.
 */
import { expect, test } from "vitest";
import { parseMarkupDictionary } from "../../btx/dictionary/syntax";
import { RasterContext } from "../content/context";
import { RasterCanvas, WorkMeter } from "../content/rasterCanvas";
import { readFunction } from "./functions";
import { shaderFor } from "./shaderFor";

/**
 * One byte for each character, so that escapes such as `\x80` become raw sample bytes.
 */
const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));

function contextOf(resources: Readonly<Record<string, string>> = {}) {
  const meter = new WorkMeter();
  const list = Object.entries(resources).map(([id, text]) => ({ id, data: bytes(text) }));
  return new RasterContext(new RasterCanvas(10, 10, meter), meter, list, null);
}

const ramp = (from: string, to: string, power = 1) => `<</FunctionType 2/C0[${from}]/C1[${to}]/N ${power}>>`;

// With power 2, the input 0.5 gives 1 - 0.25 = 0.75 and 4 * 0.25 = 1, and the input -3 is held at
// 0. A bound belongs to the piece after it, so 0.5 gives 5; a reversed Encode turns 0.75 into 0.5,
// hence 5.5. In the table, 0.75 falls midway between the samples 128 and 255, which Range
// stretches to about 1.5.
test.each([
  [ramp("1 0", "0 4", 2), 0.5, [0.75, 1]],
  [ramp("1", "0", 2), -3, [1]],
  [`[${ramp("0", "1")}${ramp("1", "0")}]`, 0.25, [0.25, 0.75]],
  [`<</FunctionType 3/Functions[${ramp("0", "1")}${ramp("5", "6")}]/Bounds[0.5]/Encode[0 1 0 1]>>`, 0.5, [5]],
  [`<</FunctionType 3/Functions[${ramp("0", "1")}${ramp("5", "6")}]/Bounds[0.5]/Encode[0 1 1 0]>>`, 0.75, [5.5]],
  ["/BBObjPtr_table", 0.75, [1.5]],
  ["/BBObjPtr_short", 0.75, null],
  [`<</FunctionType 3/Functions[${ramp("0", "1")}]/Bounds[0.5]>>`, 0.5, null],
  ["<</FunctionType 4>>", 0.5, null],
])("the function %s at %d", (text, input, expected) => {
  const head = "<</FunctionType 0/Size[3]/BitsPerSample 8/Range[0 2]>>stream\n";
  const context = contextOf({ table: `${head}\0\x80\xff`, short: `${head}\0` });
  const read = readFunction(context, parseMarkupDictionary(`<</F ${text}>>`).get("F"));
  expect(read?.(input).map((value) => Math.round(value * 100) / 100) ?? null).toEqual(expected);
});

function shade(text: string, resources: Readonly<Record<string, string>> = {}) {
  const context = contextOf(resources);
  const shading = context.object(parseMarkupDictionary(`<</S ${text}>>`).get("S"))!;
  const shader = shaderFor(context, shading.dictionary, [1, 0, 0, 1, 0, 0], shading.body);
  // Three samples make a pixel.
  return shader && ((x: number, y: number) => shader(3 * x, 3 * y));
}

test("gradients paint between their ends, and beyond them where they extend", () => {
  const colours = `/Function${ramp("1 0 0", "0 0 1")}`;
  // The axis runs from x = 2 to 8 and extends only past its end, so 1 stays unpainted and 9 keeps
  // the last colour.
  const line = shade(`<</ShadingType 2/Coords[2 0 8 0]/Extend[false true]${colours}>>`)!;
  expect([line(1, 5), line(2, 5)?.r, line(8, 5)?.b, line(9, 5)?.b]).toEqual([null, 255, 255, 255]);
  const circles = shade(`<</ShadingType 3/Coords[5 5 0 5 5 4]${colours}>>`)!;
  expect([circles(5, 5)?.r, circles(5, 9)?.b, circles(5, 9.5)]).toEqual([255, 255, null]);
  expect(shade(`<</ShadingType 2/Coords[2 0 2 0]${colours}>>`)).toBeNull();
});

test("areas are coloured by a program", () => {
  // For (10, 5) the program leaves 1, 0.5 and 0, which become 255, 128 and 0.
  const program = "<</FunctionType 4/Domain[0 10 0 10]/Range[0 1 0 1 0 1]>>stream\n{ 10 div exch 10 div exch 0 }";
  const area = shade("<</ShadingType 1/Domain[0 10 0 10]/Function/BBObjPtr_f>>", { f: program })!;
  expect(area(10, 5)).toEqual({ r: 255, g: 128, b: 0, a: 1 });
  expect(area(11, 5)).toBeNull();
});

test("meshes paint their triangles and patches", () => {
  const mesh = (type: number, more: string, data: readonly number[]) => ({
    m: `<</ShadingType ${type}/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/Decode[0 255 0 255 0 1]${more}
      /ColorSpace/DeviceGray>>stream\n${String.fromCharCode(...data)}`,
  });
  // A first flag of 1 still begins a triangle; the next vertex goes on from its last side.
  const triangles = [1, 0, 0, 0, 0, 8, 0, 0, 0, 0, 8, 0, 1, 8, 8, 255];
  const free = shade("/BBObjPtr_m", mesh(4, "", triangles))!;
  expect([free(2, 2)?.r, free(7.9, 7.9)!.r > 230, free(9, 9)]).toEqual([0, true, null]);
  // Lattice vertices carry no flag, just x, y and grey; here the grey rises with y.
  const lattice = shade("/BBObjPtr_m", mesh(5, "/VerticesPerRow 2", [0, 0, 0, 8, 0, 0, 0, 8, 255, 8, 8, 255]))!;
  expect([lattice(1, 0.1)!.r < 9, lattice(7, 7.9)!.r > 246]).toEqual([true, true]);
  // Twelve points round an 8 by 8 square; the four greys after them make x = 0 dark and x = 8
  // bright.
  const edges = [0, 0, 0, 3, 0, 5, 0, 8, 3, 8, 5, 8, 8, 8, 8, 5, 8, 3, 8, 0, 5, 0, 3, 0];
  const patch = shade("/BBObjPtr_m", mesh(6, "", [0, ...edges, 0, 0, 255, 255]))!;
  expect(Math.abs(patch(4, 4)!.r - 127)).toBeLessThan(9);
  expect([patch(1, 1)!.r < 60, patch(7, 1)!.r > 190, patch(9, 4)]).toEqual([true, true, null]);
});
