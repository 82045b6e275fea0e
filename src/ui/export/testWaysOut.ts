/*
 * Runs a drawing through the application's exports inside a browser page and collects the bytes
 * that each one gives out. A drawing is opened, markups are added, hidden, redacted and deleted,
 * and then the entries of WAYS run one after another. Files arrive in the shared list "sent",
 * either through a replaced link click or pushed by the entry itself. After each way the list is
 * emptied into the result, together with what the person was told. The replaced click and fetch
 * stay in place, so each run needs a page of its own.
 */
import { setSessionServer } from "@app/collab/hubSettings";
import { drawingInFront } from "@app/collab/session/view/startingSession";
import { emptySigner, requestForm } from "@app/collab/signing-requests/panel/requestForm";
import { sendOpenDrawing } from "@app/collab/signing-requests/panel/sending";
import { TestSessionServer } from "@app/collab/test-server/TestSessionServer";
import { renderPageArea } from "@app/commands/content/picture-and-snip/areaPictures";
import { applyRedactionMarks } from "@app/commands/content/redaction-marks/applying";
import { markTextForRedaction } from "@app/commands/content/redaction-marks/marks";
import { saveProtectedCopy, saveUnprotectedCopy } from "@app/commands/document-tools/protectedCopies";
import { extractPages } from "@app/commands/pages/insert-replace-extract/extracting";
import { print } from "@app/commands/pages/print/print";
import { downloadWithMarkups } from "@app/drawings/exporting/pdfCopies";
import { saveMarkupsAsXfdf } from "@app/drawings/exporting/saveMarkups";
import { downloadMarkupsCsv, downloadMarkupsSummary } from "@app/drawings/exporting/summaries";
import { openBytes } from "@app/drawings/opening/openBytes";
import { tabsInstalled } from "@app/drawings/tabs/drawingTabs";
import { exportMarkupsXml } from "@app/markuplist/outputs/markupsXml";
import { defaultDisciplines } from "@app/model/sheets/sheetNumbers";
import { closeCompare } from "@app/search/compare/comparison/closeCompare";
import { runningComparison, startComparison } from "@app/search/compare/comparison/runningComparison";
import { saveChangeList } from "@app/search/compare/comparison/saveChangeList";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { startApp } from "@app/ui/shell/start/startPage";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { wait } from "@quorvel/core/events/wait";
import { BLACK } from "@quorvel/core/geometry/colour";
import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { messageOf } from "@quorvel/core/messageOf";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { saveSplitByDiscipline } from "../document-tools/disciplines/saveByDiscipline";
import { saveSplitCopy } from "../document-tools/split/splitCopies";
import { closeTable, readTable } from "../text-tools/table-extraction/readTable";
import { tableRows } from "../text-tools/table-extraction/tableCells";
import { saveTableAsCsv } from "../text-tools/table-extraction/tableFiles";
import { tableStore } from "../text-tools/table-extraction/tableStore";
import { type ExportFormat, exportDrawing } from "./exportDrawing";
import { makeLightCopy } from "./light-copy-and-web-page/lightCopy";
import { saveAsImages } from "./saveImages";
import { saveAsPostScript } from "./savePostScript";

/** A file that left the application. */
export interface SentFile {
  readonly way: string;
  readonly name: string;
  /** In Base64. */
  readonly bytes: string;
  /**
   * The error message if the way failed, otherwise the text of the toast, or nothing. Files of the
   * same way carry the same text.
   */
  readonly told: string;
}

/**
 * The controller is not kept, so nothing can abort these exports.
 */
const run = { signal: new AbortController().signal, onProgress: () => {} };
const images = { dpi: 72, range: "", quality: 90, oneTiff: true, tiffCompression: "none" } as const;
const printed = { markups: true, watermark: "", grayscale: false, quality: "normal", layout: null } as const;
const passwords = { openPassword: "key", permissionsPassword: "owner", permissions: DEFAULT_PERMISSIONS };
const disciplines = {
  rows: defaultDisciplines,
  moves: new Map(),
  renames: new Map(),
  indexPage: false,
  insertInSet: false,
};
const formats: readonly ExportFormat[] = ["docx", "xlsx", "pptx", "txt", "rtf", "html", "png", "jpeg"];

/**
 * The keys are the names by which the test looks up files, so a renamed key must be renamed there
 * too. The functions use SERVER and sent, which are declared further down; that works because none
 * is called before the module has loaded.
 */
const WAYS: Readonly<Record<string, () => Promise<unknown>>> = {
  "PDF with markups": downloadWithMarkups,
  ...Object.fromEntries(formats.map((format) => [format, () => exportDrawing(format, run)])),
  picture: () => saveAsImages({ ...images, format: "png", markups: true }, run),
  "picture without markups": () => saveAsImages({ ...images, format: "png", markups: false }, run),
  "PostScript of lines": () => saveAsPostScript({ level: 3, dpi: 72, range: "", vector: true }, run),
  "PostScript of pixels": () => saveAsPostScript({ level: 3, dpi: 72, range: "", vector: false }, run),
  "light copy": async () => {
    const copy = await makeLightCopy({ outside: false, flatten: null });
    // This copy is returned and not downloaded, so it is put in the list by hand. If there is no
    // copy, the way yields no file.
    return copy && sent.push([copy.name, copy.bytes]);
  },
  "protected copy": () => saveProtectedCopy(passwords),
  "unprotected copy": () => saveUnprotectedCopy("owner"),
  "split copy": () => saveSplitCopy({ kind: "pages", every: 1 }),
  "copies by discipline": () =>
    saveSplitByDiscipline({ ...disciplines, sheets: [{ page: 1, number: "A-101", title: "", revision: "" }] }, true),
  snip: async () => {
    // Page 0 from corner to corner, as the test's sheet is 400 by 300.
    const area = await renderPageArea(0, { x1: 0, y1: 0, x2: 400, y2: 300 }, 1);
    sent.push(["snip.png", new Uint8Array(await (await area.convertToBlob()).arrayBuffer())]);
  },
  "signing request": async () => {
    const server = new TestSessionServer();
    // The original is kept because downloads are read with fetch as well. Requests to SERVER are
    // answered in the page by the test server, and others pass through to the network or to a
    // blob.
    const { fetch } = window;
    window.fetch = async (input, init) =>
      String(input).startsWith(SERVER) ? server.answer(new Request(input, init)) : fetch(input, init);
    setSessionServer(SERVER);
    const { id: drawingId, pageIds } = frontDrawing()!;
    const field = { drawingId, pageId: pageIds[0], rect: { x1: 300, y1: 10, x2: 390, y2: 40 } };
    const signer = { ...emptySigner(), name: "Bob", email: "bob@site.example", field };
    requestForm.set({ email: "ann@site.example", signers: [signer] });
    await sendOpenDrawing();
    // What the server received is what counts as sent, not what the panel had prepared.
    for (const { title, pdf } of server.requests) sent.push([title, pdf]);
  },
  "drawing of a session": async () => {
    const { name, note, read } = await drawingInFront();
    sent.push([name, await read()]);
    // The note is returned, not shown, so it is put in a toast, where sendEveryWay looks for what
    // was told.
    showToast(note ?? "");
  },
  "comparison report": async () => {
    // The other side of the comparison is a bare page of the same size as the test's sheet.
    await startComparison(testPdf({ 3: testPage("/MediaBox [0 0 400 300]") }), "empty.pdf", { chosenRevised: false });
    // Looks every 50 ms until the comparison is no longer busy. The loop also ends if there is no
    // running comparison.
    while (runningComparison()?.state?.busy) await wait(50);
    await saveChangeList("pdf");
    closeCompare();
  },
  "table of a page": async () => {
    await readTable(0, { x1: 0, y1: 0, x2: 400, y2: 60 });
    // Words and grid are taken out before the table is closed, so the saving below does not depend
    // on what the store holds afterwards.
    const { words, grid } = tableStore.get();
    closeTable();
    if (grid) await saveTableAsCsv(tableRows(words, grid), 0);
  },
  "extracted page": () => extractPages([1], true, false),
  "printed PDF": () => print({ ...printed, range: "all", comments: true, download: true }),
  "markups summary": downloadMarkupsSummary,
  "markups CSV": downloadMarkupsCsv,
  "markups XML": exportMarkupsXml,
  "markups XFDF": () => saveMarkupsAsXfdf(false),
};

const SERVER = "http://sessions.example";
/**
 * Queue between the ways and sendEveryWay. Entries wait here until the way that made them has
 * ended.
 */
const sent: [name: string, data: Uint8Array][] = [];

/** Starts the application in this page, opens a drawing, hides and redacts things in it, and sends it out in every way. */
export async function sendEveryWay(file: string): Promise<SentFile[]> {
  const downloads: Promise<void>[] = [];
  // Must be in place before a way runs. A click on a link then saves nothing to disk; its address
  // is read at once and the bytes are queued under the download name.
  HTMLAnchorElement.prototype.click = function (this: HTMLAnchorElement) {
    const read = async (address: string, name: string) => {
      sent.push([name, new Uint8Array(await (await fetch(address)).arrayBuffer())]);
    };
    downloads.push(read(this.href, this.download));
  };
  document.body.append(Object.assign(document.createElement("div"), { id: "root" }));
  startApp();
  await tabsInstalled;
  // Each character of the decoded text stands for one byte, so its code is the byte.
  const bytes = Uint8Array.from(atob(file), (character) => character.charCodeAt(0));
  await openBytes(bytes, "Łódź.pdf");
  await engineInFront().settleBackgroundWork();
  await hideAndRedact();

  const files: SentFile[] = [];
  // One at a time, because the ways share the open drawing, the toast and the queue. Run side by
  // side, a file could be filed under the wrong way.
  for (const [way, send] of Object.entries(WAYS)) {
    // Without this, a way that shows no toast would be credited with the text of the one before
    // it.
    appStore.set({ toast: null });
    // A way that fails doesn't end the run: its error becomes a message, and the next way follows.
    const refusal = await send().then(() => "", messageOf);
    // A click returns before its bytes are read, so the queue is complete only after this. Reads
    // of earlier ways are in the list too, but have long settled.
    await Promise.all(downloads);
    const told = refusal || (appStore.get().toast?.text ?? "");
    // Taking everything out with splice leaves the queue empty for the next way. Two queued files
    // give two entries, and none gives no entry.
    for (const [name, data] of sent.splice(0)) files.push({ way, name, bytes: base64Of(data), told });
  }
  return files;
}

const FONT = { family: "Helvetica", size: 12, colour: BLACK };

/**
 * Builds a box 300 wide and 24 high, so y1 = 100 gives 50 to 350 across and 100 to 124 up. The
 * extra fields are spread last and replace what createAnnotation set, which is how a box gets its
 * layer, its flags or a callout.
 */
function textBox(id: string, contents: string, y1: number, fillColour: Colour, fields: Partial<Annotation> = {}) {
  const box: Rect = { x1: 50, y1, x2: 350, y2: y1 + 24 };
  const look = { align: "left", verticalAlign: "top", autoSize: "none", kind: "plain", callout: null } as const;
  const markup = createAnnotation("freetext", {
    id,
    page: 0,
    box,
    rotation: 0,
    font: FONT,
    contents,
    fillColour,
    ...look,
  });
  return { ...markup, author: "Łukasz", ...fields } as Annotation;
}

/**
 * Lies over the middle word of the boxes at y1 = 100. "Client " takes about 34 units in Helvetica
 * at size 12, so from the left edge at 50 the word begins near 85.
 */
const NAME: Rect = { x1: 85, y1: 100, x2: 150, y2: 124 };

/** Markups of every kind that says something, with a word that is to be redacted. */
function secretsOver(area: Rect): Annotation[] {
  // The test takes pixels of this colour for SECRET9. This fill and those of the other boxes must
  // match its COLOURS, or a leak into a picture would go unseen.
  const orange: Colour = { r: 255, g: 128, b: 0, a: 1 };
  const contents = "Client SECRET9 pays";
  const common = { page: 0, contents };
  const points = [
    { x: 20, y: 60 },
    { x: 50, y: 112 },
  ];
  const note = { icon: "Comment", open: false, state: null, stateModel: null, count: null } as const;
  return [
    textBox("text box", contents, 100, orange),
    textBox("callout", contents, 100, orange, { kind: "callout", callout: { points, ending: "OpenArrow" } }),
    createAnnotation("stamp", { ...common, box: area, rotation: 0, name: "SECRET9", image: null }),
    createAnnotation("text", { ...common, ...note, position: { x: area.x1, y: area.y2 } }),
    createAnnotation("highlight", { ...common, quads: [quadFromRect(area)] }),
    createAnnotation("ink", {
      ...common,
      strokes: [
        [
          { x: 60, y: 110 },
          { x: 300, y: 112 },
        ],
      ],
      highlighter: false,
    }),
  ];
}

/**
 * Prepares one case of each thing that may be held back: a markup on a hidden layer, one that
 * isn't printed, a deleted one, redacted ones and a hidden layer of the PDF. The order matters.
 * The markups must exist before redaction is applied, and the deletion comes after it, so a copy
 * made from the file has to leave out a markup that the file may still hold.
 */
async function hideAndRedact(): Promise<void> {
  const adapter = engineInFront();
  const shown = textBox("shown", "Łódź Привет 平面図", 250, { r: 255, g: 255, b: 0, a: 1 });
  const { flags } = shown;
  adapter
    .annotationStore()!
    .add([
      shown,
      textBox("internal", "INTERNAL7", 200, { r: 255, g: 0, b: 255, a: 1 }, { data: { layer: "Internal" } }),
      textBox("screen", "SCREENONLY8", 150, { r: 0, g: 255, b: 255, a: 1 }, { flags: { ...flags, print: false } }),
      textBox("deleted", "DELETED5", 60, { r: 128, g: 0, b: 0, a: 1 }),
      ...secretsOver(NAME),
    ]);
  markTextForRedaction(0, [quadFromRect(NAME)], "");
  await applyRedactionMarks(null); // the drawing's file has the other markups now
  adapter.annotationStore()!.remove("deleted");
  const layers = [...appStore.get().layers, { name: "Internal", visible: false, locked: false }];
  appStore.set({ layers });
  // The layers are given to the store and to the adapter alike, so that panels and engine agree on
  // what is hidden.
  adapter.setLayers(layers);
  const prices = appStore.get().pdfLayers.find(({ name }) => name === "Prices");
  if (prices) await adapter.setPdfLayerVisible(prices.id, false);
}

function base64Of(bytes: Uint8Array): string {
  // btoa takes one character per byte. Mapping and joining avoids passing a large file as separate
  // arguments of one call, which can exceed the engine's limit.
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}
