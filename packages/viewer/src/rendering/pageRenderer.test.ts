/*
 * Drives a PageRenderer with fake renders that stay open until the test settles them or their
 * signal aborts, so each test decides what is in flight when the next wish list comes. Under fake
 * timers, waits are exact to the millisecond. Events are logged as short strings in order, and a
 * picture counts as freed once its canvas has no width.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AbortError } from "../document/abortError";
import type { RenderProgressOptions } from "../document/page-render/drawnDocument";
import { PageRenderer, type PageRendererOptions } from "./pageRenderer";
import type { RenderRequest, RenderResult } from "./planning/renderRequest";

/** A render that the test finishes. */
interface Drawing {
  readonly request: RenderRequest;
  readonly signal: AbortSignal;
  readonly progress?: RenderProgressOptions;
  /**
   * Resolves with a square picture of that side and hands the same object back, so that a test can
   * later see whether it was freed.
   */
  finish(side?: number): Promise<RenderResult>;
  fail(error: Error): Promise<void>;
}

/**
 * Builds a new object on each call, so wishes in these tests match renders in flight by content
 * and not by identity.
 */
const request = (page: number, region: Rect | null = null): RenderRequest => ({
  page,
  zoom: 1,
  rotation: 0,
  region,
  devicePixelRatio: 1,
  role: "page",
});
const strip = (y: number): Rect => ({ x1: 0, y1: y, x2: 100, y2: y + 100 });

function picture(request: RenderRequest, side = 10): RenderResult {
  const canvas = { getContext: () => null, width: side, height: side };
  return { request, width: side, height: side, pixels: canvas as unknown as HTMLCanvasElement, partial: false };
}
const isFreed = ({ pixels }: RenderResult) => pixels.width === 0;

/**
 * Collects each render that the renderer starts in `drawings`, in order of starting, and each
 * event in `told`. A "!" after a page would mean that its picture was already freed when listeners
 * heard of it.
 */
function setUp(options?: PageRendererOptions) {
  const drawings: Drawing[] = [];
  const told: string[] = [];
  const renderer = new PageRenderer(
    {
      render: (request, signal, progress) =>
        new Promise((resolve, reject) => {
          // An abort after `finish` changes nothing, since a settled promise ignores later calls.
          signal!.addEventListener("abort", () => reject(new AbortError()));
          drawings.push({
            request,
            signal: signal!,
            progress,
            async finish(side) {
              const result = picture(request, side);
              resolve(result);
              await settle();
              return result;
            },
            async fail(error) {
              reject(error);
              await settle();
            },
          });
        }),
    },
    options,
  );
  renderer.events.on("rendered", (result) => told.push(`rendered ${result.request.page}${isFreed(result) ? "!" : ""}`));
  renderer.events.on("progress", ({ request }) => told.push(`progress ${request.page}`));
  renderer.events.on("failed", ({ request, error }) =>
    told.push(`failed ${request.page}: ${(error as Error).message}`),
  );
  renderer.events.on("idle", () => told.push("idle"));
  return { renderer, drawings, told };
}

/**
 * Moves no time forward, but lets promise callbacks and timers that are due now run before the
 * test looks at the outcome.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("gathers wish lists for a moment, then draws the last one, each picture once", async () => {
  const { renderer, drawings, told } = setUp();
  renderer.request([request(0)]);
  await wait(20);
  renderer.request([request(1), request(2)]);
  // This ends at 79 ms, 59 after the second list, with nothing drawn. One more millisecond starts
  // a single pass, and page 0 is left out because the second list replaced the first.
  await wait(59);
  expect([renderer.pending, drawings.length]).toEqual([true, 0]);
  await wait(1);
  expect([renderer.pending, renderer.passCount]).toEqual([false, 1]);
  expect(renderer.inFlight).toEqual([request(1), request(2)]);
  for (const drawing of drawings) await drawing.finish();
  expect(told).toEqual(["rendered 1", "rendered 2", "idle"]);

  // The finished picture of the whole of page 1 also serves a region of it, so no third render
  // starts.
  renderer.request([request(1, strip(0))], { immediate: true });
  await wait(100);
  expect(drawings).toHaveLength(2);
  renderer.request([request(3)], { immediate: true });
  await settle();
  expect(drawings).toHaveLength(3);
});

test("keeps a region's render while most of it is wanted", async () => {
  const { renderer, drawings, told } = setUp();
  const draw = (region: Rect) => renderer.request([request(0, region)], { immediate: true });
  draw(strip(0));
  await settle();
  // Strips are 100 high: moved by 29, 71 of the first are still wanted and its render goes on.
  // Moved by 31, only 69 are, and it is aborted for a new one.
  draw(strip(29));
  await settle();
  expect([drawings.length, drawings[0].signal.aborted]).toEqual([1, false]);
  draw(strip(31));
  await settle();
  expect([drawings.length, drawings[0].signal.aborted]).toEqual([2, true]);
  expect(drawings[1].request.region).toEqual(strip(31));
  await drawings[1].finish();
  // The aborted render leaves no "failed" entry, and no "idle" before its successor is done.
  expect(told.slice(0, 2)).toEqual(["rendered 0", "idle"]);
});

test("draws what has come into sight beside what is drawn already, a few at a time and the most urgent first", async () => {
  const { renderer, drawings, told } = setUp();
  const drawn = () => drawings.map(({ request }) => request.page);
  renderer.request([request(50)], { immediate: true });
  await settle();
  const pages = Array.from({ length: 20 }, (_, page) => request(page));
  renderer.request([request(50), ...pages], { immediate: true });
  await settle();
  // Eight renders run at once, page 50 among them, so seven of the new pages start. Each one that
  // finishes makes room for the next in the list.
  expect(drawn()).toEqual([50, 0, 1, 2, 3, 4, 5, 6]);
  await drawings[3].finish();
  expect(drawn()).toEqual([50, 0, 1, 2, 3, 4, 5, 6, 7]);
  // The length is read anew each turn because finishing a render adds another to the array.
  // Finishing the fourth one a second time has no effect.
  for (let at = 0; at < drawings.length; at++) await drawings[at].finish();
  expect([drawings.length, told.filter((event) => event === "idle")]).toEqual([21, ["idle"]]);
});

test("doesn't draw again what is on screen, though the cache has no room for it", async () => {
  const { renderer, drawings } = setUp({ cacheBytes: 600 });
  const wanted = [request(0, strip(0)), request(1), request(2)];
  // Marking happens inside the event, while the picture still has its pixels; one that doesn't fit
  // and isn't marked as shown is freed afterwards.
  renderer.events.on("rendered", (result) => renderer.cache.markShown(result));
  const draw = async () => {
    renderer.request(wanted, { immediate: true });
    await settle();
  };
  await draw();
  const tooLarge = await drawings[0].finish(20);
  await drawings[1].finish();
  await drawings[2].finish();
  await draw();
  // At four bytes a pixel, a side of 10 takes 400 bytes and a side of 20 takes 1600, so 600 has
  // room for one small picture. The large one is still found while it is shown, and is drawn again
  // once it isn't.
  expect([drawings.length, renderer.cache.size, renderer.cachedFor(wanted[0])]).toEqual([3, 1, tooLarge]);
  renderer.cache.unshow(tooLarge);
  expect(renderer.cachedFor(wanted[0])).toBeNull();
  await draw();
  expect(drawings).toHaveLength(4);
});

test("tries what failed again only for a new wish list", async () => {
  const { renderer, drawings, told } = setUp();
  renderer.request([request(0)], { immediate: true });
  await settle();
  await drawings[0].fail(new Error("broken"));
  renderer.invalidate();
  await wait(1000);
  // A failed render also counts as settled, so "idle" follows though page 0 has no picture.
  expect(told).toEqual(["failed 0: broken", "idle"]);
  renderer.request([request(0)]);
  await wait(80);
  expect(drawings).toHaveLength(2);
});

test("shows pictures that the cache has no room for, and draws them once for a wish list", async () => {
  const { renderer, drawings, told } = setUp({ cacheBytes: 600 });
  renderer.request([request(0), request(1), request(2)], { immediate: true });
  await settle();
  const tooLarge = await drawings[0].finish(20);
  const evicted = await drawings[1].finish();
  const kept = await drawings[2].finish();
  await wait(1000);
  // No entry has a "!": listeners get even the picture that is too large with its pixels intact.
  // The wait shows that freed pictures aren't drawn over and over for the same list.
  expect(told).toEqual(["rendered 0", "rendered 1", "rendered 2", "idle"]);
  expect([tooLarge, evicted, kept].map(isFreed)).toEqual([true, true, false]);
  expect(drawings).toHaveLength(3);
});

test("tells of intermediate pictures while they are wanted, and frees them", async () => {
  const { renderer, drawings, told } = setUp();
  renderer.request([request(0)], { immediate: true });
  await settle();
  const { progress, signal } = drawings[0];
  const partials = [0, 1, 2].map(() => picture(request(0)));
  progress?.onPartial(partials[0]);
  renderer.request([request(1)]);
  // Page 0 is no longer wanted, though its render runs on until the new list's pass. The picture
  // is freed without an event, as is the one that comes after the abort.
  progress?.onPartial(partials[1]);
  await wait(80);
  expect(signal.aborted).toBe(true);
  progress?.onPartial(partials[2]);
  expect(told).toEqual(["progress 0"]);
  // This includes the first, which listeners were told of: an intermediate picture is theirs only
  // during the event.
  expect(partials.every(isFreed)).toBe(true);

  renderer.partialWanted = () => false;
  expect(progress?.wantsPartial?.(request(0))).toBe(false);
});

test("frees a picture that comes after its renderer was disposed", async () => {
  let resolve: (result: RenderResult) => void = () => {};
  // Unlike the document in `setUp`, this one ignores its signal, so its result can still arrive
  // after disposal.
  const renderer = new PageRenderer({
    render: () =>
      new Promise((settled) => {
        resolve = settled;
      }),
  });
  const heard = vi.fn();
  renderer.events.on("rendered", heard);
  renderer.events.on("idle", heard);
  renderer.request([request(0)], { immediate: true });
  await settle();
  renderer.dispose();
  const late = picture(request(0));
  resolve(late);
  renderer.request([request(1)], { immediate: true });
  await wait(1000);
  // The count stays at 1 because a request made after disposal starts no pass, even an immediate
  // one.
  expect([isFreed(late), renderer.passCount]).toEqual([true, 1]);
  expect(heard).not.toHaveBeenCalled();
});
