import { TestScreen } from "@app/adapter/engine/testScreen";
import { styleOfMarkup } from "@app/adapter/markups/styles/styleOfMarkup";
import { matchlineMarkers } from "@app/adapter/measuring/matchlines/markers";
import { textsInBox } from "@app/commands/pages/cropLabelsSelection";
import { usualBox } from "@app/forms/design/DesignLayer";
import { placeMark, placeSignature, signInField } from "@app/forms/filling/fillMarkups";
import { placeLegend } from "@app/markuplist/legend/legendMarkups";
import { DEFAULT_LEGEND_SETTINGS } from "@app/markuplist/legend/legendSettings";
import { checkCalibration } from "@app/measure/calibration/checkReadings";
import { marginsOfPart } from "@app/ui/page-dialogs/crop-and-long-page/cropMargins";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import { freeTextBoxFor } from "@quorvel/annotations/drawing/free-text-layout/fitting";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { cloudArcCount } from "@quorvel/annotations/geometry/paths/clouds";
import { pathBounds } from "@quorvel/annotations/geometry/paths/path";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { drawPageAsPicture } from "@quorvel/convert/pictures/drawnPages";
import { withOpenFile } from "@quorvel/convert/pictures/openFile";
import { readPagesForWriting } from "@quorvel/convert/reading/pageReading";
import { BLACK } from "@quorvel/core/geometry/colour";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix, matrixScale, transformPoint, transformVector } from "@quorvel/core/geometry/matrix";
import { normaliseDegrees, roundTo } from "@quorvel/core/geometry/numbers";
import { makePageView, pageToView } from "@quorvel/core/geometry/page";
import { ORIGIN, pointDistance } from "@quorvel/core/geometry/point";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { defaultTextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { RedactionArea } from "@quorvel/editing/content/redaction/page-redaction/redactionRecords";
import { redactPages } from "@quorvel/editing/content/redaction/page-redaction/redactPages";
import { addPageAttachments } from "@quorvel/editing/pages/files/attachments/pageAttachments";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { buildPrintPdf } from "@quorvel/editing/pages/output/print-pdf/printPdf";
import { addStamps } from "@quorvel/editing/pages/output/stamps/pageStamps";
import { cropFilePages, readPageInfo } from "@quorvel/editing/pages/sequence/pageGeometry";
import { designForm } from "@quorvel/forms/fields/writing/designFields";
import { metricScalePresets } from "@quorvel/measure/scales/drawingScale";
import { PDFArray, PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { newTextPlace } from "@quorvel/text/editing/textWriter/layoutText";
import { addTextToPage } from "@quorvel/text/editing/textWriter/textWriter";
import { addVerticalText, newColumnsPlace } from "@quorvel/text/editing/vertical-text/addVerticalText";
import { beginMove } from "@quorvel/tools/editing/gestures/moveGesture";
import { SHEET_SIZE, STORED_SHEETS, sheetsFile } from "@quorvel/viewer/document/testSheets";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { boxFromDrag, NEW_TEXT_SIZE } from "./commands/content/tools/draggedBoxes";
import { detailFieldsFor } from "./commands/measuring/detailFields";
import { measureDetailsOf } from "./measure/details/edits/measureDetailsOf";
import { setLineAngle } from "./measure/details/edits/shapeEdits";
import type { ToolKind } from "./model/tool-registry/toolRegistry";
import { shownAlikeTransform } from "./search/compare/raster/sheetOverlay";
import { placeOnPage, searchedPage } from "./search/symbols/dialog/searchedPage";
import type { SymbolMatch } from "./search/symbols/matching/symbolMatch";
import { appStore } from "./state/app-store/appStore";
import { setCurrentAdapter } from "./state/engine-access/adapterAccess";

/**
 * The same drawing on sheets that are stored in every way. Whatever the application puts there, reads, measures or cuts off
 * comes out the same for the reader. A new way of doing so gets a row in `WAYS`.
 */
const CONTENT = `2 w 20 20 560 360 re S 250 20 m 250 180 l 250 192 m 250 380 l S
  BT /F1 18 Tf 480 40 Td (A-101) Tj ET BT /F1 18 Tf 40 350 Td (TOP LEFT) Tj ET`;

let screen: TestScreen;
let file: Uint8Array;
beforeAll(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  file = sheetsFile(CONTENT);
  await screen.open(file);
});
afterAll(() => screen.end());
beforeEach(() => {
  const ids = store()
    .all()
    .map(({ id }) => id);
  store().remove(ids);
});

const store = () => screen.adapter.annotationStore()!;
const onPage = (page: number, x: number, y: number) => transformPoint(STORED_SHEETS[page].toPage, { x, y });
/** Halves are rounded alike, whatever a turn has added to them. */
const number = (value: number) => roundTo(value + 1e-6, 1) + 0;

function seenBox(page: number, box: Rect): number[] {
  const { x1, y1, x2, y2 } = transformRect(invertMatrix(STORED_SHEETS[page].toPage), box);
  return [x1, y1, x2, y2].map(number);
}

/** What the reader sees of a markup: places from the sheet's lower left corner, all sizes in points of paper. */
function seen(markup: Annotation) {
  const { toPage, geometry } = STORED_SHEETS[markup.page];
  const [fromPage, unit] = [invertMatrix(toPage), 1 / matrixScale(toPage)];
  const point = (at: Point) => Object.values(transformPoint(fromPage, at)).map(number).join();
  const { x1, y1, x2, y2 } = transformRect(fromPage, markup.rect);
  return {
    type: markup.type,
    // The icon of a note stands upright at its position by itself.
    place: markup.type === "text" ? point(markup.position) : [x1, y1, x2, y2].map(number).join(),
    pen: number(markup.strokeWidth * unit),
    // The icon of a note has its size on the screen.
    ...(markup.type !== "text" && { drawn: markupDrawingList(markup).map((item) => number(thickness(item) * unit)) }),
    // A rectangle looks the same when it is turned by 180 degrees, a text doesn't.
    ...(markup.border.style === "cloudy" && { bumps: number(cloudArcCount(markup)) }),
    ...(markup.measure && { label: markup.measure.label }),
    ...(isText(markup) && { turn: number(normaliseDegrees(markup.rotation - geometry.rotation)) }),
    ...("font" in markup && { letters: number(markup.font.size * unit) }),
    ...("start" in markup && { line: `${point(markup.start)} ${point(markup.end)}` }),
  };
}

/** Of a line, or of letters. */
function thickness(item: DrawingItem): number {
  if (item.kind === "text") return item.font.size;
  return item.kind === "path" ? (item.stroke?.width ?? 0) : 0;
}

function isText(markup: Annotation) {
  return markup.type === "freetext" || markup.type === "stamp" || markup.type === "caret";
}

/** What a deed adds to the page. */
async function added(deed: () => unknown) {
  const before = new Set(
    store()
      .all()
      .map(({ id }) => id),
  );
  await deed();
  const markups = store()
    .all()
    .filter(({ id }) => !before.has(id));
  return markups.map(seen);
}

const SAVED_TOOL = writeXfdf([
  createAnnotation("square", { id: "shape", page: 0, box: { x1: 0, y1: 0, x2: 80, y2: 30 }, rotation: 0 }),
  createAnnotation("freetext", {
    ...{ id: "text", page: 0, box: { x1: 10, y1: 5, x2: 70, y2: 25 }, rotation: 0, contents: "VAV-1", kind: "plain" },
    ...{ callout: null, align: "centre", verticalAlign: "middle", autoSize: "none", strokeWidth: 0 },
    font: { family: "Helvetica", size: 12, colour: BLACK },
  }),
]);

function square(page: number, width = 80, height = 30): string {
  const { toPage } = STORED_SHEETS[page];
  const box = transformRect(toPage, { x1: 200, y1: 200, x2: 200 + width, y2: 200 + height });
  const [{ id }] = store().add(createAnnotation("square", { page, box, rotation: 0, strokeWidth: 0 }));
  return id;
}

function onSquare(page: number, deed: (id: string) => unknown) {
  const id = square(page);
  return added(() => deed(id));
}

/** 200 points to the right and 100 upwards, at 1:100. */
function measuredLine(page: number, end: Point = { x: 300, y: 200 }): string {
  const scale = { page: { value: 1, unit: "mm" }, world: { value: 0.1, unit: "m" } } as const;
  const { userUnit } = STORED_SHEETS[page].geometry;
  const settings = { scale, precision: { display: "decimal", places: 2 } as const, userUnit };
  const ends = { start: onPage(page, 100, 100), end: onPage(page, end.x, end.y) };
  const [{ id }] = store().add(
    createAnnotation("line", {
      ...{ ...ends, page, leader: null, caption: null, toolName: "length", intent: "LineDimension" },
      ...({ startEnding: "None", endEnding: "None" } as const),
      strokeWidth: 1 / userUnit,
      measure: { kind: "distance", settings, label: "" },
    }),
  );
  return id;
}

const select = (id: string) => screen.adapter.requireMarkupEngine().selection.set([id]);
type Place = readonly [x: number, y: number];

/** What a tool leaves on the sheet when the mouse is drawn over it. */
const drawn = (page: number, tool: ToolKind, ...points: readonly Place[]) => used(page, tool, [points]);
/** What a tool leaves on the sheet when the mouse clicks there. */
const clicked = (page: number, tool: ToolKind, ...points: readonly Place[]) =>
  used(
    page,
    tool,
    points.map((point) => [point]),
  );

async function used(page: number, tool: ToolKind, strokes: readonly (readonly Place[])[]) {
  const { adapter } = screen;
  adapter.endTextEdit();
  adapter.goTo(page + 1);
  await vi.waitFor(() => expect(adapter.pdfToClient(page, 0, 0)).not.toBeNull());
  screen.choose(tool);
  const fire = (name: string, [x, y]: Place, buttons: number) => {
    const at = onPage(page, x, y);
    const client = adapter.pdfToClient(page, at.x, at.y)!;
    const facts = { buttons, pointerId: 1, pointerType: "mouse", button: 0, bubbles: true, cancelable: true };
    const event = new PointerEvent(name, { clientX: client.x, clientY: client.y, ...facts });
    adapter.state.viewer?.element.dispatchEvent(event);
  };
  return added(() => {
    for (const stroke of strokes) {
      fire("pointermove", stroke[0], 0);
      fire("pointerdown", stroke[0], 1);
      for (const point of stroke) fire("pointermove", point, 1);
      fire("pointerup", stroke[stroke.length - 1], 0);
    }
  });
}

const line = (id: string) => store().get(id) as Extract<Annotation, { type: "line" }>;
const names = { title: "Length", icon: "length", valueLabel: "Length" };

const written = new Map<string, Promise<readonly (readonly number[] | null)[]>>();

/** Where a text begins on a sheet of the written file, and how its letters run. The file is written once for all sheets. */
async function writtenText(page: number, start: string, write: () => Promise<Uint8Array>) {
  let places = written.get(start);
  if (!places) {
    places = write().then((bytes) => textPlaces(bytes, start));
    written.set(start, places);
  }
  return (await places)[page];
}

function textPlaces(bytes: Uint8Array, start: string): Promise<(number[] | null)[]> {
  return withOpenFile(bytes, undefined, (document) =>
    Promise.all(
      STORED_SHEETS.map(async ({ toPage }, page) => {
        const { items } = await (await document.readPage(page))!.getTextContent();
        const found = items.find((item) => "str" in item && item.str.startsWith(start));
        if (!found || !("transform" in found)) return null;
        const [a, b, , , x, y] = found.transform;
        const fromPage = invertMatrix(toPage);
        const places = [transformPoint(fromPage, { x, y }), transformVector(fromPage, { x: a, y: b })];
        return places.flatMap((at) => Object.values(at).map(number));
      }),
    ),
  );
}

let readings: ReturnType<typeof readPagesForWriting> | null = null;
const MARGINS = { top: 30, bottom: 30, left: 40, right: 40 };
const ALL = STORED_SHEETS.map((_, index) => index);

const SIGNATURE = {
  kind: "ink",
  strokes: [
    [
      { x: 0, y: 0 },
      { x: 90, y: 20 },
    ],
  ],
  colour: "#000000",
  width: 2,
} as const;

const WAYS: { readonly [what: string]: (page: number) => unknown } = {
  "a saved tool is placed": (page) =>
    added(() => screen.adapter.pasteMarkupsFromPdf(SAVED_TOOL, page, onPage(page, 300, 200))),
  "a tag is written on a markup": (page) => onSquare(page, (id) => screen.adapter.addChestTag(id, "A-12")),
  "a tag is written below a markup": (page) => onSquare(page, (id) => screen.adapter.addChestTag(id, "A-12", "below")),
  "a symbol is drawn on a markup": (page) => onSquare(page, (id) => screen.adapter.addChestSymbol(id, "valve")),
  "a length is told in the details": (page) => {
    const details = measureDetailsOf(line(measuredLine(page)), names);
    return details && detailFieldsFor(details).map(({ label, text }) => `${label} ${text}`);
  },
  "an angle is typed in the details": (page) => {
    const id = measuredLine(page);
    setLineAngle(id, 90);
    return seen(line(id)).line;
  },
  "labels are read from a box": (page) => {
    const box = transformRect(STORED_SHEETS[0].toPage, { x1: 470, y1: 30, x2: 560, y2: 70 });
    return textsInBox([page + 1], { page: 1, rect: box });
  },
  "the sheet is read for another kind of file": async (page) => {
    readings ??= readPagesForWriting(file);
    const rounded = (_: string, value: unknown) => (typeof value === "number" ? number(value) : value);
    return JSON.stringify((await readings)[page], rounded);
  },
  "a text is pasted": (page) =>
    added(() => screen.adapter.pasteText("Hello", { page, point: onPage(page, 300, 200), atPointer: false })),
  "a long text is pasted at the pointer": (page) =>
    added(() =>
      screen.adapter.pasteText("Hello there ".repeat(40), { page, point: onPage(page, 300, 200), atPointer: true }),
    ),
  "markups of the first sheet are pasted": (page) => {
    const id = square(0);
    select(id);
    screen.adapter.copySelected();
    screen.adapter.deleteSelected(); // else the copy would stand beside it there
    appStore.set({ page: page + 1 });
    return added(() => screen.adapter.paste());
  },
  "a markup is duplicated": (page) => {
    select(square(page));
    return added(() => screen.adapter.duplicateSelected());
  },
  "notes of a table come onto the sheet": (page) =>
    added(() =>
      screen.adapter.addCsvNotes58([
        { id: null, page: page + 1, slot: 1, subject: "Note", contents: "Check", status: "open" },
      ]),
    ),
  "a check mark is filled in": (page) => {
    return added(() => placeMark("check", { page, at: onPage(page, 300, 200) }));
  },
  "a date is filled in": (page) => {
    return added(() => placeMark("date", { page, at: onPage(page, 300, 200) }));
  },
  "a signature is filled in": (page) => {
    return added(() => placeSignature("signature", SIGNATURE, { page, at: onPage(page, 300, 200) }));
  },
  "a signature field is signed": (page) => {
    const rect = transformRect(STORED_SHEETS[page].toPage, { x1: 100, y1: 100, x2: 290, y2: 150 });
    return added(() => signInField("signature", SIGNATURE, { page, rect, rotation: 0, fieldName: "Applicant" }));
  },
  "a markup is saved as a tool, and placed on the first sheet": (page) => {
    const xfdf = screen.adapter.withoutDataKeys(square(page), []) ?? "";
    return added(() => screen.adapter.pasteMarkupsFromPdf(xfdf, 0, onPage(0, 300, 200)));
  },
  "a length is saved as a tool, and placed there and on the first sheet": (page) => {
    const xfdf = screen.adapter.withoutDataKeys(measuredLine(page), []) ?? "";
    return [page, 0].map((to) => {
      const [id] = screen.adapter.pasteMarkupsFromPdf(xfdf, to, onPage(to, 300, 200));
      const details = measureDetailsOf(line(id), names);
      return [seen(line(id)).line, details?.valueText, details?.scaleText];
    });
  },
  "a legend is placed": (page) => {
    square(page);
    return added(() => placeLegend({ ...DEFAULT_LEGEND_SETTINGS, page: page + 1 }));
  },
  "shapes, arrows and clouds are drawn": async (page) => {
    const tools = ["ellipse", "line", "arrow", "ink", "highlighter", "callout", "cloudPlus"] as const;
    const all = [];
    for (const tool of tools) all.push(await drawn(page, tool, [100, 300], [150, 320], [200, 350]));
    return all;
  },
  "lengths and areas are measured": async (page) => {
    screen.adapter.setPageScale(page + 1, metricScalePresets[8]);
    const all = [];
    for (const tool of ["rectArea", "ellipseArea"] as const) {
      all.push(await drawn(page, tool, [100, 300], [150, 320], [200, 350]));
    }
    for (const tool of ["length", "diameter"] as const) {
      all.push(await clicked(page, tool, [100, 300], [200, 350]));
    }
    return all;
  },
  "a length is measured that is shorter than its label": async (page) => {
    await clicked(page, "length", [100, 300], [118, 300]);
    const items = markupDrawingList(store().onPage(page)[0]);
    return items.flatMap((item) => (item.kind === "path" ? [seenBox(page, pathBounds(item.path)!)] : []));
  },
  "a text box is drawn": (page) => drawn(page, "freeText", [100, 300], [200, 350]),
  "a text box follows its text": async (page) => {
    await drawn(page, "freeText", [100, 300]);
    const [markup] = store().onPage(page);
    if (markup?.type !== "freetext") return null;
    const typed = { ...markup, contents: "Typed", box: freeTextBoxFor(markup, "Typed") };
    const [text] = markupDrawingList(typed).filter((item) => item.kind === "text");
    return [seen(updateAnnotation(typed, {})), number(rectWidth(text!.box) * STORED_SHEETS[page].geometry.userUnit)];
  },
  "a rectangle is drawn": (page) => drawn(page, "rectangle", [100, 300], [200, 350]),
  "a stamp is placed": (page) => drawn(page, "stamp", [300, 250]),
  "a marker is counted": (page) => drawn(page, "count", [300, 250]),
  "a note is placed": (page) => drawn(page, "note", [300, 250]),
  "a header is printed on the sheet": (page) =>
    writtenText(page, "HEADER", () =>
      addStamps(file, { kind: "Header", margins: MARGINS, texts: { "top-left": "HEADER" }, look: { size: 10 } }),
    ),
  "the sheets are numbered": (page) =>
    writtenText(page, "No. ", () =>
      addStamps(file, {
        kind: "Bates",
        margins: MARGINS,
        position: "bottom-right",
        prefix: "No. ",
        digits: 3,
        start: 1,
      }),
    ),
  "a text is typed onto the sheet, where somebody clicks": (page) =>
    writtenText(page, "TYPED", async () => {
      const document = await loadPdf(file);
      for (const [index, { geometry }] of STORED_SHEETS.entries()) {
        const [at, size] = [onPage(index, 300, 200), 12 / geometry.userUnit];
        const sheet = readerSpace(geometry);
        const place = newTextPlace(boxFromDrag(sheet, at, at, NEW_TEXT_SIZE), size, sheet.turn);
        addTextToPage(document, index, { ...place, text: "TYPED by hand", style: { ...defaultTextStyle, size } });
      }
      return savePdf(document);
    }),
  "a vertical text is typed onto the sheet": (page) =>
    writtenText(page, "文", async () => {
      const document = await loadPdf(file);
      for (const [index, { geometry, toPage }] of STORED_SHEETS.entries()) {
        const place = newColumnsPlace(transformRect(toPage, { x1: 300, y1: 100, x2: 350, y2: 200 }), geometry.rotation);
        addVerticalText(document, index, { ...place, text: "文字", style: { size: 12 / geometry.userUnit } });
      }
      return savePdf(document);
    }),
  "a watermark is written on the sheet": (page) =>
    writtenText(page, "DRAFT", () => addStamps(file, { kind: "Watermark", text: "DRAFT", rotation: 45 })),
  "the sheet is printed with a watermark": (page) =>
    writtenText(page, "COPY", () =>
      buildPrintPdf(file, { pages: ALL, annotations: "all", watermark: { text: "COPY" } }),
    ),
  "a text stands over what was redacted": (page) =>
    writtenText(page, "SECRET", async () => {
      const document = await loadPdf(file);
      const areas = STORED_SHEETS.map(({ toPage, geometry }, index): [number, RedactionArea[]] => {
        const rects = [transformRect(toPage, { x1: 100, y1: 100, x2: 300, y2: 130 })];
        return [index, [{ rects, fill: BLACK, overlayText: "SECRET", fontSize: 12 / geometry.userUnit }]];
      });
      await redactPages(document, new Map(areas));
      return savePdf(document);
    }),
  "two files are pinned to the sheet": async (page) => {
    const files = ["a.txt", "b.txt"].map((name) => ({ name, data: new Uint8Array([65]), mime: "text/plain" }));
    const { bytes } = await addPageAttachments(file, page, onPage(page, 300, 200), files);
    const { node } = (await loadPdf(bytes)).getPages()[page];
    const pins = node
      .Annots()!
      .asArray()
      .map((ref) => node.context.lookup(ref, PDFDict).lookup(PDFName.of("Rect"), PDFArray));
    return pins.map((rect) => {
      const { x, y, width, height } = rect.asRectangle();
      return seenBox(page, { x1: x, y1: y, x2: x + width, y2: y + height });
    });
  },
  "a text field is drawn by a click": async (page) => {
    const rect = usualBox("text", readerSpace(STORED_SHEETS[page].geometry), onPage(page, 300, 200));
    const bytes = await designForm(file, (designer) => designer.add({ kind: "text", name: "Text 1", page, rect }));
    const { node } = (await loadPdf(bytes)).getPages()[page];
    const field = node.context.lookup(node.Annots()!.get(0), PDFDict);
    const { x, y, width, height } = field.lookup(PDFName.of("Rect"), PDFArray).asRectangle();
    const turn = field.lookup(PDFName.of("MK"), PDFDict).lookup(PDFName.of("R")) ?? 0;
    return [
      seenBox(page, { x1: x, y1: y, x2: x + width, y2: y + height }),
      normaliseDegrees(Number(String(turn)) - STORED_SHEETS[page].geometry.rotation),
    ];
  },
  "a matchline is drawn on both sheets": (page) => {
    const line = [onPage(page, 300, 100), onPage(page, 300, 300)] as const;
    const join = { id: "join", from: page + 1, to: page + 2, fromLine: line, toLine: line };
    const sheetOf = (number: number) => readerSpace(STORED_SHEETS[number - 1].geometry);
    const place = { page: page + 1, sheetOf, author: "", sheetName: () => "A-102", parts: ["line", "text"] } as const;
    return matchlineMarkers(join, place).map(seen);
  },
  "a line is taken for across or up": (page) => {
    const [start, end] = [onPage(page, 100, 100), onPage(page, 300, 100)];
    return Object.keys(checkCalibration(null, { page: page + 1, start, end, lengthPdf: 200 }, 1).readings);
  },
  "a picture is pasted": async (page) => {
    const canvas = new OffscreenCanvas(100, 50);
    canvas.getContext("2d")!.fillRect(0, 0, 100, 50);
    const picture = await canvas.convertToBlob();
    const position = { page, point: onPage(page, 300, 200), atPointer: false };
    return added(() => screen.adapter.placeImageAsStamp(picture, position));
  },
  "an arrow key moves a markup": (page) => {
    const id = square(page);
    screen.choose("select");
    select(id);
    const key = {
      phase: "down",
      code: "",
      repeat: false,
      ctrl: false,
      alt: false,
      meta: false,
      inEditable: false,
    } as const;
    screen.adapter.state.doc!.mk!.tools.active!.keyDown!({ ...key, key: "ArrowRight", shift: true });
    return seen(store().get(id)!);
  },
  "two markups are turned by a handle above them": async (page) => {
    screen.adapter.setZoom(1);
    screen.adapter.goTo(page + 1);
    screen.adapter.select([square(page), square(page, 200, 20)]);
    await vi.waitFor(() => expect(screen.adapter.selectedMixed()).not.toBeNull());
    return number(screen.adapter.selectedMixed()!.size);
  },
  "a counted marker is turned by a handle above it": async (page) => {
    screen.adapter.setZoom(1);
    await drawn(page, "count", [300, 250]);
    select(store().onPage(page)[0].id);
    return number(screen.adapter.selectedCountSymbol()!.size);
  },
  "a card stands beside the icon of a note": async (page) => {
    await drawn(page, "note", [300, 250]);
    const [note] = store().onPage(page);
    if (note?.type !== "text") return null;
    select(note.id);
    const [icon, card] = [
      screen.adapter.pdfToClient(page, note.position.x, note.position.y)!,
      screen.adapter.selectionClientRect()!,
    ];
    return [card.x - icon.x, card.y - icon.y, card.width, card.height].map(number);
  },
  "a symbol is looked for": async (page) => {
    const searched = (await searchedPage(screen.adapter, page + 1))!;
    const { width, height, data } = searched.image;
    const place = placeOnPage({ x: 30, y: 30, w: 60, h: 15, score: 1 } as SymbolMatch, searched);
    return [width, height, data[width * 300 + 30] < 255, seenBox(page, place)];
  },
  "a place of the first sheet is found when the two are compared": (page) => {
    const toRevised = shownAlikeTransform(STORED_SHEETS[0].geometry, STORED_SHEETS[page].geometry);
    const { x, y } = transformPoint(toRevised, onPage(0, 100, 300));
    return seenBox(page, { x1: x, y1: y, x2: x, y2: y });
  },
  "a markup is dragged to another sheet": (page) => {
    const from = (page + 1) % STORED_SHEETS.length;
    const id = square(from);
    const options = { pages: (index: number) => ({ ...STORED_SHEETS[index].geometry, index }) };
    const gesture = beginMove(store(), [id], onPage(from, 200, 200), options);
    gesture.update(ORIGIN, { shift: false }, { page, point: onPage(page, 300, 100) });
    return gesture.preview.map(seen);
  },
  "a pen and a hatch are chosen, and told": (page) => {
    const id = square(page);
    const fill = { fillColor: "#ff0000", hatch: "diagonal", hatchSpacing: 12, hatchWidth: 1, hatchAngle: 0 } as const;
    screen.adapter.editMarkupStyles([id], { lineWidth: 3, ...fill });
    const markup = store().get(id)!;
    const row = styleOfMarkup(markup, null, STORED_SHEETS[page].geometry);
    return [seen(markup), row];
  },
  "a rectangle becomes a cloud, gets dashes, and a hatch": (page) => {
    const cloud = square(page, 50, 50);
    screen.adapter.editMarkupStyles([cloud], { lineWidth: 1, cloudBorder: true });
    const dashed = square(page);
    screen.adapter.editMarkupStyles([dashed], { lineWidth: 1, lineStyle: "dash" });
    screen.adapter.editMarkupStyles([dashed], { fillColor: "#ff0000", hatch: "diagonal" });
    const { border } = store().get(dashed)!;
    const dashes = border.dashes?.map((dash) => number(dash * STORED_SHEETS[page].geometry.userUnit));
    return [seen(store().get(cloud)!), dashes, styleOfMarkup(store().get(dashed)!, null, STORED_SHEETS[page].geometry)];
  },
  "a text box gets a cloudy border": (page) => {
    const text = createAnnotation("freetext", {
      ...{ page, box: { x1: 200, y1: 200, x2: 300, y2: 240 }, rotation: 0, contents: "VAV-1", strokeWidth: 0 },
      ...({ kind: "plain", callout: null, align: "centre", verticalAlign: "middle", autoSize: "none" } as const),
      font: { family: "Helvetica", size: 12, colour: BLACK },
    });
    const [{ id }] = store().add(markupOnSheet(text, readerSpace(STORED_SHEETS[page].geometry)));
    screen.adapter.editMarkupStyles([id], { cloudBorder: true });
    return seen(store().get(id)!);
  },
  "a sheet is shown at 100 %": (page) => {
    screen.adapter.setZoom(1);
    screen.adapter.goTo(page + 1);
    const [from, to] = [onPage(page, 100, 100), onPage(page, 300, 100)];
    return number(
      pointDistance(...([from, to].map(({ x, y }) => screen.adapter.pdfToClient(page, x, y)!) as [Point, Point])),
    );
  },
  "somebody goes to a place without a left edge": (page) => {
    const { adapter } = screen;
    const { x, y } = onPage(page, 0, 300);
    adapter.setZoom(3); // then there is enough below on the last sheet, too
    const isAcross = STORED_SHEETS[page].geometry.rotation % 180 !== 0;
    adapter.goToPoint(page + 1, isAcross ? x : null, isAcross ? null : y);
    const at = adapter.pdfToClient(page, x, y)!;
    const box = adapter.state.viewer!.element.getBoundingClientRect();
    return [at.x - box.x, at.y - box.y].map(Math.round);
  },
  "a part is drawn to crop to": (page) => {
    const { toPage, geometry } = STORED_SHEETS[page];
    const part = transformRect(toPage, { x1: 10, y1: 20, x2: 500, y2: 360 });
    return Object.values(marginsOfPart(readerSpace(geometry), part)).map(number);
  },
  "the sheet's size is listed": (page) => {
    const { width, height } = appStore.get().doc.pages[page];
    return [width, height].map(number);
  },
  "100 points are cropped at the top": async (page) => {
    const margins = { top: 100, right: 0, bottom: 0, left: 0 };
    const info = (await readPageInfo(await cropFilePages(file, [page], { kind: "margins", margins })))[page];
    return seenBox(page, info.cropBox);
  },
};

/** These take long, and are tried on sheets of all turns alone. */
const SLOW_WAYS: typeof WAYS = {
  "a room is filled": async (page) => {
    screen.adapter.setPageScale(page + 1, metricScalePresets[8]);
    const before = store().all().length;
    await clicked(page, "dynamicFill", [300, 200]);
    await vi.waitFor(() => expect(store().all().length).toBeGreaterThan(before));
    return store().all().slice(before).map(seen);
  },
  "words are marked": async (page) => {
    // The tools would wait for the sheet's text.
    await screen.adapter.textInRect(page + 1, STORED_SHEETS[page].geometry.cropBox);
    const tools = ["highlight", "underline", "strikeout", "squiggly", "insertText", "replaceText"] as const;
    const all = [];
    for (const tool of tools) all.push(await drawn(page, tool, [482, 46], [500, 46], [540, 46]));
    return all;
  },
};
const SOME = [0, 5, 14, 23];

test("the sheets of this test lie as the viewer shows them", () => {
  for (const { toPage, geometry } of STORED_SHEETS) {
    const view = makePageView(geometry, { zoom: geometry.userUnit });
    const { x, y } = pageToView(view, transformPoint(toPage, { x: 30, y: 70 }));
    expect([x, y]).toEqual([expect.closeTo(30), expect.closeTo(SHEET_SIZE.height - 70)]);
  }
});

/** The share of dots by which two pictures differ. */
function difference(a: ImageData, b: ImageData): number {
  let differing = 0;
  for (let at = 1; at < a.data.length; at += 4) if (Math.abs(a.data[at] - b.data[at]) > 128) differing++;
  return (differing * 4) / a.data.length;
}

/** The sheets that differ from the first one by more dots in a thousand. */
function unlikeFirst(pictures: readonly ImageData[], most: number): [string, number][] {
  return pictures.flatMap((picture, page): [string, number][] => {
    const perMille = number(1000 * difference(pictures[0], picture));
    return perMille > most ? [[STORED_SHEETS[page].name, perMille]] : [];
  });
}

test("markups and form fields look alike on all sheets in another program, too", async () => {
  const { adapter } = screen;
  for (const page of ALL) {
    const id = square(page);
    adapter.addChestTag(id, "A-12");
    adapter.addChestSymbol(id, "valve");
    adapter.pasteMarkupsFromPdf(SAVED_TOOL, page, onPage(page, 450, 300));
    placeMark("check", { page, at: onPage(page, 300, 100) });
    measuredLine(page, { x: 400, y: 300 });
    adapter.addCountMarks49(page + 1, [onPage(page, 400, 80)], "Doors");
    placeLegend({ ...DEFAULT_LEGEND_SETTINGS, page: page + 1 });
  }
  const bytes = await designForm(await adapter.savePdf(), (form) => {
    for (const page of ALL) {
      for (const [row, kind] of (["text", "checkbox", "radio", "list"] as const).entries()) {
        const rect = transformRect(STORED_SHEETS[page].toPage, {
          x1: 50,
          y1: 100 + 50 * row,
          x2: 90,
          y2: 140 + 50 * row,
        });
        form.add({ kind, name: `${kind} ${page}`, page, rect });
      }
    }
  });
  await withOpenFile(bytes, undefined, async (document) => {
    const pictures: ImageData[] = [];
    for (const page of ALL) {
      const canvas = await drawPageAsPicture(document, page, { scale: 1, markups: true });
      const { width, height } = canvas;
      const context = new OffscreenCanvas(width, height).getContext("2d")!;
      context.drawImage(canvas, 0, 0);
      pictures.push(context.getImageData(0, 0, width, height));
    }
    expect(unlikeFirst(pictures, 0.5)).toEqual([]);
  });
});

test("markups look alike on the thumbnails of all sheets", async () => {
  const pictures: ImageData[] = [];
  for (const page of ALL) {
    await drawn(page, "count", [300, 250]);
    await drawn(page, "note", [100, 250]);
    measuredLine(page, { x: 400, y: 300 });
    const canvas = document.createElement("canvas");
    await screen.adapter.renderThumbnail(page + 1, canvas, 300, { markups: true });
    pictures.push(canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height));
  }
  expect(unlikeFirst(pictures, 2)).toEqual([]);
});

for (const [what, way] of Object.entries(SLOW_WAYS)) test(what, () => compare(way, SOME));
for (const [what, way] of Object.entries(WAYS)) test(what, () => compare(way));

async function compare(way: (page: number) => unknown, pages: readonly number[] = ALL): Promise<void> {
  const results: [string, string][] = [];
  for (const page of pages) results.push([STORED_SHEETS[page].name, JSON.stringify(await way(page))]);
  const [[, first]] = results;
  expect(first).not.toMatch(/^(?:null|\[\]|\[""\])$/);
  const others = results.filter(([, result]) => result !== first);
  expect({ first, others: Object.fromEntries(others) }).toEqual({ first, others: {} });
}
