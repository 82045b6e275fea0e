/*
 * Plays several people who share one folder while their files store the same sheet differently. A
 * reviewer holds a drawing and its FolderPlaces; payloads written by one are read by another, and
 * what one tells is handed on as JSON, as it would stand in a saved file. The recurring check is
 * that a markup nobody changed comes back as exactly the same text, whatever sheet it was carried
 * over in between.
 */
import { markupOnNewSheets } from "@app/drawings/drafts/pageWays";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { sampleMarkups, sampleTexts } from "@quorvel/annotations/pdf/testMarkups";
import { sampleMeasures } from "@quorvel/annotations/pdf/testMeasures";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectCentre, rectFromCoords, rectWidth } from "@quorvel/core/geometry/rect";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import { markupIn } from "../markupText";
import { FolderPlaces, readSheetPlaces, savedPlaces, withNumbersOf } from "./folderPlaces";
import { readIssues, savedIssues } from "./sheetIssues";

const samePage = (page: number) => page;

/**
 * Builds a one-page PDF. The sheet's entries stand on the page tree's node, from which the page
 * inherits them; the content only makes files of equal shape differ. It has to be ASCII, as
 * /Length counts characters.
 */
function plan(sheet: string, content = ""): Uint8Array {
  const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Kids [3 0 R] /Count 1 ${sheet} >>`);
  file.object(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R >>");
  file.object(4, `<< /Length ${content.length} >>\nstream\n${content}\nendstream`);
  return file.table([...file.offsets.keys()], "/Size 5 /Root 1 0 R").bytes();
}

/**
 * With bytes given, the sheet is not used. Tests assign drawing.bytes and then call settle, which
 * notices the change because it is another array.
 */
async function reviewer(sheet: string, told: string[] = [], bytes = plan(sheet)) {
  const drawing = { bytes, file: null, pageIds: ["page"] };
  const places = new FolderPlaces();
  // Looking comes first: settling compares the told places with the pages that look has found.
  const settle = async () => {
    await places.look(drawing);
    const files = told.map((text) => JSON.parse(text));
    places.settle(
      files.map(({ places, issues }) => ({ places: readSheetPlaces(places), issues: readIssues(issues) })),
      samePage,
      1,
    );
  };
  await settle();
  const read = (payload: string) => places.placed(markupIn(payload)!, payload);
  // Asks for a new writer each time, since a writer keeps the ways that held when it was made and
  // would miss a later settle.
  const write = (markup: Annotation) => places.writer(samePage)(markup)!;
  const tell = () =>
    JSON.stringify({ places: savedPlaces(places.told.places), issues: JSON.parse(savedIssues(places.told.issues)) });
  return { places, read, write, settle, drawing, tell };
}

/**
 * Turned by 90 degrees, 500 by 800 is seen as 800 by 500, the same size as UPRIGHT, whose origin
 * lies at 100, 200. The boxes repeat the MediaBox and must be changed along with it.
 */
const TURNED = {
  sheet: "/MediaBox [0 0 500 800] /Rotate 90",
  box: rectFromCoords(0, 0, 500, 800),
  rotation: 90,
} as const;
const UPRIGHT = { sheet: "/MediaBox [100 200 900 700]", box: rectFromCoords(100, 200, 900, 700), rotation: 0 } as const;

const spaceOf = ({ box, rotation }: typeof TURNED | typeof UPRIGHT): ReaderSpace =>
  readerSpace({ cropBox: box, rotation, userUnit: 1 });
/**
 * The centre as a reader sees it, which can be compared between sheets that are stored
 * differently.
 */
const seenAt = ({ rect }: Annotation, { fromPage }: ReaderSpace) => transformPoint(fromPage, rectCentre(rect));

test("who has a sheet as another program stores its next issue shares its markups with those who don't", async () => {
  const ann = await reviewer(TURNED.sheet);
  const ben = await reviewer(UPRIGHT.sheet, [ann.tell()]);
  // Ben takes over the place Ann told instead of telling that of his own sheet.
  expect(ben.tell()).toBe(ann.tell());
  const markups = [...sampleMarkups(), ...sampleTexts(0), ...sampleMeasures(0)].filter(
    ({ type, page }) => type !== "unknown" && page === 0,
  );
  // Keeps the loop below from passing with hardly any samples.
  expect(markups.length).toBeGreaterThan(20);
  for (const markup of markups) {
    const payload = ann.write(markup);
    const there = ben.read(payload);
    const [seen, seenThere] = [seenAt(markup, spaceOf(TURNED)), seenAt(there, spaceOf(UPRIGHT))];
    if (markup.type !== "text") {
      expect(seenThere.x, markup.id).toBeCloseTo(seen.x, 0);
      expect(seenThere.y, markup.id).toBeCloseTo(seen.y, 0);
    }
    // Else it would count as changed by whoever only has it on another sheet.
    expect(ben.write(there), markup.id).toBe(payload);
  }
  const [markup] = markups;
  const payload = ann.write(markup);
  ann.drawing.bytes = plan(UPRIGHT.sheet); // she puts the next issue in its place
  await ann.settle();
  // Ann's places still tell the turned sheet, so her new upright page has to be carried back to
  // it.
  expect(ann.write(ben.read(payload))).toBe(payload);
});

test("whoever replaces a sheet by a half-size print has the others see everything where it was", async () => {
  const sheet = "/MediaBox [0 0 800 500]";
  const [ann, ben] = [await reviewer(sheet), await reviewer(sheet)];
  const wall = sampleMeasures(0).find(({ type, page }) => type === "line" && page === 0)!;
  const payload = ann.write(wall);
  expect(ben.write(ben.read(payload))).toBe(payload);
  const small = { ...ben.drawing, bytes: plan("/MediaBox [0 0 400 250]", "half as large") };
  const print = { way: [0.5, 0, 0, 0.5, 0, 0], print: 0.5 } as const;
  // Has to come before the bytes are swapped. The copy keeps the old ones, as ben.drawing itself
  // is changed right after.
  ben.places.replaced({ ...ben.drawing }, small, new Map([[0, print]]));
  const { bytes } = ben.drawing;
  ben.drawing.bytes = small.bytes;
  await ben.settle();
  // The wall is moved to the small sheet by hand, as the drawing would hold it, and must be
  // doubled again on its way to the folder.
  expect(ben.write(markupOnNewSheets(wall, new Map([[0, print]])))).toBe(payload);

  // Another one opens the file that he has saved.
  expect(ben.places.isUntold([])).toBe(true); // so he needs a file, even if he has drawn nothing
  const carl = await reviewer("", [ben.tell()], small.bytes);
  expect(carl.places.isUntold([ben.places.told])).toBe(false);
  const there = carl.read(payload);
  const worldOf = ({ measure }: Annotation) => measure!.settings.scale.world.value;
  // On paper of half the size a millimetre stands for twice as much, so the measured label stays
  // the same.
  expect([there.measure?.label, worldOf(there) / worldOf(wall)]).toEqual([wall.measure?.label, 2]);
  expect(rectWidth(there.rect) / rectWidth(wall.rect)).toBeCloseTo(0.5);
  expect(carl.write(there)).toBe(payload);
  const viewport = { id: "v", page: 0, name: "Detail", box: [100, 100, 300, 200], scale: "1 mm = 20 mm" };
  const viewportThere = carl.places.viewportToDrawing(viewport, 0);
  // Coordinates are halved, 300 to 150, while the scale's world side doubles, 20 mm to 40 mm.
  expect(viewportThere).toEqual({ ...viewport, box: [50, 50, 150, 100], scale: "1 mm = 40 mm" });
  expect(carl.places.viewportsToFolder([viewportThere])).toEqual([viewport]);
  const scale = carl.places.scaleToDrawing(customScale(1, "mm", 50, "mm"), 0)!;
  // Scales are keyed by page numbers from 1, so key 1 finds the way of page 0.
  const [told] = Object.values(carl.places.scalesToFolder(Object.fromEntries([[1, scale]])));
  expect([scale.label, told?.label]).toEqual(["1:100", "1:50"]);

  ben.drawing.bytes = bytes; // he undoes it
  await ben.settle();
  // If the half-size way outlived the undoing, the wall would be written twice as large.
  expect(ben.write(wall)).toBe(payload);
  // A square page can't be an 800 by 500 sheet turned or resized, so the place is only guessed.
  expect((await reviewer("/MediaBox [0 0 400 400]", [ann.tell()])).places.unsure).toEqual([0]);
});

test("only the issue counts that lies there in the end, however often somebody replaces a sheet", async () => {
  const sheet = "/MediaBox [0 0 800 500]";
  const ben = await reviewer(sheet);
  const wall = sampleMeasures(0).find(({ type, page }) => type === "line" && page === 0)!;
  const payload = ben.write(wall);
  // Doesn't settle, so that several replacements can pile up before the pages are looked at again.
  const replace = (content: string, ways: Parameters<FolderPlaces["replaced"]>[2]) => {
    const to = { ...ben.drawing, bytes: plan(sheet, content) };
    ben.places.replaced({ ...ben.drawing }, to, ways);
    ben.drawing.bytes = to.bytes;
  };
  const moved = new Map([[0, { way: [1, 0, 0, 1, 20, 10], print: 1 }]] as const);
  replace("moved", moved);
  await ben.settle();
  replace("", new Map()); // he undoes it
  // This file arrives without a call of replaced; the move that was undone must not be applied to
  // it.
  ben.drawing.bytes = plan(sheet, "another one");
  await ben.settle();
  expect(ben.write(wall)).toBe(payload);

  replace("moved again", moved);
  const guess = { way: [0.5, 0, 0, 0.5, 0, 0], print: 0.5, isGuess: true } as const;
  replace("without texts", new Map([[0, guess]]));
  await ben.settle();
  // Both ways add up: x = 100 moves to 120 and is then halved to 60. The writer has to undo them
  // together, though no settle came between.
  const there = markupOnNewSheets(markupOnNewSheets(wall, moved), new Map([[0, guess]]));
  expect(ben.write(there)).toBe(payload);
  // One guess makes the whole way a guess, also for somebody who learns of it only from Ben's
  // file.
  expect((await reviewer("", [ben.tell()], ben.drawing.bytes)).places.unsure).toEqual([0]);
});

test("a markup that nobody changed reads the same, though two of its numbers are almost one", () => {
  // Both numbers round to 0.352778, so a lookup by rounded value would give the first one the
  // digits of the second.
  const text = '<square rect="0.35277777,1,0.35277779,2"/>';
  expect(withNumbersOf(text, text)).toBe(text);
});
