/*
 * Paints small made-up drawings on a canvas with the coarse pass and reads pixels back to see what
 * was drawn. In several tests open builds the file in memory and finds its page, walk steps a
 * PageContentWalker over it to the end, and colours samples the canvas. Other tests call the
 * neighbouring functions directly: measuring content, finding long paths, reading layer states,
 * timing copies. Squares stand at numbered places along the lower edge, so that a scene and its
 * expected colours can be matched by index.
 */
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, expect, test, vi } from "vitest";
import { testDrawing } from "../../document/testDrawings";
import { defaultHiddenGroups, hiddenGroupsOf } from "./hiddenGroups";
import { hasLongPath } from "./longPaths";
import { DEFAULT_BUDGETS, PageContentWalker, type WalkerBudgets } from "./pageContentWalker";
import { contentSize } from "./pageStreams";
import { startPartialCopies } from "./partialCopies";
import { runCoarsePass } from "./runCoarsePass";

/** Corner to corner, again and again. */
const crossings = (count: number) => `0 0 m ${"200 100 l 0 100 l 200 0 l 0 0 l ".repeat(count / 4)}`;

test("a path that crosses itself without end is left out, and the page's thread is kept from it", () => {
  const started = performance.now();
  // The square after the endless path must still be painted: place 3 covers x from 30 to 40, so 35
  // is red, while 100 would be red only if the crossing path had been filled.
  const { colours } = walk(`1 0 0 rg ${crossings(60_000)} f ${square(3)}`);
  expect(colours([35, 100])).toEqual([RED, WHITE]);
  expect(performance.now() - started).toBeLessThan(5000);

  // 4000 lines in a single path are over the 2000 steps that hasLongPath allows.
  const long = open(`1 0 0 rg ${crossings(4000)} f*`);
  expect(hasLongPath(long.objects, long.page)).toBe(true);
  // Here too there are 4000 lines in all, but each f* ends a path of 40 and sets the count of
  // steps back to 0, so the limit is never reached.
  const short = open(`1 0 0 rg ${`${crossings(40)} f* `.repeat(100)}`);
  expect(hasLongPath(short.objects, short.page)).toBe(false);
});

interface Scene {
  readonly resources?: string;
  readonly more?: (file: TestFile) => void;
  readonly matrix?: Matrix;
  readonly budgets?: Partial<WalkerBudgets>;
  readonly hidden?: readonly number[];
}

/** Opens a drawing whose page is 200 by 100, and gives its objects and its page. */
function open(content: string, { resources = "", more }: Scene = {}) {
  const bytes = testDrawing([content], {
    more(file) {
      file.object(4, `<< /Type /Page /Parent 2 0 R /Contents 5 0 R /Resources << ${resources} >> >>`);
      // Runs after the page is written, so that a scene can write object 4 anew, as the test with
      // repeated streams does.
      more?.(file);
    },
  });
  const objects = PdfObjects.open(bytes);
  return { objects, page: objects.dict({ kind: "ref", num: 4, gen: 0 })! };
}

function whiteCanvas(): CanvasRenderingContext2D {
  const context = Object.assign(document.createElement("canvas"), { width: 200, height: 100 }).getContext("2d")!;
  context.fillStyle = "white";
  context.fillRect(0, 0, 200, 100);
  return context;
}

/**
 * Turns the page's upward y axis into the canvas's downward one: the page point (5, 5) lands on
 * (5, 95).
 */
const PAGE_MATRIX: Matrix = [1, 0, 0, -1, 0, 100];

function walk(content: string, scene: Scene = {}) {
  const { objects, page } = open(content, scene);
  const context = whiteCanvas();
  const { matrix = PAGE_MATRIX, budgets, hidden } = scene;
  const options = { hiddenGroups: hidden && new Set(hidden) };
  const walker = new PageContentWalker(
    objects,
    page,
    context,
    matrix,
    { ...DEFAULT_BUDGETS, ...budgets },
    undefined,
    options,
  );
  // A step gives false while there is more to do, and the outcome is read only after one has given
  // true.
  while (!walker.step(50));
  // Row 95 runs through the middle of the squares, which cover rows 90 to 99. Alpha is dropped, so
  // a colour compares as text such as "255 0 0".
  const colours = (places: readonly number[]) =>
    places.map((x) => [...context.getImageData(x, 95, 1, 1).data.subarray(0, 3)].join(" "));
  return { ...walker.outcome!, context, colours };
}

const WHITE = "255 255 255";
const RED = "255 0 0";
const BLUE = "0 0 255";
const BLACK = "0 0 0";

/** A form's stream: squares lie 10 apart along the page's lower edge. */
const form =
  (num: number, content: string, dict = "") =>
  (file: TestFile) =>
    file.stream(num, `/Type /XObject /Subtype /Form /BBox [0 0 200 100] ${dict}`, content);
const square = (place: number) => `${place * 10} 0 10 10 re f`;

/**
 * Each case holds a title, the page's content, its scene and the colours expected at places 0, 1,
 * 2 and so on. In the first, 0 0 1 0 k is pure yellow ink, hence 255 255 0, and 0.5 g gives 128
 * for each part. An expected WHITE means that nothing was painted at that place.
 */
const cases: [string, string, Scene, string[]][] = [
  ["colours", `1 0 0 rg ${square(0)} 0 0 1 0 k ${square(1)} 0.5 g ${square(2)}`, {}, [RED, "255 255 0", "128 128 128"]],
  ["patterns as grey", `/Pattern cs /P0 scn ${square(0)} 0 0 1 sc ${square(1)}`, {}, ["128 128 128", BLUE]],
  ["states", `q 1 0 0 rg 1 0 0 1 10 0 cm ${square(0)} Q ${square(0)} Q Q ${square(2)}`, {}, [BLACK, RED, BLACK]],
  ["no text", `BT 1 0 0 rg (\\) ET) Tj ${square(0)} ET ${square(1)}`, {}, [WHITE, BLACK]],
  ["no inline images", `BI /W 1 ID xEIx ${square(0)} EI ${square(1)}`, {}, [WHITE, BLACK]],
  ["nothing that lacks numbers", `(a) 0 10 10 re f 1 0 rg ${square(1)}`, {}, [WHITE, BLACK]],
  [
    "forms, whose stray restores take nothing from the page",
    `q 1 0 0 rg /Fm Do ${square(0)} Q ${square(1)}`,
    {
      resources: "/XObject << /Fm 100 0 R >>",
      more: form(100, `Q Q 0 0 1 rg ${square(0)} q q`, "/Matrix [1 0 0 1 20 0]"),
    },
    [RED, BLACK, BLUE],
  ],
  [
    "a form that draws itself just once",
    "/Fm#41 Do",
    { resources: "/XObject << /FmA 100 0 R >>", more: form(100, `${square(0)} 1 0 0 1 10 0 cm /FmA Do`) },
    [BLACK, WHITE],
  ],
  [
    "saves beyond the budget",
    `1 0 0 rg ${"q ".repeat(5)} 0 0 1 rg /Fm Do ${"Q ".repeat(4)} ${square(0)} Q ${square(1)}`,
    {
      budgets: { qDepth: 2 },
      resources: "/XObject << /Fm 100 0 R >>",
      more: form(100, "q q q"),
    },
    [RED, RED],
  ],
  [
    "no hidden layers",
    `/OC /Off BDC /Span << /A 1 >> BDC EMC ${square(0)} EMC ${square(1)} /OC /On BDC ${square(2)} EMC /Fm Do`,
    {
      hidden: [101],
      resources: "/Properties << /Off 102 0 R /On 103 0 R >> /XObject << /Fm 100 0 R >>",
      more(file) {
        // The form names the hidden group in its own dictionary, so it must stay away although no
        // marked content surrounds its Do.
        form(100, square(3), "/OC 101 0 R")(file);
        file.object(101, "<< /Type /OCG /Name (Grid) >>");
        // OCGs may be a single reference instead of an array, and both forms have to be
        // understood.
        file.object(102, "<< /Type /OCMD /OCGs 101 0 R >>");
        // With no policy given, one visible group is enough: 104 is on, so square 2 is painted
        // although 101 is off.
        file.object(103, "<< /Type /OCMD /OCGs [101 0 R 104 0 R] >>");
        file.object(104, "<< /Type /OCG /Name (Walls) >>");
      },
    },
    [WHITE, BLACK, BLACK, WHITE],
  ],
];

test.each(cases)("paints %s", (_, content, scene, expected) => {
  const { colours, end } = walk(content, scene);
  expect(colours(expected.map((_, index) => index * 10 + 5))).toEqual(expected);
  expect(end).toBe("done");
});

test("a hairline is one pixel wide at any zoom", () => {
  for (const zoom of [0.1, 1, 7]) {
    // The line at x = 0 lands on 50.5, the middle of pixel 50, so a width of one pixel fills just
    // that column without blurring into its neighbours. At zoom 0.1 the 900 units still span 90
    // rows, enough to cross row 50.
    const { context } = walk("0 w 0 0 m 0 900 l S", { matrix: [zoom, 0, 0, -zoom, 50.5, 100] });
    const row = context.getImageData(0, 50, 200, 1).data.filter((_, index) => index % 4 === 0);
    // Lists each pixel that isn't white with its red value, so a wider, paler or shifted line
    // would fail.
    expect([...row].flatMap((red, x) => (red < 255 ? [[x, red]] : []))).toEqual([[50, 0]]);
  }
});

test.each<[string, Partial<WalkerBudgets>, number]>([
  ["operators", { operators: 3 }, 1],
  ["points", { points: 7 }, 1],
  ["bytes", { decodedBytes: 30 }, 0],
])("stops when its %s are used up", (end, budgets, painted) => {
  // The operators are re f re f, so a budget of 3 ends before the second fill. Each rectangle adds
  // 4 points, and the second brings them to 8, over the budget of 7. With 30 bytes not even the
  // first square is painted.
  expect(
    walk(`${square(0)} ${square(1)}${" ".repeat(9000)}% the rest\n${"n ".repeat(3000)}`, { budgets }),
  ).toMatchObject({ end, painted });
});

test("decodes a stream once, and stops in time where many take long", () => {
  // Stream 5 is listed twice to show that the second mention costs no further decoding.
  const streams = [5, 5, 100, 101, 102];
  const { objects, page } = open(square(0), {
    more(file) {
      file.object(4, `<< /Type /Page /Contents [${streams.map((num) => `${num} 0 R`).join(" ")}] >>`);
      for (const num of [100, 101, 102]) file.stream(num, "", "n");
    },
  });
  let seconds = 0;
  // Each decoding seems to take a second on the made-up clock and yields nothing, so time passes
  // only through these calls.
  const streamData = vi.spyOn(objects, "streamData").mockImplementation(() => {
    seconds++;
    return null;
  });
  const walker = new PageContentWalker(
    objects,
    page,
    whiteCanvas(),
    PAGE_MATRIX,
    { ...DEFAULT_BUDGETS, timeMs: 1500 },
    () => seconds * 1000,
  );
  // One decoding takes 1000 ms, far more than the slice of 12, so the step gives way after it.
  expect([walker.step(12), streamData.mock.calls.length]).toEqual([false, 1]);
  while (!walker.step(12));
  // The second call, for stream 100, brings the clock to 2000 ms, past the 1500 allowed; 101 and
  // 102 are never decoded.
  expect([walker.outcome?.end, streamData.mock.calls.length]).toEqual(["time", 2]);
});

test("inflates and walks a large page in slices, until it is stopped", async () => {
  // Uneven enough to stay large when deflated.
  const lines = Array.from({ length: 60_000 }, (_, i) => `0 ${(i * i * 7919) % 997} m 200 ${(i * 31) % 100} l S`);
  const deflated = new Blob([lines.join("\n")]).stream().pipeThrough(new CompressionStream("deflate"));
  const stored = new Uint8Array(await new Response(deflated).arrayBuffer());
  // Writes object 5, the page's content, as a compressed stream; "deflate" in the browser is the
  // zlib format that FlateDecode expects.
  const { objects, page } = open("", { more: (file) => file.stream(5, "/Filter /FlateDecode", stored) });
  // The spy only watches and lets calls through, so the later check proves that the object reader
  // did not inflate the stream at once.
  const streamData = vi.spyOn(objects, "streamData");
  const context = whiteCanvas();
  const outcome = await runCoarsePass(objects, page, context, PAGE_MATRIX, () => false, 1);
  // Each of the 60,000 lines holds three operators, m, l and S, which makes 180,000, and S paints
  // once for each.
  expect(outcome).toEqual({ operators: 180_000, painted: 60_000, end: "done", lost: 0 });
  expect([...context.getImageData(100, 50, 1, 1).data]).toEqual([0, 0, 0, 255]);
  expect(streamData).not.toHaveBeenCalled();

  expect(
    await runCoarsePass(objects, page, context, PAGE_MATRIX, () => false, 1, {
      ...DEFAULT_BUDGETS,
      decodedBytes: 100_000,
    }),
  ).toMatchObject({ painted: 0, end: "bytes" });
  let asked = 0;
  // The sixth question is answered with yes, and a stopped pass gives null instead of an outcome.
  expect(await runCoarsePass(objects, page, context, PAGE_MATRIX, () => ++asked > 5, 1)).toBeNull();
});

test("counts what there is to draw, forms only while it matters", () => {
  const scene: Scene = { resources: "/XObject << /Fm 100 0 R >>", more: form(100, "n".repeat(500)) };
  const size = (content: string, limit?: number) => {
    const { objects, page } = open(content, scene);
    return contentSize(objects, page, limit);
  };
  // 100 bytes of the page and 500 of the form make 600. Where the page alone reaches the limit, be
  // it the 100 given or the default for 300,000, the form isn't added.
  expect([size("n".repeat(100)), size("n".repeat(100), 100), size("n".repeat(300_000))]).toEqual([600, 100, 300_000]);
});

test("knows the layers that are off", () => {
  const layers = (configuration: string) =>
    PdfObjects.open(
      testDrawing([""], {
        more: (file) =>
          file.object(
            1,
            `<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [7 0 R 8 0 R 9 0 R] /D << ${configuration} >> >> >>`,
          ),
      }),
    );
  expect(defaultHiddenGroups(layers("/OFF [8 0 R]"))).toEqual(new Set([8]));
  // All three groups start as off and 8 is switched on, which leaves 7 and 9.
  expect(defaultHiddenGroups(layers("/BaseState /OFF /ON [8 0 R]"))).toEqual(new Set([7, 9]));
  expect(defaultHiddenGroups(open("").objects)).toBeNull();
  const states: [string, { visible: boolean }][] = [
    ["12R", { visible: false }],
    ["13R", { visible: true }],
    ["x", { visible: false }],
  ];
  // Only "12R" counts: 13 is visible, and "x" holds no object number.
  expect(hiddenGroupsOf(states)).toEqual(new Set([12]));
  // Taking null apart as an entry throws, which must end in null and not in an error.
  expect(hiddenGroupsOf([null] as never)).toBeNull();
});

// Runs after a failed test too, so that fake timers can't leak into the tests that wait for real
// streams.
afterEach(() => vi.useRealTimers());

test.each([
  [250, [400, 600, 1200, 1800]],
  [1250, [1400, 1600, 2200, 2800]], // the first copy is waited for as eagerly
])("a render that begins after %i ms is copied often at first, then only now and then", (ms, times) => {
  vi.useFakeTimers();
  const startedAt = performance.now();
  let position = 0;
  const copies: number[] = [];
  const stop = startPartialCopies({
    everyMs: 600,
    ready: () => true,
    state: () => ({ position }),
    copy: () => copies.push(performance.now() - startedAt),
  });
  vi.advanceTimersByTime(ms);
  // Nothing has moved so far, so there is nothing to copy, however long the wait.
  expect(copies).toEqual([]);
  // Thirty steps of 50 ms make 1500 ms of progress. For a start at 250 that ends at 1750, just
  // before the last copy at 1800.
  for (; position < 30; position++) vi.advanceTimersByTime(50);
  expect(copies).toEqual(times.slice(0, -1));
  vi.advanceTimersByTime(2000);
  // The last position still gets its copy, and then the copies cease because nothing changes any
  // more.
  expect(copies).toEqual(times);
  stop();
  // A new position would call for a copy, so this shows that stop really ends them.
  position++;
  vi.advanceTimersByTime(5000);
  expect(copies).toHaveLength(4);
});
