/*
 * Holds the preludes against the browser's own behaviour: drawings with light and native paths are
 * compared pixel by pixel, and kept transforms with those that the native method answers. A worker
 * then shows the preludes at work together. Patches go onto the page's shared context prototype
 * and stay there for the tests that follow, so the comparisons use natives that were taken
 * beforehand.
 */
import { expect, test } from "vitest";
import { RENDERER_PRELUDES } from "../loadRenderer";
import { keepTransforms } from "./keptTransform";
import { LightPath } from "./lightPath";
import { installLightPaths } from "./lightPaths";
import { drawFineDashesSolid } from "./visibleDashes";

const NativePath = Path2D;
// The scope is a throwaway object, so the global `Path2D` stays native, while the context's
// methods on the real prototype learn to take light paths. Nothing is installed unless the user
// agent names Chrome.
installLightPaths({ Path2D: NativePath, OffscreenCanvasRenderingContext2D, navigator });

type Build = (path: Path2D, Kind: typeof Path2D) => void;

const triangle: Build = (path) => {
  path.moveTo(5, 5);
  path.lineTo(55, 10);
  path.lineTo(20, 50);
  path.closePath();
};

/** Draws what `build` makes of a path class, in a turned and scaled context. */
function drawn(
  Kind: typeof Path2D,
  build: Build,
  draw: (context: OffscreenCanvasRenderingContext2D, path: Path2D) => void,
) {
  const context = new OffscreenCanvas(80, 80).getContext("2d")!;
  context.setTransform(1.1, 0.2, -0.1, 0.9, 8, 3);
  const path = new Kind();
  build(path, Kind);
  draw(context, path);
  return context.getImageData(0, 0, 80, 80).data;
}

test.each<[string, Build, (context: OffscreenCanvasRenderingContext2D, path: Path2D) => void]>([
  [
    "rectangles by the even-odd rule",
    (path) => {
      path.rect(5, 5, 50, 50);
      path.rect(15, 15, 20, 20);
    },
    (context, path) => context.fill(path, "evenodd"),
  ],
  [
    "curves",
    (path) => {
      path.moveTo(5, 40);
      path.bezierCurveTo(10, 0, 40, 0, 50, 40);
      path.quadraticCurveTo(30, 60, 5, 40);
    },
    (context, path) => context.stroke(path),
  ],
  [
    "an arc after other commands",
    (path) => {
      triangle(path, NativePath);
      // The list can't hold an arc, so the path turns native here, with the triangle replayed
      // first; the line after it goes straight to the native path.
      path.arc(40, 40, 12, 0, 5);
      path.lineTo(60, 60);
    },
    (context, path) => context.stroke(path),
  ],
  [
    "a path added through a matrix, with a rectangle in it, and to itself",
    (path, Kind) => {
      const added = new Kind();
      triangle(added, Kind);
      added.rect(2, 3, 10, 6);
      path.addPath(added, new DOMMatrix([0.5, 0.3, -0.2, 0.6, 10, 4]));
      // Parts left out are those of the identity, so this only shifts by 12: (5, 5) becomes (17,
      // 5).
      path.addPath(added, { e: 12 });
      path.addPath(path);
    },
    (context, path) => context.stroke(path),
  ],
  [
    "a native path added to a light one",
    (path) => {
      triangle(path, NativePath);
      path.addPath(new NativePath("M10 60 L70 70 L40 20 Z"));
    },
    (context, path) => context.fill(path),
  ],
  [
    "a copy that is changed, and used to clip",
    (path, Kind) => {
      const copy = new Kind(path);
      // If the copy shared its numbers with the original, this rectangle would widen the clip far
      // beyond the triangle.
      copy.rect(0, 0, 80, 80);
      triangle(path, Kind);
    },
    (context, path) => {
      context.clip(path);
      context.fillRect(0, 0, 60, 30);
    },
  ],
])("draws %s as native paths do", (_name, build, draw) => {
  const light = drawn(LightPath, build, draw);
  // Two blank drawings would be equal as well.
  expect(light.some((value) => value > 0)).toBe(true);
  expect(light).toEqual(drawn(NativePath, build, draw));
});

test("answers whether a point is inside", () => {
  const context = new OffscreenCanvas(80, 80).getContext("2d")!;
  const path = new LightPath();
  path.rect(10, 10, 20, 20);
  expect([context.isPointInPath(path, 15, 15), context.isPointInPath(path, 5, 15)]).toEqual([true, false]);
});

test("leaves other browsers, and workers that have light paths, alone", () => {
  for (const scope of [
    { navigator: { userAgent: "Mozilla/5.0 Version/17.4 Safari/605.1.15" } },
    { navigator, __quorvelLightPath57: true },
    { navigator, OffscreenCanvasRenderingContext2D: undefined },
  ]) {
    const whole = { Path2D: NativePath, OffscreenCanvasRenderingContext2D, ...scope };
    installLightPaths(whole);
    expect(whole.Path2D).toBe(NativePath);
  }
});

test("a context's transform is answered as it is, whatever changed it", () => {
  // Taken before the next line replaces it, for answers that are asked afresh each time.
  const native = OffscreenCanvasRenderingContext2D.prototype.getTransform;
  keepTransforms(globalThis);
  const canvas = new OffscreenCanvas(10, 10);
  const context = canvas.getContext("2d")!;
  const other = new OffscreenCanvas(10, 10).getContext("2d")!;
  // `save` stands first so that `restore` has a state to go back to. Inverting must work on a
  // copy, or the kept transform would change with it.
  const changes: (() => unknown)[] = [
    () => context.save(),
    () => context.setTransform(2, 1, 0, 3, 5, 6),
    () => context.scale(2, 3),
    () => context.getTransform().invertSelf(),
    () => context.rotate(1),
    () => other.translate(7, 7),
    () => context.transform(1, 2, 3, 4, 5, 6),
    () => context.restore(),
    () => context.translate(4, 4),
    () => context.resetTransform(),
    () => context.setTransform(other.getTransform()),
    () => context.reset(),
    () => context.scale(5, 5),
    () => {
      // Setting the same width again still resets the context, its transform included.
      canvas.width = 10;
    },
  ];
  for (const change of changes) {
    change();
    // Only one context's transform is kept at a time, so `other` pushes the first one out. Ending
    // with `context` leaves its transform kept when the next change comes.
    for (const asked of [context, other, context]) {
      const { a, b, c, d, e, f } = native.call(asked);
      expect(asked.getTransform(), String(change)).toMatchObject({ a, b, c, d, e, f });
    }
  }
});

test("a worker that runs the preludes has light paths and keeps alpha channels", async () => {
  // The address is made absolute, as a module from a blob has no base for relative ones.
  const script = `import "${new URL(RENDERER_PRELUDES, location.href)}";
    const context = new OffscreenCanvas(1, 1).getContext("2d", { alpha: false, willReadFrequently: true });
    const { alpha, willReadFrequently } = context.getContextAttributes();
    postMessage({ light: __quorvelLightPath57, alpha, willReadFrequently });`;
  const worker = new Worker(URL.createObjectURL(new Blob([script], { type: "text/javascript" })), { type: "module" });
  const answer = await new Promise((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = reject;
  });
  worker.terminate();
  expect(answer).toEqual({ light: true, alpha: true, willReadFrequently: true });
});

test.each([
  ["dashes that can be seen stay", [4, 4], 1, [255, 0]],
  ["finer ones are drawn solid, without taking minutes", [2 ** -20, 2 ** -20], 1, [255, 255]],
  ["so are those that are scaled down behind their backs", [4, 4], 1e-6, [255, 255]],
])("%s", (_, dashes, scale, alphas) => {
  drawFineDashesSolid(OffscreenCanvasRenderingContext2D);
  const context = new OffscreenCanvas(80, 20).getContext("2d")!;
  context.setLineDash(dashes);
  context.scale(scale, scale);
  // Divided by the scale to stay 10 pixels wide on the canvas: at 1e-6 the width is 10000000.
  context.lineWidth = 10 / scale;
  for (let line = 0; line < 50; line++) context.stroke(new Path2D(`M0 ${10 / scale} H${80 / scale}`));
  // With dashes of 4 and 4, x = 2 lies in the first dash and x = 6 in the gap after it.
  expect([2, 6].map((x) => context.getImageData(x, 10, 1, 1).data[3])).toEqual(alphas);
  expect(context.getLineDash()).toEqual(dashes);
});
