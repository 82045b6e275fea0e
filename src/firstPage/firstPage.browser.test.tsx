/*
 * Drives the whole page in a real browser, with mouse and key events sent through the devtools
 * protocol, and judges it by the files it saves and by what it shows. `open` renders a drawing and
 * waits until it is ready, `draw` turns a gesture in page units into input, and `save` catches the
 * PDF before it becomes a download. The tests share `root` and `saved`, so they must run one after
 * the other, and a test that opens a second time has to call `close` first.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, page } from "vitest/browser";
import { FirstPage } from "./FirstPage";

/**
 * Wide enough for ten squares of 100 in a row. The 26 entries of `SQUARES` reach up to y = 300,
 * and the lines of text and the markups of `TEXTS` stand above them, from y = 400.
 */
const SIZE = { width: 1000, height: 700 };
/** A scale of 1:100 for the whole page. */
const SCALE = `/VP [<< /BBox [0 0 ${SIZE.width} ${SIZE.height}] /Measure << /Subtype /RL /R (1:100)
  /X [<< /U (m) /C 0.0352778 >>] /D [<< /U (m) /C 1 >>] /A [<< /U (sq m) /C 1 >>] >> >>]`;

/**
 * In page units, with y counted upwards from the bottom.
 */
type Place = readonly [x: number, y: number];
/** Points of a drag, of clicks one after the other, or of a run of clicks that Enter ends. */
type Gesture = readonly [tool: string, kind: "drag" | "clicks" | "run", ...places: readonly Place[]];

const CORNERS: readonly Place[] = [
  [10, 10],
  [80, 10],
  [80, 70],
  [10, 70],
];
/**
 * Two opposite corners, 70 by 60 apart. At 0.0352778 m per unit the diagonal of 92.2 measures 3.25
 * m and the rectangle of 4200 square units 5.23 sq m.
 */
const BOX = [CORNERS[0], CORNERS[2]];
/**
 * Its two legs are 42.4 and 50 long, 3.26 m together. As an arc through three points it has a
 * radius of 35.4 units, or 1.25 m.
 */
const BOW: readonly Place[] = [
  [10, 10],
  [40, 40],
  [80, 10],
];

/** What is drawn in each square of 100 units, from the left and from the bottom. */
const SQUARES: readonly (readonly Gesture[])[] = [
  [["Highlighter", "drag", [10, 40], [50, 42], [80, 40]]],
  [["Ink", "drag", [10, 10], [30, 60], [50, 20], [80, 60]]],
  [["Rectangle", "drag", ...BOX]],
  [["Ellipse", "drag", ...BOX]],
  [["Arc", "clicks", ...BOW]],
  [["Polygon", "run", ...CORNERS]],
  [["Cloud", "drag", ...BOX]],
  [["Line", "drag", ...BOX]],
  [["Polyline", "run", ...BOW]],
  [["Arrow", "drag", ...BOX]],
  [["Stamp", "drag", ...BOX]],
  [["Length", "drag", ...BOX]],
  [["Polylength", "run", ...BOW]],
  [
    ["Area", "run", ...CORNERS],
    ["Cut out", "drag", [30, 30], [50, 50]],
  ],
  [["Ellipse area", "drag", ...BOX]],
  [["Rectangular area", "drag", ...BOX]],
  [["Perimeter", "run", ...CORNERS]],
  [["Count", "clicks", [40, 40]]],
  [["Volume", "run", ...CORNERS]],
  [
    ["Wall area", "run", ...BOW],
    ["Wall opening", "drag", [20, 60], [40, 80]],
  ],
  [["Arc length", "clicks", ...BOW]],
  [["Slope", "run", ...BOW]],
  [["Angle", "clicks", ...BOW]],
  [["Radius", "clicks", [45, 40], [70, 40]]],
  [["Diameter", "clicks", [45, 40], [70, 40]]],
  [["Mark for redaction", "drag", ...BOX]],
];
/** What is written in as the text of the markup takes more room. */
const TEXTS: readonly (readonly [corner: Place, ...Gesture[]])[] = [
  [
    [300, 400],
    ["Note", "clicks", [30, 50]],
  ],
  [
    [300, 550],
    ["Callout", "clicks", [10, 10], [30, 30], [50, 60]],
  ],
  [
    [650, 400],
    ["Cloud+", "drag", [10, 10], [40, 40]],
    ["Cloud+", "clicks", [60, 80]],
  ],
  [
    [650, 550],
    ["Text", "clicks", [10, 50]],
  ],
];
/** Dragged over text. */
const TEXT_TOOLS = ["Highlight", "Underline", "Strikeout", "Squiggly", "Insert text", "Replace text"];

const createObjectURL = URL.createObjectURL;
let root: Root;
let saved: Blob | null;

beforeEach(async () => {
  await page.viewport(1300, 900);
  vi.spyOn(URL, "createObjectURL").mockImplementation((file) => {
    // Other blobs also get addresses, so only a PDF counts as a save. The real address is still
    // returned, as the page goes on to use it.
    if (file instanceof Blob && file.type === "application/pdf") saved = file;
    return createObjectURL.call(URL, file);
  });
  // Keeps a click on a download link from starting a real download.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
});

afterEach(() => {
  // The page is unmounted while the spies are still in place, and only then are they taken away.
  close();
  vi.restoreAllMocks();
});

async function open(bytes: Uint8Array): Promise<void> {
  const host = document.createElement("div");
  host.id = "root";
  document.body.append(host);
  root = createRoot(host);
  show("plan.pdf", bytes);
  // At first there is no `main` at all, so the optional chain keeps the wait going until React has
  // rendered it and the drawing is ready.
  await vi.waitUntil(() => document.querySelector("main")?.ariaBusy === "false", 20_000);
}

function show(name: string, bytes: Uint8Array): void {
  // Rendering into the same root again hands a new drawing to the page that is already there,
  // which is how one drawing comes to replace another. The empty token says that there is no file
  // to save back to.
  root.render(<FirstPage drawing={Promise.resolve({ token: "", name, bytes })} />);
}

function close(): void {
  root.unmount();
  document.getElementById("root")?.remove();
}

const control = (label: string) => document.querySelector<HTMLButtonElement>(`[aria-label="${label}"]`)!;

async function clickToTheEnd(label: string): Promise<void> {
  // The button is looked up anew in each round, and the loop ends only when it is disabled.
  while (!control(label).disabled) {
    control(label).click();
    await Promise.resolve(); // the page shows the new state
  }
}

async function save(): Promise<Uint8Array> {
  // Without this the wait below would be content with the file of an earlier save.
  saved = null;
  control("Save").click();
  await vi.waitUntil(() => saved, 10_000);
  return new Uint8Array(await saved!.arrayBuffer());
}

async function markupsIn(bytes: Uint8Array): Promise<readonly Annotation[]> {
  const { xfdf } = await readPdfAnnotations(bytes);
  // A file without markups may give no XFDF, which counts as an empty list.
  return xfdf ? readXfdf(xfdf).annotations : [];
}

/** From a place on the page to one in the browser's window, in which the test runs in a scaled frame. */
function inWindow([x, y]: Place): { readonly x: number; readonly y: number } {
  // Protocol events count from the top window, not from the test's frame. Without a frame the
  // scale is 1 and nothing shifts. With a frame 650 wide on the screen and 1300 inside, the scale
  // is 0.5, so a place 600 from the frame's inner edge lies 300 from its outer one.
  const frame = window.frameElement?.getBoundingClientRect() ?? { left: 0, top: 0, width: innerWidth };
  const scale = frame.width / innerWidth;
  // Measured for each event, since the page may have scrolled or changed its size in between.
  const shown = document.querySelector(".page")!.getBoundingClientRect();
  return {
    x: frame.left + (shown.left + (x / SIZE.width) * shown.width) * scale,
    y: frame.top + (shown.bottom - (y / SIZE.height) * shown.height) * scale,
  };
}

async function drag(places: readonly Place[]): Promise<void> {
  const mouse = (type: "mousePressed" | "mouseMoved" | "mouseReleased", place: Place) => {
    // A bit mask of the buttons held down: 1 is the left one, and none is held any more on
    // release.
    const buttons = type === "mouseReleased" ? 0 : 1;
    return cdp().send("Input.dispatchMouseEvent", { type, ...inWindow(place), button: "left", buttons, clickCount: 1 });
  };
  await mouse("mousePressed", places[0]);
  // A single place gives no moves, so the press and the release there make a plain click.
  for (const place of places.slice(1)) await mouse("mouseMoved", place);
  await mouse("mouseReleased", places[places.length - 1]);
}

async function draw([tool, kind, ...places]: Gesture, [left, bottom]: Place): Promise<void> {
  control(tool).click();
  // Gestures are written relative to their square: [10, 10] in the square at [300, 100] becomes
  // [310, 110].
  const points = places.map(([x, y]): Place => [left + x, bottom + y]);
  if (kind === "drag") await drag(points);
  else for (const point of points) await drag([point]);
  // These tools take any number of points, so Enter has to say which was the last.
  if (kind === "run") {
    for (const type of ["keyDown", "keyUp"] as const)
      await cdp().send("Input.dispatchKeyEvent", { type, key: "Enter" });
  }
}

/** Without the texts that reading notes for writing them back alike, and whatever order they are stacked in. */
function comparable(markups: readonly Annotation[]): object {
  // Keyed by id, since `toEqual` ignores the order of an object's keys but not that of an array.
  return Object.fromEntries(markups.map((markup) => [markup.id, { ...markup, extras: null }]));
}

test("a markup of every kind is drawn, undone, done again, saved and opened", { timeout: 90_000 }, async () => {
  // Six lines of text, with baselines from 400 to 600.
  const lineOf = (index: number) => 400 + 40 * index;
  const lines = TEXT_TOOLS.map((tool, index) => `BT /F1 20 Tf 40 ${lineOf(index)} Td (${tool} here) Tj ET`);
  await open(testDrawing([lines.join("\n")], { ...SIZE, pageEntries: SCALE }));

  for (const [index, tool] of TEXT_TOOLS.entries()) {
    // A little above the baseline, so that the drag runs through the letters.
    const y = lineOf(index) + 5;
    await draw([tool, "drag", [42, y], [120, y]], [0, 0]);
    await vi.waitUntil(() => !control("Undo").disabled); // the page's text is read the first time
  }
  for (const [index, gestures] of SQUARES.entries()) {
    // Entry 13, the area with its cut-out, goes to [300, 100].
    const corner: Place = [100 * (index % 10), 100 * Math.floor(index / 10)];
    for (const gesture of gestures) await draw(gesture, corner);
  }
  for (const [corner, ...gestures] of TEXTS) {
    for (const gesture of gestures) await draw(gesture, corner);
    const field = control("Text of the markup");
    // The protocol types into whatever has the focus, so the text would be lost if it were sent
    // sooner.
    await vi.waitUntil(() => document.activeElement === field);
    await cdp().send("Input.insertText", { text: `About ${corner}` });
  }

  const drawn = await save();
  const markups = await markupsIn(drawn);
  // One gesture can leave two markups: replacing text gives a caret and a strikeout, and a cloud
  // with text a free text and a square. Areas follow from the gestures: the cut-out takes 400 of
  // 4200 square units, which leaves 3800, or 4.73 sq m. The opening takes 0.50 from the wall's
  // 3.26 sq m, which leaves 2.76.
  expect(markups.map(({ type, toolName, contents }) => [type, toolName, contents].join(" "))).toMatchInlineSnapshot(`
    [
      "highlight highlight ",
      "underline underline ",
      "strikeout strikeout ",
      "squiggly squiggly ",
      "caret insert-text ",
      "caret replace-text ",
      "strikeout replace-text ",
      "ink highlighter ",
      "ink freehand ",
      "square rectangle ",
      "circle ellipse ",
      "arc arc ",
      "polygon polygon ",
      "polygon cloud ",
      "line line ",
      "polyline polyline ",
      "line arrow ",
      "stamp stamp ",
      "line distance 3.25 m",
      "polyline perimeter 3.26 m",
      "polygon area 4.73 sq m",
      "circle ellipse-area 4.11 sq m",
      "polygon rectangle-area 5.23 sq m",
      "polygon closed-perimeter 9.17 m",
      "text count ",
      "polygon volume 5.23 cu m",
      "polyline wall 2.76 sq m net, 3.26 sq m gross",
      "arc arc-measure Length: 3.56 m
    Radius: 1.25 m
    Angle: 163.74°",
      "polyline slope 30.67%",
      "polyline angle 98.1°",
      "circle radius R 0.88 m",
      "circle diameter Ø 1.76 m",
      "text note About 300,400",
      "freetext callout About 300,550",
      "freetext cloud-plus About 650,400",
      "square cloud-plus ",
      "freetext freetext About 650,550",
      "redact redact ",
    ]
  `);

  await clickToTheEnd("Undo");
  expect(await markupsIn(await save())).toEqual([]);
  // Doing it all again must bring back the same ids too, as the markups are compared by them.
  await clickToTheEnd("Redo");
  expect(comparable(await markupsIn(await save()))).toEqual(comparable(markups));

  close();
  // Opens the file saved before the undoing, so this round also passes through reading the markups
  // from a PDF and writing them again.
  await open(drawn);
  expect(comparable(await markupsIn(await save()))).toEqual(comparable(markups));
});

test("another drawing takes the place of the first, unless it can't be opened or markups would be lost", async () => {
  const pages = () => document.querySelector("div > output")?.textContent;
  const message = (text: string) =>
    vi.waitUntil(() => document.querySelector(".message")?.textContent?.includes(text), 10_000);
  await open(testDrawing([""], SIZE));
  // 99 zero bytes are no PDF, so the page has to keep the drawing that it shows.
  show("broken.pdf", new Uint8Array(99));
  await message("broken.pdf could not be opened");
  expect(pages()).toBe("1 / 1");

  // Gives the first drawing a change that isn't saved, without which no question would be asked.
  await draw(["Rectangle", "drag", ...BOX], [0, 0]);
  const answer = async (button: string) => {
    // The next drawing has two pages, so the page count tells which of the two is shown.
    show("next.pdf", testDrawing(["", ""], SIZE));
    await message("plan.pdf has markups that are not saved.");
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === button)!.click();
  };
  await answer("Cancel");
  // While the question stands there can be a second drawing beside the first. After cancelling,
  // only one may be left.
  await vi.waitUntil(() => document.querySelectorAll("main > div").length === 1);
  expect([pages(), control("Undo").disabled]).toEqual(["1 / 1", false]);
  await answer("Discard them");
  await vi.waitUntil(() => pages() === "1 / 2", 10_000);
  // The new drawing starts without anything to undo, and the old one is gone from the page.
  expect([document.querySelectorAll("main > div").length, control("Undo").disabled]).toEqual([1, true]);
});

test("text is selected by dragging and by clicks, and copied", async () => {
  await open(testDrawing(["BT /F1 20 Tf 40 400 Td (Air handling unit) Tj ET"], SIZE));
  // A made-up copy event with its own clipboard data: the page's handler fills it during the
  // dispatch, so it can be read at once. With nothing selected it stays empty.
  const copied = () => {
    const clipboardData = new DataTransfer();
    window.dispatchEvent(new ClipboardEvent("copy", { clipboardData }));
    return clipboardData.getData("text/plain");
  };
  const select = (expected: string, ...places: Place[]) =>
    vi.waitFor(async () => {
      // Drags again on each try, since the first drags may come before the page's text has been
      // read.
      await drag(places);
      expect(copied()).toBe(expected);
    }, 10_000);
  await select("Air handling unit", [41, 405], [100, 405], [300, 405]);
  await drag([
    [41, 405],
    [300, 405],
  ]); // at once, yet no double click
  expect(copied()).toBe("Air handling unit");
  // A click on an empty part of the page takes the selection away.
  await select("", [500, 100]);
  // Both clicks are sent with a `clickCount` of 1, so the page has to recognise the double click
  // by itself. It selects the word under the pointer.
  await drag([[90, 405]]);
  await drag([[90, 405]]);
  expect(copied()).toBe("handling");
});

test("text is found in the chosen way, and its places are gone through in both directions", async () => {
  await open(testDrawing(["BT /F1 20 Tf 40 400 Td (Pump pumps PUMP 12) Tj ET"], SIZE));
  // The protocol takes modifiers as a bit mask, with 2 for Control and 8 for Shift.
  const key = async (key: string, modifiers = 0) => {
    for (const type of ["keyDown", "keyUp"] as const)
      await cdp().send("Input.dispatchKeyEvent", { type, key, modifiers });
  };
  const status = (expected: string) =>
    vi.waitUntil(() => document.querySelector("search output")?.textContent === expected, 10_000);
  const choose = (label: string) =>
    [...document.querySelectorAll("search label")]
      .find(({ textContent }) => textContent === label)!
      .querySelector("input")!
      .click();
  // In this test `control` is a number and hides the helper of that name.
  const [control, shift] = [2, 8];

  await key("f", control);
  await cdp().send("Input.insertText", { text: "pump" });
  await key("Enter");
  // Case is ignored and parts of words count, so "Pump", "pumps" and "PUMP" all match.
  await status("1 of 3");
  // Going back from the first hit wraps around: index -1 plus 3 hits gives 2, the last one.
  await key("Enter", shift);
  await status("3 of 3");
  // A changed option searches anew without Enter. "pumps" drops out, as the match is only part of
  // it.
  choose("Whole words only");
  await status("1 of 2");
  // The only lower-case "pump" is inside "pumps", which is not a whole word.
  choose("Match case");
  await status("No results");
  choose("Match case");
  choose("Regex");
  await key("f", control);
  // Matches "P 12", but that begins in the middle of "PUMP", so nothing is found until whole words
  // are switched off.
  await cdp().send("Input.insertText", { text: "p \\d+" });
  await key("Enter");
  await status("No results");
  choose("Whole words only");
  await status("1 of 1");
  // A group that is never closed makes the pattern invalid, whatever stands before it in the
  // field.
  await cdp().send("Input.insertText", { text: "(" });
  await key("Enter");
  await vi.waitUntil(() => document.querySelector(".message")?.textContent?.includes("not a valid regular expression"));
  await key("Escape");
  // The output has to be there and be empty: a missing one would give undefined, and the wait
  // would time out.
  await status("");
  expect(document.activeElement).toBe(document.querySelector("main > div > div"));
});

test("fields of a form show what they hold, also on a turned page", async () => {
  const pageEntries = "/Rotate 90 /Annots [100 0 R]";
  const field = "/Subtype /Widget /FT /Tx /T (Sheet) /V (A-101) /Rect [100 200 300 260] /F 4 /AP << /N 101 0 R >>";
  const more = (file: TestFile) => {
    // The form's box of 200 by 60 is as big as the field's rectangle, so its red fill covers the
    // field exactly.
    file.object(100, `<< /Type /Annot ${field} >>`);
    file.stream(101, "/Type /XObject /Subtype /Form /BBox [0 0 200 60]", "1 0 0 rg 0 0 200 60 re f");
  };
  await open(testDrawing([""], { ...SIZE, pageEntries, more }));
  const picture = await vi.waitUntil(() => document.querySelector(".page div canvas"), 10_000);
  const page = document.querySelector(".page")!.getBoundingClientRect();
  const { left, top, right, bottom } = picture.getBoundingClientRect();
  // Turned by 90 degrees, the page is as wide as it was high, so its width on the screen stands
  // for 700 units.
  const unit = page.width / SIZE.height;
  const edges = [left - page.left, top - page.top, right - page.left, bottom - page.top];
  // After a clockwise quarter turn, y runs from left to right and x from top to bottom. The
  // rectangle from [100, 200] to [300, 260] therefore has its left edge at 200, top at 100, right
  // at 260 and bottom at 300.
  expect(edges.map((edge) => Math.round(edge / unit))).toEqual([200, 100, 260, 300]);
});
