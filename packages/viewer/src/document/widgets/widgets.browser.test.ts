/*
 * Checks what is read and drawn of widgets, links and films against small PDFs built in each test,
 * with the real renderer and real canvases. The helper `open` turns bytes into the document that
 * the tested functions expect, and notes it for closing after the test. The renderer library and
 * its worker are loaded once and shared, while each opened document has a widget state of its own,
 * so no cached picture passes from one test to the next. Drawn results are judged by the colour of
 * single pixels, described ones by their records.
 */
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { MemoryRangeSource } from "@quorvel/pdf/files/byte-ranges/memoryRangeSource";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { buttonDrawing, GREEN_FORM, ICON, YELLOW_FORM } from "../../widget-looks/testButtons";
import { DocumentFile } from "../opening/documentFile";
import { loadRenderer } from "../renderer/loadRenderer";
import type { MainWorker, RendererDocument, RendererLibrary } from "../renderer/rendererLibrary";
import { calculationOrder } from "./fieldNames";
import { fixedLooks } from "./fixedLooks";
import { markupAppearance } from "./markupAppearance";
import { widgets } from "./pageWidgets";
import { buttonAppearances, widgetAppearances } from "./widgetAppearances";
import type { WidgetDocument } from "./widgetDocument";
import type { AppearancePicture } from "./widgetRecords";
import { WidgetState } from "./widgetState";

let library: RendererLibrary;
/** Shared, since each takes a while to start. */
let worker: MainWorker;
const opened: { destroy(): Promise<unknown> }[] = [];

beforeAll(async () => {
  library = await loadRenderer();
  worker = new library.PDFWorker();
});

afterAll(() => worker.destroy());

// The splice empties the list as it hands it over, so a document isn't destroyed again after the
// next test. The shared worker outlives them all.
afterEach(async () => {
  await Promise.all(opened.splice(0).map((document) => document.destroy()));
});

interface TestDocument extends WidgetDocument {
  /** Renderer documents derived from this one. */
  readonly derived: RendererDocument[];
}

/**
 * With `byRanges` the file gets no parsed objects and no bytes, only a source to read ranges from,
 * so the code under test has to take its other path. The remaining options replace members of the
 * finished document.
 */
async function open(
  bytes: Uint8Array,
  { byRanges = false, ...changes }: Partial<WidgetDocument> & { byRanges?: boolean } = {},
): Promise<TestDocument> {
  // Each load gets a copy, since the renderer may transfer the buffer to its worker, which would
  // leave the original empty for the file, the range source and later loads.
  const load = (data: Uint8Array) =>
    library.getDocument({ worker, data: data.slice(), standardFontDataUrl: "/standard_fonts/" }).promise;
  const rendererDocument = await load(bytes);
  const derived: RendererDocument[] = [];
  const derive = async (changed: Uint8Array) => {
    const document = await load(changed);
    derived.push(document);
    return document;
  };
  const source = new MemoryRangeSource(bytes);
  const ranged = { length: source.length, read: async (start: number, end: number) => source.read(start, end)! };
  const file = byRanges
    ? new DocumentFile(null, null, { derive, ranged })
    : new DocumentFile(PdfObjects.open(bytes), bytes, { derive });
  // The renderer counts pages from 1, while the document's functions count from 0.
  const pages = await Promise.all(
    Array.from({ length: rendererDocument.numPages }, (_, i) => rendererDocument.getPage(i + 1)),
  );
  const widgetState = new WidgetState();
  // The widget state goes first, as it closes the documents derived for drawing, and the document
  // that they came from follows.
  opened.push({ destroy: () => widgetState.destroy().then(() => rendererDocument.loadingTask.destroy()) });
  return {
    destroyed: false,
    rendererDocument,
    file,
    reportScripts: true,
    optionalContentConfig: null,
    geometry: pages.map(({ view: [x1, y1, x2, y2] }, i) => makePageGeometry(i, { x1, y1, x2, y2 })),
    sourceMap: null,
    widgetState,
    readPage: async (page) => pages[page] ?? null,
    unlessClosed: (step) => step,
    derived,
    ...changes,
  };
}

/** Which of red, green and blue shine at a point: "110" is yellow. */
function pixel({ canvas }: AppearancePicture, x: number, y: number): string {
  const [r, g, b, a] = canvas.getContext("2d")!.getImageData(x, y, 1, 1).data;
  // A channel counts as lit from 128 on, so slight differences in colour don't matter: 250, 240,
  // 10 gives "110". Transparent pixels are told apart from black, which would be "000".
  return a === 0 ? "clear" : [r, g, b].map((channel) => Math.round(channel / 255)).join("");
}

/**
 * In a PDF button field, flag 65536 marks a push button. Without it and the radio flag, the field
 * would be a check box.
 */
const PUSH = "/FT /Btn /Ff 65536";

test("describes widgets by what the renderer and the file's objects tell", async () => {
  // The first two widgets are kids of field 200 and have no name, value or options of their own,
  // so those must come from the parent. Its flags, 49152, are 32768 for radio buttons and 16384
  // for a group in which one stays chosen. The 131072 of the last field makes it a dropdown.
  const document = await open(
    buttonDrawing(
      [
        `/Parent 200 0 R /Rect [10 10 30 30] /AS /Off /AP << /N << /0 ${GREEN_FORM} 0 R /Off ${YELLOW_FORM} 0 R >> >>`,
        `/Parent 200 0 R /Rect [40 10 60 30] /AS /1 /AP << /N << /1 ${GREEN_FORM} 0 R /Off ${GREEN_FORM} 0 R >> >>
          /MK << /CA (4) /BC [1 0 0] >> /BS << /W 2 >>`,
        `/FT /Tx /T (note) /TU (Say it) /V (abc) /MaxLen 9 /Q 2 /DA (/Helv 8 Tf 0 0 1 rg) /Rect [90 40 10 60]`,
        `${PUSH} /T (go) /Rect [100 10 140 30] /AP << /N ${GREEN_FORM} 0 R /R ${YELLOW_FORM} 0 R >>
          /MK << /CA (Go) /RC (Over) /R 90 /BG [1 1 0] >>`,
        "/FT /Ch /Ff 131072 /T (list) /Opt [[(a) (Ash)] (Oak)] /V (a) /I [1] /Rect [100 40 140 60]",
      ],
      {
        fields: "[200 0 R 102 0 R 103 0 R 104 0 R]",
        objects: { 200: "<< /FT /Btn /Ff 49152 /T (tree) /V /1 /Opt [(Ash) (Oak)] /Kids [100 0 R 101 0 R] >>" },
      },
    ),
  );
  const [first, second, note, go, list, ...others] = await widgets(document, 0);
  expect(others).toEqual([]);
  const options = ["Ash", "Oak"].map((text) => ({ value: text, display: text }));
  const radio = { fieldName: "tree", fieldType: "Btn", value: "1", defaultValue: "Off", options };
  // The on state is an index into the parent's options: "0" leads to "Ash", and "1" of the second
  // button to "Oak".
  expect(first).toMatchObject({ ...radio, id: "100R", appearanceStates: ["Off", "0"], exportValue: "Ash" });
  // Both states of this button refer to the same form, hence `sameLooks`, while the first button
  // has one for each.
  expect(second).toMatchObject({
    ...radio,
    appearanceStates: ["Off", "1"],
    exportValue: "Oak",
    toggleFace: { caption: "4", border: "#ff0000", borderWidth: 2, valueEntry: true, sameLooks: true },
  });
  // Compared as a whole, so that a stray entry fails too, such as an `appearance` for a field that
  // has none. The rectangle is given as 90 40 10 60 and must come out with its corners in order.
  expect(note).toEqual({
    entryFace: { background: null, border: null, borderWidth: 0, font: "Helv", text: "#0000ff" },
    id: "102R",
    page: 0,
    fieldName: "note",
    fieldType: "Tx",
    rect: { x1: 10, y1: 40, x2: 90, y2: 60 },
    fieldFlags: 0,
    annotationFlags: 4,
    value: "abc",
    defaultValue: null,
    options: [],
    appearanceStates: [],
    maxLength: 9,
    alignment: 2,
    fontSize: 8,
    rotation: 0,
    tooltip: "Say it",
    actions: {},
  });
  expect(go).toMatchObject({
    rotation: 90,
    appearance: { normal: true, rollover: true },
    buttonFace: { caption: "Go", rolloverCaption: "Over", background: "#ffff00", border: null, appearance: true },
  });
  // A choice field's value becomes a list even when the file has a single string. An option given
  // as a pair has a value and a text to show, and a plain one uses its text for both.
  expect(list).toMatchObject({ value: ["a"], options: [{ value: "a", display: "Ash" }, options[1]] });
});

describe("actions", () => {
  // The backslashes that reach the PDF escape the parentheses within its string, so the script
  // reads as app.beep() again.
  const SCRIPT = "<< /S /JavaScript /JS (app.beep\\(\\)) >>";
  const bytes = buttonDrawing(
    [
      `${PUSH} /T (a) /Rect [10 10 20 20] /AA << /U ${SCRIPT} /E << /S /Hide /T (b) >> >>
        /A << /S /URI /URI (https://example.com/) /Next << /S /Named /N /NextPage >> >>`,
      `${PUSH} /T (b) /Rect [10 10 20 20] /A << /S /GoTo /D [4 0 R /XYZ 1 2 null] >>`,
      `${PUSH} /T (c) /Rect [10 10 20 20] /A << /S /ResetForm /Fields [100 0 R] >>`,
      `/FT /Tx /Parent 200 0 R /T (sum) /Rect [10 10 20 20] /AA << /C ${SCRIPT} >>`,
    ],
    {
      fields: "[200 0 R 100 0 R 101 0 R 102 0 R]",
      objects: { 200: "<< /T (costs) /Kids [103 0 R] >>" },
      formEntries: "/CO [103 0 R 100 0 R 103 0 R]",
    },
  );
  const script = { subtype: "JavaScript", data: { JS: "app.beep()" } };
  const address = { subtype: "URI", data: { URI: "https://example.com/", newWindow: false } };
  const next = { subtype: "Named", data: { N: "NextPage" } };
  // The file names one field and no H entry, and the record has a list and the default of true.
  const hide = { subtype: "Hide", data: { T: ["b"], H: true } };

  test("come by trigger, with what activates the widget last", async () => {
    const document = await open(bytes);
    const [a, b, c, sum] = (await widgets(document, 0)).map(({ actions }) => actions);
    // Mouse up has two sources here: the additional action's script comes first, then the
    // activation with the action chained to it by Next. Mouse enter stays a trigger of its own.
    expect(a).toEqual({ U: [script, address, next], E: [hide] });
    // The destination is kept as it stands, with object 4 as its target. Beside it come the page
    // that this leads to, the fit's name and the arguments that follow.
    const D = [expect.objectContaining({ num: 4, gen: 0 }), expect.objectContaining({ name: "XYZ" }), 1, 2, null];
    expect(b).toEqual({ U: [{ subtype: "GoTo", data: { D, page: 0, fit: "XYZ", args: [1, 2, null] } }] });
    // The reference to object 100 is turned into the field's name. Flags of 0 mean that the listed
    // fields are reset, not all others.
    expect(c).toEqual({ U: [{ subtype: "ResetForm", data: { Fields: ["a"], Flags: 0 } }] });
    expect(sum).toEqual({ C: [script] });
    // Object 103 stands twice in the file's order but counts once, at its first place. Its name is
    // made from the parent's and its own.
    expect(await calculationOrder(document)).toEqual(["costs.sum", "a"]);

    await expect(calculationOrder({ ...document, destroyed: true })).rejects.toThrow("document destroyed");

    // The map puts a blank page before the file's only mapped one, so a destination at the
    // renderer's page 0 now leads to page 1. The test's `readPage` doesn't consult the map, so
    // page 0 still gives the same widgets.
    const quiet = { ...document, reportScripts: false, sourceMap: [-1, 0] };
    const [plain, moved] = (await widgets(quiet, 0)).map(({ actions }) => actions);
    // Without scripts only the script is gone, and the order of the rest stays.
    expect(plain).toEqual({ U: [address, next], E: [hide] });
    expect(moved.U?.[0].data.page).toBe(1);
  });
});

test.each([false, true])("draws every look of a page's widgets (read by ranges: %s)", async (byRanges) => {
  const bytes = buttonDrawing([
    `${PUSH} /T (go) /Rect [10 10 50 50] /AP << /N ${GREEN_FORM} 0 R /R ${YELLOW_FORM} 0 R >>`,
    `${PUSH} /T (icon) /Rect [60 10 100 50] /MK << /I ${ICON} 0 R /TP 2 /CA (Go) /IX ${YELLOW_FORM} 0 R >>`,
    `/FT /Btn /T (check) /Rect [110 10 150 50] /AP << /N << /Yes ${GREEN_FORM} 0 R /Off ${YELLOW_FORM} 0 R >> >> /AS /Yes`,
    `/FT /Tx /T (text) /V (abc) /Rect [110 60 150 90] /AP << /N ${ICON} 0 R >>`,
    `/FT /Tx /T (hidden) /F 2 /Rect [110 60 150 90] /AP << /N ${ICON} 0 R >>`,
    `/FT /Btn /T (not yet) /Rect [110 10 150 50] /AP << /N << /Yes ${GREEN_FORM} 0 R >> >> /AS /Off`,
  ]);
  const document = await open(bytes, { byRanges });
  const pictures = await widgetAppearances(document, 0, 2);
  // Equal requests must share one promise, not just equal pictures, or the page would be drawn
  // again.
  expect(widgetAppearances(document, 0, 2)).toBe(widgetAppearances(document, 0, 2));
  // In the middle of the upper half.
  const colours = [...pictures].map(([id, slots]) => [
    id,
    Object.fromEntries(Object.entries(slots).map(([slot, picture]) => [slot, pixel(picture, 40, 15)])),
  ]);
  // The icon button has no appearance, so its normal look comes from /I and its pressed one from
  // /IX. The hidden 104R is missing, and 105R has only the state that the file draws, although it
  // is off.
  expect(Object.fromEntries(colours)).toEqual({
    "100R": { normal: "010", rollover: "110" },
    "101R": { normal: "001", down: "110" },
    "102R": { on: "010", off: "110" },
    "103R": { normal: "001" },
    "105R": { on: "010" },
  });
  // The rectangle of 40 by 30 units is drawn at 2 pixels per unit.
  expect(pictures.get("103R")?.normal).toMatchObject({ width: 80, height: 60, scale: 2 });
  // 101R is a push button too, but without an appearance of its own it isn't among these.
  expect([...(await buttonAppearances(document, 0, 2)).keys()]).toEqual(["100R"]);
});

test("draws one annotation alone, to the size asked for", async () => {
  const widget = `/FT /Tx /T (text) /V (abc) /Rect [110 60 150 80] /AP << /N ${ICON} 0 R >>`;
  const document = await open(buttonDrawing([widget], { pageEntries: "/UserUnit 2 /Rotate 90" }));
  const rect = { x1: 100, y1: 60, x2: 150, y2: 90 };
  const picture = (await markupAppearance(document, 0, "100R", rect, 3))!;
  expect(picture).toMatchObject({ width: 150, height: 90, scale: 3, rect });
  // The asked rectangle is larger than the widget, so the picture has a clear margin. At 3 pixels
  // per unit, x 15 is 105 on the page, left of the widget at 110, and y 15 is 85, above its top at
  // 80. The other two points are at heights 75 and 65, in the icon's blue upper and red lower
  // half. The page's rotation and user unit change none of this.
  expect([pixel(picture, 15, 60), pixel(picture, 90, 15), pixel(picture, 90, 45), pixel(picture, 90, 75)]).toEqual([
    "clear",
    "clear",
    "001",
    "100",
  ]);
  const widgetPicture = (await widgetAppearances(document, 0, 3)).get("100R")!.normal!;
  // Drawn by itself, the widget fills its picture: 40 by 20 units at scale 3, without the margin
  // above.
  expect(widgetPicture).toMatchObject({ width: 120, height: 60 });
  expect([pixel(widgetPicture, 110, 5), pixel(widgetPicture, 110, 55)]).toEqual(["001", "100"]);

  expect(await markupAppearance(document, 0, "7R", rect, 3)).toBeNull();
  expect(await markupAppearance(document, 0, "", rect, 3)).toBeNull();
  expect(await markupAppearance(document, 1, "100R", rect, 3)).toBeNull();
  // With x2 equal to x1 the rectangle has no width, so there is nothing to draw.
  expect(await markupAppearance(document, 0, "100R", { ...rect, x2: 100 }, 3)).toBeNull();
});

// Both fields have the same rectangle inside the square's, so only their order in the file can
// tell them apart.
test("tells which fields lie on a markup that stands before them in the file", async () => {
  const field = "/FT /Tx /Rect [20 20 60 40]";
  const ground = `/Subtype /Square /Rect [10 10 90 90] /AP << /N ${ICON} 0 R >>`;
  const document = await open(buttonDrawing([`${field} /T (under)`, ground, `${field} /T (over)`]));
  const found = await widgets(document, 0);
  expect(found.map(({ fieldName, isOnMarkup }) => [fieldName, isOnMarkup])).toEqual([
    ["under", undefined],
    ["over", true],
  ]);
});

test("shows fields, links and films as the file draws them, and nothing else", async () => {
  // The layer is off by default, so the film and the link that belong to it must not show.
  const layer = "/OCProperties << /OCGs [310 0 R] /D << /OFF [310 0 R] >> >>";
  const document = await open(
    buttonDrawing(
      [
        `${PUSH} /T (drawn) /Rect [10 10 30 30] /AP << /N ${GREEN_FORM} 0 R >>`,
        "/FT /Tx /T (described) /DA (/Helv 8 Tf) /Rect [40 10 60 30] /MK << /BG [1 1 0] >>",
        `/Subtype /Screen /Rect [70 10 90 30] /AP << /N ${YELLOW_FORM} 0 R >>`,
        `/Subtype /Screen /Rect [70 70 90 90] /AP << /N ${YELLOW_FORM} 0 R >> /OC 310 0 R`,
        "/Subtype /Link /Rect [140 30 100 10] /C [0 0 1] /Border [0 0 2 [4 1]]",
        "/Subtype /Link /Rect [150 10 190 30] /BS << /W 1 /S /U >>",
        "/Subtype /Link /Rect [10 70 30 90] /Border [-1 -1 3 [0.001]]",
        "/Subtype /Link /Rect [10 40 30 60] /Border [0 0 0]",
        "/Subtype /Link /Rect [10 40 30 60] /Border [0 0 -1]",
        "/Subtype /Link /Rect [40 40 60 60]",
        "/Subtype /Link /Rect [70 40 90 60] /Border [0 0 1] /F 2",
        "/Subtype /Link /Rect [70 40 90 60] /Border [0 0 1] /OC 310 0 R",
        `/Subtype /Square /Rect [100 40 140 60] /AP << /N ${GREEN_FORM} 0 R >>`,
      ],
      {
        objects: {
          1: `<< /Type /Catalog /Pages 2 0 R /AcroForm << /NeedAppearances true >> ${layer} >>`,
          310: "<< /Type /OCG /Name (Films) >>",
        },
      },
    ),
  );
  const looks = [...(await fixedLooks(document, 0, 2))];
  // The link borders share one SVG picture, which comes last. Taking it off leaves only canvases
  // for the colour check.
  const borders = looks.pop()!.element;
  const colours = looks.map(({ x, y, element, scale }) => {
    // Each of these boxes is 20 units wide and high, so at scale 2 the point 20, 20 is its centre.
    const canvas = element as HTMLCanvasElement;
    return [x, y, pixel({ canvas, width: canvas.width, height: canvas.height, scale }, 20, 20)];
  });
  // The film comes before the fields. The field at 40 has no appearance in the file and is drawn
  // from its yellow background, and the square, being a markup, is absent.
  expect(colours).toEqual([
    [70, 30, "110"],
    [10, 30, "010"],
    [40, 30, "110"],
  ]);
  // Links that are hidden, on the layer that is off, or without a border of positive width add no
  // shape. The first rectangle is given with its corners swapped and comes out in order. An
  // underline runs along the bottom edge, at -10. The last has negative radii, which become 0, and
  // a dash of 0.001, which leaves no dash in the style.
  expect(Array.from(borders.children, ({ outerHTML }) => outerHTML)).toEqual([
    expect.stringMatching(/^<rect x="100" y="-30" width="40" height="20".*rgb\(0, 0, 255\); stroke-width: 2; .*4, 1/),
    expect.stringMatching(/^<line x1="150" x2="190" y1="-10" y2="-10".*rgb\(0, 0, 0\); stroke-width: 1;/),
    expect.stringMatching(/^<rect x="10" y="-90".* rx="0" ry="0".*stroke-width: 3;"/),
  ]);
});

test("shows push buttons without an appearance by their icon or caption", async () => {
  const buttons = [
    `${PUSH} /T (icon) /Rect [60 10 100 50] /MK << /I ${ICON} 0 R /TP 1 >>`,
    `${PUSH} /T (caption) /Rect [10 10 50 30] /MK << /CA (Send) /BG [1 1 0] >> /DA (/Helv 9 Tf 1 0 0 rg)`,
    `${PUSH} /T (hidden) /F 2 /Rect [10 40 50 60] /MK << /CA (Never) >>`,
  ];
  const [icon, caption, ...others] = await fixedLooks(await open(buttonDrawing(buttons)), 0, 2);
  expect(others).toEqual([]);
  const canvas = icon.element as HTMLCanvasElement;
  // The place is the top left corner of the button, at x1 and y2. Its 40 units make 80 pixels, so
  // the point lies in the icon's blue upper half.
  expect([icon.x, icon.y, pixel({ canvas, width: 80, height: 80, scale: 2 }, 40, 15)]).toEqual([60, 50, "001"]);
  // SVG paints in document order, so the box has to come first or it would cover the caption.
  const [box, text] = caption.element.children;
  expect(box.outerHTML).toContain("fill: rgb(255, 255, 0)");
  // The caption's red comes from the default appearance string, 1 0 0 rg.
  expect([text.textContent, (text as SVGElement).style.fill]).toEqual(["Send", "rgb(255, 0, 0)"]);
});
