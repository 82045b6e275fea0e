/*
 * Checks which pages are let go of as pages are drawn, grow big or move. A call of a page's mocked
 * cleanup shows its release, and the places show what is still held. The stubbed device memory
 * decides how much may stay.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { RendererPage } from "../renderer/rendererLibrary";
import { HeldPages, pagesToRelease, vectorPagesToRelease } from "./heldPages";

const pages = Array.from({ length: 16 }, () => ({ cleanup: vi.fn() }) as unknown as RendererPage);
const cleaned = () => pages.flatMap(({ cleanup }, page) => (vi.mocked(cleanup).mock.calls.length > 0 ? page : []));

beforeEach(() => {
  vi.stubGlobal("navigator", { deviceMemory: 8 });
  return () => vi.unstubAllGlobals();
});

test("pages far from the one looked at are let go of, and removed ones when they are gone for good", () => {
  const held = new HeldPages();
  // The page being drawn stays even outside the window: 8 goes when 9 is held, 13 only when 10 is.
  for (const page of [8, 9, 11, 12, 13]) held.hold(page, pages[page], 10);
  held.hold(10, pages[10], 10);
  expect([held.places, cleaned()]).toEqual([
    [9, 10, 11, 12],
    [8, 13],
  ]);

  held.noteInstructions(pages[12], 20e6, 10);
  held.noteInstructions(pages[9], 20e6, 10);
  expect(held.places).toEqual([9, 10, 11]); // of the big ones besides the focus, the nearest stays
  // Pages 9 and 11 are both one away from 10; the one ahead counts as nearer, so 9 goes.
  held.noteInstructions(pages[11], 30e6, 10);
  expect(held.instructionBytes).toEqual(new Map([[11, 30e6]]));

  // Page 10 gets no new place but isn't gone, so it is dropped without a cleanup.
  held.movePages(new Map([[11, 0]]), (page) => page !== pages[10]);
  expect(held.places).toEqual([0]);
  expect(held.of(pages[11])?.instructionBytes).toBe(30e6);
  expect(cleaned()).toEqual([8, 9, 12, 13]);
});

test.each([
  [8, [5, 6], [5, 6]],
  [4, [5, 6], [5]], // where memory is short, a page that was drawn ahead doesn't stay
])(
  "with %s GiB, the big drawing list of the page looked at outlasts those of its neighbours",
  (memory, during, after) => {
    vi.stubGlobal("navigator", { deviceMemory: memory });
    const held = new HeldPages();
    held.focus = 5;
    const draw = (page: number) => {
      held.hold(page, pages[page], page);
      held.makeRoomFor(page);
      // Taken before the new list's size is noted, so it shows what is held while the page is
      // drawn.
      const places = held.places;
      held.noteInstructions(pages[page], 20e6, page);
      return places;
    };
    draw(4);
    draw(5);
    expect(draw(6)).toEqual(during);
    expect(held.places).toEqual(after);
  },
);

const MIB = 1_048_576;
const used = (...pages: number[]) => new Map(pages.map((page, index) => [page, index]));

// After the pages come the one drawn, the focus, how many stay behind and ahead, and the most
// held. With focus 5, 4 to 7 may stay; a limit of 3 drops 7, the farthest.
test.each<[string, Parameters<typeof pagesToRelease>, number[]]>([
  ["outside the window", [used(0, 1, 2, 3, 4, 5, 6, 7, 8, 9), 5, 5, 1, 2], [0, 1, 2, 3, 8, 9]],
  ["beyond the most held", [used(4, 5, 6, 7), 5, 5, 1, 2, 3], [7]],
  ["never the page drawn or looked at", [used(5, 40), 40, 5, 1, 2, 1], []],
])("releases pages %s", (_name, args, released) => {
  expect(pagesToRelease(...args).sort((a, b) => a - b)).toEqual(released);
});

test("of the big pages only the nearest keeps its drawing list", () => {
  const sizes = new Map([
    [3, 20 * MIB],
    [6, 30 * MIB],
    [9, MIB],
    [5, 90 * MIB],
  ]);
  // Page 5 is the focus and 9 is too small to count; 6 is nearer than 3.
  expect(vectorPagesToRelease(sizes, 5)).toEqual([3]);
});
