/*
 * Runs the picture cache against stubs for `draw` and `redraw`, on fake timers. `pictureFor` only
 * queues a drawing; `drawn` then lets the timer fire and the promises settle, after which a second
 * call finds the picture. Its answers tell three states apart: a picture, null while one is
 * awaited, and undefined when the markup is to be drawn like any other.
 */
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { beforeEach, expect, test, vi } from "vitest";
import { stampOwnLook } from "./ownLook";
import { OWN_LOOK_LIMITS, OwnLookCache, type OwnLookSources, scaleStep } from "./ownLookPictures";

const box = { x1: 10, y1: 10, x2: 30, y2: 20 };
const square = (id: string) => stampOwnLook(createAnnotation("square", { id, page: 0, box, rotation: 0 }));
const lookOf = (markup: ReturnType<typeof square>) => ({
  markup,
  appearance: { id: markup.id, pdfId: `${markup.id}R`, page: 0, rect: box },
});
const redraw = vi.fn();
const draw = vi.fn<OwnLookSources["draw"]>(async (_page, appearances, scale) => {
  // The box is 20 by 10 units, so a picture has 200 pixels at scale 1 and 800 at scale 2; the sums
  // of `heldPixels` rest on this.
  const picture = { canvas: {} as HTMLCanvasElement, width: 20 * scale, height: 10 * scale, scale, rect: box };
  return new Map(appearances.map(({ pdfId }) => [pdfId, picture]));
});

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
});
const drawn = () => vi.advanceTimersByTimeAsync(0);

test("what a paint asks for is drawn together, and the page once after it", async () => {
  const markups = Array.from({ length: 400 }, (_, index) => square(`m${index}`));
  const cache = new OwnLookCache(markups.map(lookOf), { draw, redraw });
  const answers = markups.map((markup) => cache.pictureFor(markup, 1));
  expect(answers.filter((answer) => answer === null)).toHaveLength(OWN_LOOK_LIMITS.started);
  expect(answers.at(-1)).toBeUndefined(); // it is drawn as any markup is
  expect(cache.drawsOwnLook(markups[399])).toBe(false);
  await drawn();
  expect([draw.mock.calls.length, redraw.mock.calls]).toEqual([1, [[0]]]);
  expect(cache.pictureFor(markups[0], 1)).toMatchObject({ rect: box });
  expect(cache.heldPixels).toBe(300 * 200);

  // Pictures that nobody looks at any more make room.
  await vi.advanceTimersByTimeAsync(3000);
  // By now the 300 pictures have gone unused for more than a second and the pause between two
  // clearings is over, so this request drops them and gets a place.
  expect(cache.pictureFor(markups[399], 1)).toBeNull();
  cache.dispose();
  expect([cache.heldPixels, cache.pictureFor(markups[0], 1)]).toEqual([0, undefined]);
});

test("a sharper picture takes the place of the one before once it is there", async () => {
  // Steps are powers of two, rounded up: 1.5 gives 2 and 0.3 gives 0.5. 100 would give 128 and is
  // held at 8, while 0 and NaN count as a zoom of 1.
  expect([1, 1.5, 2, 0.3, 100, 0, Number.NaN].map(scaleStep)).toEqual([1, 2, 2, 0.5, 8, 1, 1]);
  const markup = square("a");
  const cache = new OwnLookCache([lookOf(markup)], { draw, redraw });
  cache.pictureFor(markup, 1);
  await drawn();
  const first = cache.pictureFor(markup, 1);
  expect(cache.pictureFor(markup, 1.5, true)).toBe(first);
  expect(draw).toHaveBeenCalledTimes(1);
  expect(cache.pictureFor(markup, 1.5)).toBe(first);
  await drawn();
  expect(draw.mock.lastCall?.[2]).toBe(2);
  // The new picture has 40 by 20 pixels, and the 200 of the one it replaces are taken off.
  expect(cache.heldPixels).toBe(800);
});

test("an edited markup is drawn anew, and has its look again once it is as it was", async () => {
  const markup = square("a");
  const cache = new OwnLookCache([lookOf(markup)], { draw, redraw });
  const moved = updateAnnotation(markup, { box: { ...box, x2: 40 } });
  expect([cache.unedited(moved), cache.pictureFor(moved, 1)]).toEqual([false, undefined]);
  // The author isn't part of the look, so with its box restored the markup counts as unedited and
  // waits for its picture.
  expect(cache.pictureFor(updateAnnotation(moved, { box, author: "Someone" }), 1)).toBeNull();

  cache.remap([{ ...lookOf(markup).appearance, page: 3 }]);
  expect([cache.unedited(markup), cache.unedited({ ...markup, page: 3 })]).toEqual([false, true]);
  cache.remap([]);
  expect(cache.size).toBe(0);
});

test("a stamp takes the picture of its file along", async () => {
  const stamp = stampOwnLook(createAnnotation("stamp", { id: "s", page: 0, box, rotation: 0, name: "x", image: null }));
  const cache = new OwnLookCache([lookOf(stamp as never)], { draw, redraw });
  cache.pictureFor(stamp, 1);
  await drawn();
  const moved = { ...stamp, box: { x1: 110, y1: 10, x2: 130, y2: 20 } };
  // Both boxes have the same size and lie 100 units apart, so the picture is only shifted.
  expect(cache.pictureFor(moved, 1)?.move?.map(Math.round)).toEqual([1, 0, 0, 1, 100, 0]);
});

test("a note that is moved or reworded keeps the icon of its file, but for another colour", async () => {
  const note = stampOwnLook(
    createAnnotation("text", {
      ...{ id: "n", page: 0, position: { x: 10, y: 20 }, icon: "Note", open: false },
      ...{ state: null, stateModel: null, count: null },
    }),
  );
  const cache = new OwnLookCache([lookOf(note)], { draw, redraw });
  cache.pictureFor(note, 0.2);
  await drawn();
  const moved = updateAnnotation(note, { position: { x: 50, y: 60 }, contents: "Done" });
  expect(cache.pictureFor(moved, 0.2)).toMatchObject({ rect: box });
  expect(cache.pictureFor(updateAnnotation(moved, { colour: { r: 0, g: 0, b: 255, a: 1 } }), 0.2)).toBeUndefined();
});

test("what can't be drawn, or takes too much memory, is drawn as any markup is", async () => {
  const markup = square("a");
  draw.mockRejectedValueOnce(new Error("closed"));
  const failing = new OwnLookCache([lookOf(markup)], { draw, redraw });
  failing.pictureFor(markup, 1);
  await drawn();
  // A drawing that fails while there is no earlier picture rules the entry out for good, so it
  // isn't tried again.
  expect([failing.pictureFor(markup, 1), failing.drawsOwnLook(markup)]).toEqual([undefined, false]);

  const rect = { x1: 0, y1: 0, x2: 3000, y2: 3000 };
  const large = Array.from({ length: 30 }, (_, index) => lookOf(square(`l${index}`)));
  const looks = large.map((look) => ({ ...look, appearance: { ...look.appearance, rect } }));
  const cache = new OwnLookCache(looks, { draw, redraw });
  for (const look of looks) cache.pictureFor(look.markup, 8);
  await drawn();
  // At scale 8 each picture would need 576 million pixels but is counted as 4 million, the most
  // for one. The limit of 48 million for all then lets 12 of the 30 through.
  expect(draw.mock.lastCall?.[1]).toHaveLength(12);
});
