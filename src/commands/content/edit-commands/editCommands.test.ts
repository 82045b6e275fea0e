/*
 * Checks the rules for fonts, column boxes, picture placement and snip sizes with numbers small
 * enough to work out by hand. The last test differs: it goes through pageEditStore, which
 * openTextEditor writes to, and so has to reset it for each case.
 */
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { defaultTextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { expect, test } from "vitest";
import { snipExportScale } from "../picture-and-snip/areaPictures";
import { pictureFileName, uprightPicture } from "../picture-and-snip/pictureFiles";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { openTextEditor } from "./textEditor";
import { latinFaceFile } from "./textFaces";
import {
  boxToSheetEdge,
  boxWithRoom,
  cjkRegionForLanguage,
  newBoxColumnHeight,
  verticalTextRefusal,
} from "./verticalBoxes";

test.each([
  ["Helvetica", "Roboto-400.ttf"],
  ["Times-BoldItalic", "Caladea-700i.ttf"],
  ["Courier-Oblique", "RobotoMono-400i.ttf"],
])("text in %s takes further letters from %s", (font, file) => expect(latinFaceFile(font)).toBe(file));

test("columns are as long as the box that was drawn for them", () => {
  const box = (width: number, height: number) => ({ x1: 0, y1: 0, x2: width, y2: height });
  // Of the three boxes only 60 by 90 is taller than wide, so it alone gives a column height; null
  // means that the box sets none.
  const heights = [box(200, 40), box(60, 90), box(60, 20)].map((drawn) => newBoxColumnHeight(drawn, 12));
  expect(heights).toEqual([null, 90, null]);
  // With a turn of 270 the sides swap, so the width of 90 is the height the reader sees.
  expect(newBoxColumnHeight(box(90, 60), 12, 270)).toBe(90);
  expect(["zh-HK", "zh", "ko-KR", "en"].map(cjkRegionForLanguage)).toEqual(["tc", "sc", "kr", "jp"]);
  // One character over the limit is enough to be refused, whereas the next text is short and
  // refused for its script.
  expect(verticalTextRefusal("字".repeat(100_001))).toContain("(100,001 characters, the most is 100,000)");
  expect(verticalTextRefusal("שלום")).toMatch(/^Vertical text takes Chinese/);
});

test("new text ends on the sheet, wherever somebody clicked", () => {
  // The quarter turn swaps the sides and the user unit doubles them: 300 becomes 600 wide, 400
  // becomes 800 high.
  const sheet = readerSpace(makePageGeometry(0, { x1: 0, y1: 0, x2: 400, y2: 300 }, { rotation: 90, userUnit: 2 }));
  const near = (value: number) => expect.closeTo(value);
  // The reader sees it 600 wide and 800 high, and y1 as the left side.
  const clicked = { x1: 100, y1: 280, x2: 120, y2: 380 };
  // From y1 at 280 only 20 units are left before the edge at 300. Room for 50 moves the box back
  // by 30; room for 20 just fits, so the same object comes back; 900 is more than the sheet has,
  // so the box stops at 0.
  expect(boxWithRoom(sheet, clicked, 50)).toEqual({ x1: near(100), y1: near(250), x2: near(120), y2: near(350) });
  expect(boxWithRoom(sheet, clicked, 20)).toBe(clicked);
  expect(boxWithRoom(sheet, clicked, 900).y1).toBeCloseTo(0);
  const lines = (text: string) => boxToSheetEdge(sheet, clicked, text, { ...defaultTextStyle, size: 9 });
  expect(lines("a up")).toMatchObject({ y1: near(280), y2: near(295.5) });
  // The longer text doesn't fit between 280 and 295.5, so its start moves back while its end stays
  // put.
  const long = lines("a door between");
  expect([long.y1 < 265, long.y1 > 250, long.y2]).toEqual([true, true, near(295.5)]);
});

test("pictures stand upright on turned sheets", () => {
  const box = { x1: 0, y1: 0, x2: 100, y2: 100 };
  const wide = { width: 200, height: 100 };
  // A picture twice as wide as high becomes 100 by 50 and is centred by (100 - 50) / 2 = 25. In
  // the turned case x runs from 75 down to 25.
  expect(uprightPicture(box, wide, 0)).toEqual([100, 0, 0, 50, 0, 25]);
  expect(uprightPicture(box, wide, 90)).toEqual([0, 100, -50, 0, 75, 0]);
  // Page and image are counted from 0 but named from 1.
  expect(pictureFileName("A/1: plan?.pdf", 1, 0, "png")).toBe("A 1 plan - sheet 2 - image 1.png");
});

test("a snip is as fine as asked, up to what a picture can hold", () => {
  const small = { x1: 0, y1: 0, x2: 100, y2: 50 };
  expect([snipExportScale("2x", small, 1.5), snipExportScale("dpi300", small, 1)]).toEqual([3, 300 / 72]);
  const wall = { x1: 0, y1: 0, x2: 20_000, y2: 100 };
  // At 300 / 72 the wall would be some 83,333 pixels wide, so the longest side sets the limit.
  expect(snipExportScale("dpi300", wall, 1) * 20_000).toBeCloseTo(16_384);
  const sheet = { x1: 0, y1: 0, x2: 5000, y2: 4000 };
  // Here the area sets it: 40,000,000 / 20,000,000 is 2, a scale of about 1.41, and 7,071 pixels
  // of width stay below the other limit.
  expect(snipExportScale("dpi300", sheet, 1) ** 2 * 5000 * 4000).toBeCloseTo(40_000_000);
});

test("a scan whose words were recognised one by one opens the text field", () => {
  const isEditing = (text: string, invisible: boolean) => {
    const bounds = { x1: 0, y1: 0, x2: 9, y2: 9 };
    pageEditStore.set({ editing: null });
    openTextEditor(0, { runs: [{ text, invisible }], bounds } as unknown as TextBlock);
    return pageEditStore.get().editing !== null;
  };
  // The trailing space doesn't make "Hall " two words. Two words in one invisible run keep the
  // field shut, but the same text opens it when visible.
  expect([isEditing("Hall ", true), isEditing("Main hall", true), isEditing("Main hall", false)]).toEqual([
    true,
    false,
    true,
  ]);
});
