/*
 * Checks textRuns and its helpers without a renderer: font metrics, the sharing out of widths,
 * letter places and width collection on plain data, then whole pages through the fake that
 * pageWith builds. That fake counts how often the drawing list is asked for and then fails, so the
 * later tests can tell both whether the list was wanted and what comes out without it.
 */
import { expect, test, vi } from "vitest";
import type { HeldPage } from "./pdf-document/heldPages";
import type { FontObject, RendererPage, RendererTextItem } from "./renderer/rendererLibrary";
import { drawnAdvances } from "./text-runs/drawnAdvances";
import { metricsOfFont } from "./text-runs/fontMetrics";
import { GlyphPlaces } from "./text-runs/glyphPlaces";
import { collectGlyphWidths, spreadWidth } from "./text-runs/glyphWidths";
import { TextFontMemory } from "./text-runs/textFontMemory";
import { STAMP_TEXT_TAG } from "./textRun";
import { textRuns } from "./textRuns";

// The first two boxes are scaled by their font matrix: -1 and 2 at 0.5 give -0.5 and 1. The
// all-zero box fails the plausibility check, so the name decides: without its "ABCDEF+" it leads
// to Helvetica-BoldOblique. Garamond belongs to no known family and gives null.
test.each<[FontObject, number | undefined, number | undefined]>([
  [{ bbox: [-100, -250, 1000, 900] }, 0.9, -0.25],
  [{ bbox: [0, -1, 1, 2], fontMatrix: [0.5, 0, 0, 0.5, 0, 0] }, 1, -0.5],
  [{ bbox: [0, 0, 0, 0], name: "ABCDEF+Arial-BoldItalic" }, 0.962, -0.228],
  [{ name: "Times New Roman,Italic" }, 0.883, -0.217],
  [{ name: "TimesNewRomanPSMT" }, 0.898, -0.218],
  [{ name: "CourierNewPS-BoldMT" }, 0.801, -0.25],
  [{ name: "Dingbats" }, 0.82, -0.143],
  [{ name: "Garamond-Bold" }, undefined, undefined],
])("%o reaches from %d to %d", (font, ascent, descent) => {
  const metrics = metricsOfFont(font);
  expect([metrics?.ascent, metrics?.descent]).toEqual([ascent, descent]);
});

// In "Ax" the unknown x takes the mean of the known widths, so both get half. The null cases are a
// run without width, a text with no known character, and known widths that add up to 0.
test.each<[string, number, Record<string, number>, number[] | null]>([
  ["A B", 30, { A: 600, B: 600 }, [12, 6, 12]],
  ["Ax", 30, { A: 600 }, [15, 15]],
  ["A", 0, { A: 600 }, null],
  ["A", 30, { B: 600 }, null],
  ["A", 30, { A: 0 }, null],
])("shares out the width of %j", (text, width, known, advances) => {
  expect(spreadWidth(text, width, new Map(Object.entries(known)))).toEqual(advances);
});

// Each glyph is 10 wide, and the run ends at 50. In "ab c" the blank starts at 20, where b ends,
// and c at 40, so the blank gets 20. The ligature matches the glyph text "fi", and the glyph
// without text is passed over. The last case fails because d meets a drawn c.
test.each<[string, "ltr" | "rtl", string[], number[] | null]>([
  ["ab c", "ltr", ["a", "b", "c"], [10, 10, 20, 10]],
  ["\ufb01 c", "ltr", ["fi", "", "c"], [10, 30, 10]],
  ["אב ג", "rtl", ["ג", "ב", "א"], [10, 10, 20, 10]],
  ["ab d", "ltr", ["a", "b", "c"], null],
])("finds the letters of %j (%s) where %j are drawn", (text, direction, letters, advances) => {
  // Glyphs are listed from left to right, so in the right-to-left run the gap follows the first
  // glyph. The advances are turned back into the order of the text afterwards.
  const places = direction === "ltr" ? [0, 10, 40] : [0, 30, 40];
  const glyphs = letters.map((letter, index) => ({
    ...{ text: letter, origin: { x: 5 + places[index], y: 7 }, along: { x: 10, y: 0 }, up: { x: 0, y: 20 } },
    ...{ isVisible: true, annotation: null },
  }));
  const run = {
    text,
    direction,
    matrix: [20, 0, 0, 20, 5, 7],
    width: 50,
    height: 20,
    fontName: "",
    endOfLine: false,
  } as const;
  expect(drawnAdvances(new GlyphPlaces(glyphs), run)).toEqual(advances);
});

// The glyph "lost" comes before any font and C after a font without a name, so neither is noted. A
// keeps its first width of 600 against the later 9. B has no usable horizontal width but still
// gets a vertical one.
test("reads widths of both writing directions from a drawing list", () => {
  const glyph = (unicode: string, width: number, vmetric?: number[]) => ({ unicode, width, vmetric });
  const fonts = new Map();
  const operations: [number, unknown[] | null][] = [
    [44, [[glyph("lost", 1)]]],
    [37, ["f1", 12]],
    [44, [[glyph("A", 600), -20, glyph("A", 9), glyph("", 5), glyph("B", Number.NaN, [-1000, 1, 2])]]],
    [37, [null, 12]],
    [44, [[glyph("C", 1)]]],
  ];
  collectGlyphWidths(
    { fnArray: operations.map(([code]) => code), argsArray: operations.map(([, args]) => args) },
    fonts,
  );
  expect([...fonts.keys()]).toEqual(["f1"]);
  expect(fonts.get("f1")).toEqual({ horizontal: new Map([["A", 600]]), vertical: new Map([["B", 1000]]) });
});

/** A page whose fonts never come. */
function pageWith(items: Partial<RendererTextItem>[]) {
  let listsRead = 0;
  const page = {
    cleanup: vi.fn(),
    commonObjs: { has: () => false, get: () => null },
    // Only f1 has a style to fall back on for ascent and descent. The items are returned as given,
    // whether or not marks were asked for.
    getTextContent: async () => ({ items, styles: { f1: { ascent: 0.7, descent: -0.2 } } }),
    getOperatorList: async () => {
      // Counted before the failure, so a failed attempt shows up in listsRead as well.
      listsRead++;
      throw new Error("no list");
    },
  };
  const document = {
    glyphAdvances: true,
    textState: new TextFontMemory(),
    readPage: async () => page as unknown as RendererPage,
  };
  return { document, cleanup: page.cleanup, listsRead: () => listsRead };
}

// The first empty item has no run before it to mark and is dropped; the second ends the line of
// "ab". For the vertical run width and height change places, so its length is the NaN height,
// which becomes 0, and its height is 12.
test("marks the ends of lines and turns vertical runs around", async () => {
  const transform = [12, 0, 0, 12, 5, 6];
  const { document, listsRead } = pageWith([
    { str: "", hasEOL: true },
    { str: "ab", dir: "ltr", transform, width: 20, height: 12, fontName: "f1", hasEOL: false },
    { str: "", hasEOL: true },
    { str: "縦", dir: "ttb", transform, width: 12, height: Number.NaN, fontName: "f2", hasEOL: false },
  ]);
  const expected = [
    { text: "ab", width: 20, height: 12, direction: "ltr", endOfLine: true, ascent: 0.7, descent: -0.2 },
    { text: "縦", width: 0, height: 12, direction: "ttb", endOfLine: false },
  ];
  // Both calls share the page and its textState, and the list must be asked for just once between
  // them.
  const [runs] = await Promise.all([textRuns(document, 0), textRuns(document, 0)]);
  expect(runs).toMatchObject(expected);
  // A failed list costs the runs their advances, not the text itself.
  expect(runs.some((run) => "advances" in run)).toBe(false);
  expect(listsRead()).toBe(1);
});

// Counting starts at the stamp's mark: the mark within it raises the depth to 2, its end lowers it
// to 1, so Y is still left out. The next end brings it to 0, and the one that closes the outer
// Artifact leaves it there, so B is kept.
test("leaves out what was stamped on the page", async () => {
  const word = (str: string) => ({ str, fontName: "f1", width: 9, height: 9 });
  const mark = (type: string, tag?: string) => ({ type, tag }) as Partial<RendererTextItem>;
  const [open, stamp, end] = [
    mark("beginMarkedContentProps", "Artifact"),
    mark("beginMarkedContent", STAMP_TEXT_TAG),
  ].concat(mark("endMarkedContent"));
  const { document } = pageWith([
    open,
    word("A-101"),
    end,
    open,
    stamp,
    word("X"),
    open,
    end,
    word("Y"),
    end,
    end,
    word("B"),
  ]);
  const runs = await textRuns({ ...document, glyphAdvances: false }, 0, { withoutStamps: true });
  expect(runs.map(({ text }) => text)).toEqual(["A-101", "B"]);
});

// The run itself must still come; only the drawing list is left unread.
test("gives pages with very much text no advances", async () => {
  const { document, listsRead } = pageWith([{ str: "x".repeat(200_001), fontName: "f1", width: 9, height: 9 }]);
  expect(await textRuns(document, 0)).toHaveLength(1);
  expect(listsRead()).toBe(0);
});

test("words of scans are found without the scans, and pages that aren't shown take no memory afterwards", async () => {
  const word = (stretch: number) => {
    return { str: "a b", fontName: "f1", transform: [10 * stretch, 0, 0, 10, 0, 0], width: 40, height: 10 };
  };
  // Gives the number of list reads and of cleanups. With 500 for each character, "a b" comes to
  // 1.5 font sizes, such as 12 at size 8, far from its width of 40, so hasOwnGaps holds for the
  // words of both calls.
  const readWith = async (stretches: number[], isShown: boolean) => {
    const { document, cleanup, listsRead } = pageWith(stretches.map(word));
    const horizontal = new Map([..."a b"].map((letter) => [letter, 500]));
    document.textState.widths.set("f1", { horizontal, vertical: null });
    document.textState.metrics.set("f1", null);
    await textRuns({ ...document, held: { of: () => (isShown ? ({} as HeldPage) : undefined) } }, 0);
    return [listsRead(), cleanup.mock.calls.length];
  };
  // Three different stretches among three runs count as recognised text, so no list is read, and
  // the page that isn't shown is cleaned up.
  expect(await readWith([0.9, 1.1, 1.05], false)).toEqual([0, 1]);
  // One stretch shared by three runs isn't more than half of them, so the list is asked for; a
  // shown page keeps its memory.
  expect(await readWith([0.8, 0.8, 0.8], true)).toEqual([1, 0]);
});
