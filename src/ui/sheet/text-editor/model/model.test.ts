/*
 * Checks the text editor's model without a browser: undo history, styles of characters, line
 * breaks and caret, keys, scaling, wrapping and direction. The tests call the functions with small
 * literal values; only the history has state, and it gets its times as arguments, so no test waits
 * for a clock.
 */
import type { RichTextStyle } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { describe, expect, test } from "vitest";
import {
  applyStyleValues,
  charStylesToRuns,
  dropStyleOverrides,
  mapStylesAcrossEdit,
  runsToCharStyles,
  selectionLook,
  toggleStyleFlag,
} from "./characterStyles";
import { doubleFinalBreak, formatKeyFlag, mapCaret, normaliseEditorText, typingDirection, undoKey } from "./editorText";
import { layoutScale, renderCheck, wrapBreakMode } from "./surfaceLayout";
import { type EditedText, TextEditHistory } from "./textEditHistory";
import { fontSizeList, type TextLook } from "./textLook";

/**
 * The caret stands at the end with nothing selected.
 */
const state = (text: string): EditedText => ({ text, start: text.length, end: text.length });

describe("the history of a text", () => {
  // Types one more "a" at each given time, in milliseconds, so the text before step n has n
  // letters, counted from 0.
  function typed(...times: readonly number[]): TextEditHistory {
    const history = new TextEditHistory();
    times.forEach((time, index) => {
      history.record(state("a".repeat(index)), state("a".repeat(index + 1)), time);
    });
    return history;
  }
  // Lists the texts that undo shows, latest first; steps of style are undone but not listed.
  const undoAll = (history: TextEditHistory) => {
    const shown: string[] = [];
    while (history.canUndo) {
      const step = history.undo();
      if (step?.kind === "text") shown.push(step.show.text);
    }
    return shown;
  };

  // The second is counted from the step's first key, not from the last one. With gaps of 400 the
  // keys at 0, 400 and 800 join, and 1200 opens a new step whose earlier text is "aaa".
  test("joins what is typed within a second of its beginning", () => {
    expect(undoAll(typed(0, 200, 400, 600, 800))).toEqual([""]);
    expect(undoAll(typed(0, 400, 800, 1200, 1600))).toEqual(["aaa", ""]);
  });

  // Times 2000 apart make 101 separate steps, of which the oldest goes. The long text can be
  // undone while alone, but is dropped once a second step follows; `cutoff` keeps that step apart
  // although both have time 0.
  test("keeps the last hundred steps, and a text of any length while it is the only one", () => {
    expect(undoAll(typed(...Array.from({ length: 101 }, (_, index) => index * 2000)))).toHaveLength(100);
    const history = new TextEditHistory();
    history.record(state(""), state("b".repeat(2_100_000)), 0);
    expect(history.canUndo).toBe(true);
    history.cutoff();
    history.record(state("b"), state("c"), 0);
    expect(undoAll(history)).toEqual(["b"]);
  });

  // "ab" comes only 100 after "a", yet the style step between them keeps the two from joining. The
  // last record arrives while "ab" could still be redone, and must discard it.
  test("a change of style is a step of its own, and a new change ends redo", () => {
    const history = typed(0);
    history.recordStyle({ styles: [] }, { styles: [{ bold: true }] });
    history.record(state("a"), state("ab"), 100);
    expect(history.undo()).toMatchObject({ kind: "text", show: { text: "a" } });
    expect(history.undo()).toEqual({ kind: "style", style: { styles: [] } });
    expect(history.redo()).toEqual({ kind: "style", style: { styles: [{ bold: true }] } });
    history.record(state("a"), state("ac"), 5000);
    expect(history.canRedo).toBe(false);
  });
});

describe("styles of characters", () => {
  const B: RichTextStyle = { bold: true };
  const I: RichTextStyle = { italic: true };
  const _: RichTextStyle = {};
  const LOOK: TextLook = {
    ...{ bold: false, italic: false, underline: false, strikeout: false },
    ...{ colour: "#e02020", size: 12, family: "Times" },
  };

  // Each row gives the text and styles before, the text after, and the styles expected. In "axyb"
  // the new letters take a's bold while b stays plain; at the very start there is no character
  // before, so the first one's style is used.
  test.each([
    ["after a bold character", "ab", [B, _], "axyb", [B, B, B, _]],
    ["at the start", "ab", [B, _], "xab", [B, B, _]],
    ["in place of all", "ab", [I, _], "xyz", [I, I, I]],
    ["into nothing", "", [], "x", [_]],
    ["a deletion", "abcd", [_, B, I, _], "ad", [_, _]],
    ["marks of wrapping are no edit", "a-b", [_, B, I], "a\u2011b", [_, B, I]],
    ["a mark looks like what it follows", "a\u2013b", [_, B, I], "a\u2013\ufeffb", [_, B, B, I]],
    ["marks that go", "a\u2013\ufeffb", [_, B, B, I], "a\u2013b", [_, B, I]],
  ])("follow an edit: %s", (_name, before, styles, after, expected) => {
    expect(mapStylesAcrossEdit(before, styles, after)).toEqual(expected);
  });

  // The first call finds two characters that aren't bold and so turns all on; only when all three
  // are bold does the next call turn them off, leaving empty styles.
  test("a flag turns on for all, then off again", () => {
    const half = [B, _, _];
    const on = toggleStyleFlag(half, 0, 3, "bold", false);
    expect(on).toEqual([B, B, B]);
    expect(toggleStyleFlag(on, 0, 3, "bold", false)).toEqual([_, _, _]);
    // In a bold text, what was made thin becomes bold again by being like the rest.
    expect(toggleStyleFlag([{ bold: false }, _], 0, 2, "bold", true)).toEqual([_, _]);
    expect(toggleStyleFlag([_, _], 0, 1, "bold", true)).toEqual([{ bold: false }, _]);
    // A line that the font draws can't be taken from a part.
    expect(toggleStyleFlag([_, _], 0, 1, "underline", true)).toEqual([_, _]);
  });

  // Size 12.001 is within 0.005 of the font's 12 and capitals in a colour don't matter, so the
  // second call leaves an empty style. "red" and 200 are both refused, which changes nothing. The
  // family is stored as "Courier New" but read back as "Courier".
  test("values that equal the font's are no difference", () => {
    const red = applyStyleValues([_, _], 0, 2, { colour: "#2D6CDF", size: 20, family: "Courier" }, LOOK);
    expect(red[1]).toEqual({ colour: "#2d6cdf", size: 20, family: "Courier New" });
    expect(applyStyleValues(red, 0, 1, { colour: "#E02020", size: 12.001, family: "Times" }, LOOK)[0]).toEqual({});
    expect(applyStyleValues(red, 0, 2, { colour: "red", size: 200 }, LOOK)).toEqual(red);
    expect(selectionLook(red, 0, 2, LOOK)).toMatchObject({ colour: "#2d6cdf", size: 20, family: "Courier" });
    expect(selectionLook(red, 1, 1, LOOK)).toBeNull();
  });

  test("a new font of the whole text wins over its characters", () => {
    const styles = [{ bold: true, underline: true, strike: true, colour: "#00a854" } as const];
    expect(dropStyleOverrides(styles, ["decoration", "colour"])).toEqual([{ bold: true }]);
  });

  // Neighbouring runs differ in style here, since equal ones would come back joined. The 5004
  // units stay below the limit on stored styles.
  test("runs and characters say the same, however long the text is", () => {
    const runs = [{ text: "ab" }, { text: "c\n", bold: true }, { text: "d".repeat(5000) }];
    expect(charStylesToRuns(runs.map(({ text }) => text).join(""), runsToCharStyles(runs))).toEqual(runs);
  });
});

test("an empty last line needs a second break to show", () => {
  expect(["a", "a\n", "a\n\n"].map(doubleFinalBreak)).toEqual(["a", "a\n\n", "a\n\n\n"]);
  expect(["a\r\nb", "a\n\n", "a\u2011b\u2060\u2013\ufeffc"].map(normaliseEditorText)).toEqual([
    "a\nb",
    "a\n",
    "a-b\u00ad\u2013c",
  ]);
});

// With offset 3 the caret counts a, the dash and b, and steps over the new mark to 4. Offset 2
// ends right before the mark and is moved behind it, to 3. When the mark goes, 4 falls back to 3.
test("the caret passes marks that come and go", () => {
  expect(mapCaret("a\u2013b", "a\u2013\ufeffb", 3)).toBe(4);
  expect(mapCaret("a\u2013b", "a\u2013\ufeffb", 2)).toBe(3);
  expect(mapCaret("a\u2013\ufeffb", "a\u2013b", 4)).toBe(3);
});

test("keys", () => {
  const press = { key: "b", code: "KeyB", ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };
  expect([formatKeyFlag(press, false), formatKeyFlag(press, true)]).toEqual(["bold", null]);
  // A Cyrillic letter is no a to z, so the key's place, `KeyI`, decides.
  expect(formatKeyFlag({ ...press, key: "\u0438", code: "KeyI" }, false)).toBe("italic");
  const undo = { ...press, key: "z" };
  expect([undoKey(undo), undoKey({ ...undo, shiftKey: true }), undoKey({ ...undo, key: "y" })]).toEqual([
    "undo",
    "redo",
    "redo",
  ]);
  expect(undoKey({ ...undo, altKey: true })).toBeNull();
});

// 10 points at zoom 0.5 are 5 pixels, below the least 8, so the layout is 8 / 5 = 1.6 times
// larger. The wrap width becomes 100 * 0.5 * 1.6 = 80, while the shown width stays 50 and the
// padding 1. A zoom of NaN acts as 1 and a negative wrap width as 0.
test("small text is laid out large enough and shown shrunk", () => {
  const layout = layoutScale({ fontPt: 10, wrapPt: 100, padPt: 2, zoom: 0.5, minLayoutPx: 8 });
  expect(layout).toEqual({ scale: 1.6, fontPx: 8, wrapPx: 80, shownWidth: 50, padPx: 1 });
  expect(layoutScale({ fontPt: 10, wrapPt: -1, padPt: 2, zoom: Number.NaN, minLayoutPx: 0 })).toMatchObject({
    scale: 1,
    fontPx: 10,
    wrapPx: 0,
  });
});

// "doorframe" fits into 100 but not into 20. A width of 0 gives no reason to break, and a box that
// follows its text may break words even at 100.
test("words break inside only where they are wider than the box", () => {
  const font = { family: "Helvetica", size: 10, colour: { r: 0, g: 0, b: 0, a: 1 } };
  const mode = (autoSize: "none" | "auto", width: number) => wrapBreakMode({ autoSize, font }, "a doorframe", width);
  expect([mode("none", 100), mode("none", 20), mode("none", 0), mode("auto", 100)]).toEqual([
    "normal",
    "break-word",
    "normal",
    "break-word",
  ]);
});

// One line whose width differs between the two ways, 1.2 against 1, is enough to fail the whole
// text. A width that can't be measured fails too, even for an empty text.
test("letters that would move are drawn exactly", () => {
  expect(renderCheck("", "a\n\nb", (line, _font, way) => (way === "auto" && line === "b" ? 1.2 : 1))).toBe(false);
  expect(renderCheck("", "a", () => 1)).toBe(true);
  expect(renderCheck("", "", () => null)).toBe(false);
});

test("the current size stands among the usual ones", () => {
  expect(fontSizeList(13)).toContain(13);
  expect([fontSizeList(12.02), fontSizeList(2000)].map(({ length }) => length)).toEqual([14, 14]);
});

// The first text starts with Latin letters but has ten Hebrew ones against three, so it runs from
// the right. Empty lines at the end don't count, lines of both directions give "auto", and so does
// text without any right-to-left letter.
test.each([
  ["AHU-1 \u05d9\u05d7\u05d9\u05d3\u05ea \u05d0\u05d5\u05d5\u05d9\u05e8", "rtl"], // painted by most letters, not by the first
  ["\u05e7\u05d9\u05e8 reinforced concrete\n\n", "ltr"],
  ["wall\n\u05e7\u05d9\u05e8", "auto"],
  ["wall", "auto"],
])("%j is typed as it will be painted", (text, direction) => expect(typingDirection(text)).toBe(direction));
