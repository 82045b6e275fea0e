/*
 * Runs the exports in a real browser, through their dialogs and directly, and checks the files
 * that would have been downloaded. Before each test a two-page drawing with one hidden markup is
 * opened, and object URLs and link clicks are intercepted so that each saved file lands in
 * `downloads` under its file name. Tests that need another PDF first call `end`, then open their
 * own bytes and assign `drawing` and `end` again, so that the cleanup closes the drawing that is
 * open last. Results are read from those blobs and from the toast text.
 */
import { renderPageArea } from "@app/commands/content/picture-and-snip/areaPictures";
import { setPdfLayerVisibility } from "@app/commands/markup-and-view/layers";
import { openForCommands } from "@app/commands/pages/testCommands";
import { openBytes } from "@app/drawings/opening/openBytes";
import { formsStore } from "@app/forms/formsStore";
import { installForms } from "@app/forms/openForm";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import { testForm } from "@quorvel/forms/fields/testForm";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { unzipSync } from "fflate";
import { useEffect, useEffectEvent } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ExportDialog } from "./dialogs/ExportDialog";
import { exportDialog, openExportDialog } from "./dialogs/exportDialogs";
import { PostScriptDialog } from "./dialogs/PostScriptDialog";
import { SaveImagesDialog } from "./dialogs/SaveImagesDialog";
import { useExportRun } from "./dialogs/useExportRun";
import { exportDrawing } from "./exportDrawing";
import { saveAsImages } from "./saveImages";
import { saveAsPostScript } from "./savePostScript";

let drawing: Drawing;
let root: Root;
let end: () => Promise<void>;
const downloads = new Map<string, Blob>();

beforeEach(async () => {
  const text = (words: string) => `BT /F1 10 Tf 20 50 Td (${words}) Tj ET`;
  ({ drawing, end } = await openForCommands(testDrawing([text("Ground floor"), text("Roof")])));
  const square = createAnnotation("square", { page: 0, box: { x1: 10, y1: 10, x2: 90, y2: 90 }, rotation: 0 });
  // Hidden, so that exports have something to leave out: the toasts checked below count it as "1
  // hidden markup left out."
  drawing.store.add([{ ...square, flags: { ...square.flags, hidden: true } }]);
  downloads.clear();
  const blobs = new Map<string, Blob>();
  // Taken before the spy is installed; calling `URL.createObjectURL` inside the mock would call
  // the mock again without end.
  const make = URL.createObjectURL;
  vi.spyOn(URL, "createObjectURL").mockImplementation((blob) => {
    const address = make(blob);
    blobs.set(address, blob as Blob);
    return address;
  });
  // Must be a `function`, as an arrow function wouldn't get the clicked link as `this`. The link's
  // address leads back to the blob recorded above, and nothing is really downloaded.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    downloads.set(this.download, blobs.get(this.href)!);
  });
  root = createRoot(document.body.appendChild(document.createElement("div")));
});

afterEach(async () => {
  root.unmount();
  vi.restoreAllMocks();
  await end();
});

const dialog = () => document.querySelector("dialog")!;
/**
 * Matches the whole text of a button, so finding "Save zip" also proves that the label isn't "Save
 * image". It gives undefined when there is no match, which `vi.waitFor` retries.
 */
const button = (text: string) => [...dialog().querySelectorAll("button")].find((one) => one.textContent === text)!;

/**
 * Sets a field the way a person would. React remembers the last value set through the element
 * itself and ignores an event that brings no change, so the setter of the prototype is used to get
 * past that. The event has to bubble because React listens at the root.
 */
function choose(label: string, value: string): void {
  const field = dialog().querySelector<HTMLSelectElement | HTMLInputElement>(`[aria-label="${label}"]`)!;
  const prototype = field instanceof HTMLSelectElement ? HTMLSelectElement.prototype : HTMLInputElement.prototype;
  Object.getOwnPropertyDescriptor(prototype, "value")!.set!.call(field, value);
  field.dispatchEvent(new Event(field instanceof HTMLSelectElement ? "change" : "input", { bubbles: true }));
}

test("the drawing is saved as another kind of file, and its dialog closes", async () => {
  openExportDialog(true);
  root.render(<ExportDialog />);
  await vi.waitFor(() => expect(button("Export")).toBeTruthy());
  choose("Format", "txt");
  button("Export").click();
  await vi.waitFor(() => expect(exportDialog.get().open).toBeNull());
  // A form feed separates the two pages.
  expect(await downloads.get("plan.txt")!.text()).toBe("Ground floor\n\fRoof");
  expect(appStore.get().toast?.text).toBe("Exported plan.txt. 1 hidden markup left out.");
});

test("what a hidden layer holds is in no copy", async () => {
  await end();
  const file = new TestFile();
  const layers = "/OCProperties << /OCGs [6 0 R] /D << /Order [6 0 R] >> >>";
  file.object(1, `<< /Type /Catalog /Pages 2 0 R ${layers} >>`);
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 200 100] >>");
  const resources = "<< /Font << /F1 5 0 R >> /Properties << /L1 6 0 R >> >>";
  file.object(3, `<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources ${resources} >>`);
  // The black rectangle and "Prices" lie between BDC and EMC and so belong to layer L1, while
  // "Walls" comes after EMC and belongs to no layer. The rectangle covers the whole page, so one
  // pixel tells whether the layer is drawn.
  const prices = "/OC /L1 BDC 0 0 200 100 re f BT /F1 10 Tf 20 20 Td (Prices) Tj ET EMC";
  file.stream(4, "", `${prices} BT /F1 10 Tf 20 50 Td (Walls) Tj ET`);
  file.object(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  file.object(6, "<< /Type /OCG /Name (Prices) >>");
  ({ drawing, end } = await openForCommands(file.table([...file.offsets.keys()], "/Root 1 0 R").bytes()));
  const cornerOf = async () => {
    const canvas = await renderPageArea(0, { x1: 0, y1: 0, x2: 9, y2: 9 }, 1);
    return canvas.getContext("2d")!.getImageData(4, 4, 1, 1).data[0];
  };
  // The red channel is 0 under the black rectangle and 255 on the white page once the layer is
  // off. This shows that hiding took effect before the text is exported.
  expect(await cornerOf()).toBe(0);
  setPdfLayerVisibility(appStore.get().pdfLayers[0].id, false);
  expect(await cornerOf()).toBe(255);
  await exportDrawing("txt", { signal: new AbortController().signal, onProgress: () => {} });
  expect(await downloads.get("plan.txt")!.text()).toBe("Walls");
});

test("a picture has the notes whose program left it to others how they look", async () => {
  await end();
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 100 100] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] >>");
  // The note has no /AP entry, so the file itself doesn't say how it looks and the program has to
  // draw it.
  file.object(4, "<< /Type /Annot /Subtype /Text /C [1 0 0] /F 4 /Contents (Check) /Rect [40 40 60 60] >>");
  ({ drawing, end } = await openForCommands(file.table([...file.offsets.keys()], "/Root 1 0 R").bytes()));
  await exportDrawing("png", { signal: new AbortController().signal, onProgress: () => {} });
  const snip = await renderPageArea(0, { x1: 0, y1: 0, x2: 100, y2: 100 }, 1);
  for (const picture of [await createImageBitmap(downloads.get("plan.png")!), snip]) {
    const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
    context.drawImage(picture, 0, 0);
    const { data } = context.getImageData(0, 0, picture.width, picture.height);
    // The page has no content of its own. On plain white each channel is 255, so a value below 128
    // can only come from the note.
    expect(data.some((value) => value < 128)).toBe(true);
  }
});

test("what was filled in and typed onto a sheet is in its text", async () => {
  await end();
  const file = new TestFile();
  file.object(
    1,
    "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /DA (/Helv 10 Tf) /NeedAppearances true >> >>",
  );
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 200 100] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] >>");
  const field = "/Type /Annot /Subtype /Widget /FT /Tx /T (name) /V (Smith Ltd)";
  // The field has a value but no appearance stream, and it lies at y 70 to 90, above the typed
  // text at y 10 to 40. That is why "Smith Ltd" is expected before "Agreed".
  file.object(4, `<< ${field} /P 3 0 R /F 4 /Rect [10 70 190 90] >>`);
  ({ drawing, end } = await openForCommands(file.table([...file.offsets.keys()], "/Root 1 0 R").bytes()));
  const typed = createAnnotation("freetext", {
    ...{
      page: 0,
      box: { x1: 10, y1: 10, x2: 190, y2: 40 },
      rotation: 0,
      font: { family: "Helvetica", size: 10, colour: BLACK },
    },
    ...{ kind: "plain", callout: null, align: "left", verticalAlign: "top", autoSize: "none" },
  });
  drawing.store.add([{ ...typed, contents: "Agreed" }]);
  await exportDrawing("txt", { signal: new AbortController().signal, onProgress: () => {} });
  expect((await downloads.get("plan.txt")!.text()).split(/\s*\n\s*/)).toEqual(["Smith Ltd", "Agreed"]);
});

test("what a field shows as a number is one in Excel", async () => {
  await end();
  const uninstall = installForms(() => {});
  // Separator style 2 writes a point between thousands and a comma before the decimals, here with
  // two decimals and a euro sign after the number. The doubled backslash leaves the escape for the
  // form's own script to read.
  const format = 'AFNumber_Format(2, 2, 0, 0, " \\u20ac", false);';
  const price = { entries: "/FT /Tx", format };
  ({ drawing, end } = await openForCommands(testForm({ price, fee: price, note: { entries: "/FT /Tx" } })));
  // The form model appears some time after the drawing is open, and typing needs it.
  const form = await vi.waitUntil(() => formsStore.get().model);
  for (const [name, text] of Object.entries({ price: "1.234,5", fee: "12,5", note: "7,50" })) form.typeText(name, text);
  await exportDrawing("xlsx", { signal: new AbortController().signal, onProgress() {} });
  const files = unzipSync(new Uint8Array(await downloads.get("plan.xlsx")!.arrayBuffer()));
  const sheet = new TextDecoder().decode(files["xl/worksheets/sheet1.xml"]);
  // The pattern picks up numeric cells after `<v>` and text cells after `preserve">`. "1.234,5"
  // becomes the number 1234.50 through the format of its field, while `note` has no format, so
  // "7,50" stays text.
  expect(sheet.match(/(?<=<v>|preserve">)[^<]+/g)).toEqual(["1234.50", "12.50", "7,50"]);
  uninstall();
});

test("several pictures come in one zip", async () => {
  root.render(<SaveImagesDialog />);
  await vi.waitFor(() => expect(button("Save zip")).toBeTruthy());
  // The drawing has two pages, so "3" selects none: the label falls back to "Save image" and the
  // button is disabled.
  choose("Pages to save", "3");
  await vi.waitFor(() => expect(button("Save image").disabled).toBe(true));
  choose("Pages to save", "");
  choose("Image type", "tiff");
  // An empty range selects both pages again, but a single TIFF holds them, so the label stays
  // "Save image" and only the button's state changes.
  await vi.waitFor(() => expect(button("Save image").disabled).toBe(false));
  choose("Image type", "png");
  await vi.waitFor(() => expect(button("Save zip")).toBeTruthy());
  button("Save zip").click();
  await vi.waitFor(() => expect(downloads.has("plan images.zip")).toBe(true));
  const files = unzipSync(new Uint8Array(await downloads.get("plan images.zip")!.arrayBuffer()));
  expect(Object.keys(files)).toEqual(["plan-p01.png", "plan-p02.png"]);
});

test("pictures in a zip have names that every system takes", async () => {
  // The backslash and the colon must not reach the names inside the zip, where a backslash could
  // be read as a folder.
  Object.assign(drawing, { name: "Block A\\Level 2: plan.pdf" });
  await exportDrawing("png", { signal: new AbortController().signal, onProgress() {} });
  const [zip] = downloads.values();
  const names = Object.keys(unzipSync(new Uint8Array(await zip.arrayBuffer())));
  expect(names).toEqual(["Block A Level 2 plan page 1.png", "Block A Level 2 plan page 2.png"]);
});

test("pages are saved for printers, as lines where they can be", async () => {
  root.render(<PostScriptDialog />);
  await vi.waitFor(() => expect(button("Save .ps")).toBeTruthy());
  const kinds = async () => (await downloads.get("plan.ps")!.text()).match(/%%QuorvelPage.*/g);
  choose("Resolution in dpi", "20");
  button("Save .ps").click();
  await vi.waitFor(() => expect(downloads.has("plan.ps")).toBe(true));
  // Vector output is off at the start, so both pages are written as pictures.
  expect(await kinds()).toEqual(["%%QuorvelPage: picture", "%%QuorvelPage: picture"]);
  expect(appStore.get().toast?.text).toBe("PostScript saved. 1 hidden markup left out.");
  downloads.clear();
  // A successful run only closes the dialog through `exportDialog`, which this test doesn't use to
  // render it. The same component stays mounted with its options, and its button reads "Save .ps"
  // again once the run is over.
  await vi.waitFor(() => expect(button("Save .ps")).toBeTruthy());
  dialog().querySelector<HTMLInputElement>("input[type=checkbox]")!.click();
  // An open end runs to the last page, so "2-" selects page 2 alone and one vector page is
  // expected.
  choose("Pages to save", "2-");
  await vi.waitFor(() => expect(button("Save .ps").disabled).toBe(false));
  button("Save .ps").click();
  await vi.waitFor(() => expect(downloads.has("plan.ps")).toBe(true));
  expect(await kinds()).toEqual(["%%QuorvelPage: vector"]);
});

test("printers don't get what is only for the screen", async () => {
  // Opens a page with nothing on it but a red button with the given annotation flags, saves it and
  // returns the PostScript. Each call replaces the blob stored as "plan.ps", so the text is that
  // of the latest file.
  const written = async (flags: number, vector: boolean) => {
    await end();
    const file = new TestFile();
    file.object(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] >> >>");
    file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 200 100] >>");
    file.object(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] >>");
    const button = "/Type /Annot /Subtype /Widget /FT /Btn /Ff 65536 /T (send) /AP << /N 5 0 R >>";
    file.object(4, `<< ${button} /P 3 0 R /F ${flags} /Rect [10 10 190 90] >>`);
    file.stream(5, "/Type /XObject /Subtype /Form /BBox [0 0 180 80]", "1 0 0 rg 0 0 180 80 re f");
    ({ drawing, end } = await openForCommands(file.table([...file.offsets.keys()], "/Root 1 0 R").bytes()));
    const run = { signal: new AbortController().signal, onProgress() {} };
    expect(await saveAsPostScript({ level: 2, dpi: 20, range: "", vector }, run)).toBe(true);
    return downloads.get("plan.ps")!.text();
  };
  // In a PDF, annotation flag 2 means hidden and 4 means print. With 0 the button is visible on
  // screen but not meant for paper, so its output has to equal that of the hidden one, both as a
  // picture and as vectors.
  const [hidden, printed] = [2, 4];
  for (const vector of [false, true]) {
    const blank = await written(hidden, vector);
    expect(await written(0, vector)).toBe(blank);
    expect(await written(printed, vector)).not.toBe(blank);
  }
});

test("nothing is saved when it was stopped or isn't allowed", async () => {
  const control = new AbortController();
  // The first progress call aborts the run while it is under way. `exportDrawing` then returns
  // false without reporting a failure.
  const stopped = exportDrawing("png", { signal: control.signal, onProgress: () => control.abort() });
  expect(await stopped).toBe(false);
  setSessionPermissions(drawing, { saveCopy: false, print: true, markupAlert: false });
  // Refused by the session before any page is read, even though this signal is never aborted.
  expect(await exportDrawing("txt", { signal: new AbortController().signal, onProgress() {} })).toBe(false);
  expect(downloads.size).toBe(0);
});

/**
 * An export that settles only when its signal is aborted, so the test decides when it ends. It
 * resolves to false like a run that saved nothing, and `useExportRun` then looks at the reason for
 * the abort.
 */
function EndlessExport() {
  const { start, close } = useExportRun();
  const begin = useEffectEvent(() =>
    start(({ signal }) => new Promise((resolve) => signal.addEventListener("abort", () => resolve(false)))),
  );
  useEffect(() => void begin(), []);
  return (
    <DialogShell title="Export" onClose={close}>
      Saving...
    </DialogShell>
  );
}

test("an export that ends with its drawing's time in front says so", async () => {
  root.render(<EndlessExport />);
  await vi.waitFor(() => expect(dialog()).not.toBeNull());
  await openBytes(testDrawing([""]), "other.pdf");
  // The toast names the drawing the export began with, which `drawing` still holds, and not
  // "other.pdf".
  await vi.waitFor(() =>
    expect(appStore.get().toast?.text).toBe(`Export was stopped: ${drawing.name} is no longer in front.`),
  );
});

test("pictures of a damaged page aren't taken for whole ones", async () => {
  await end();
  // Object 5 claims to be compressed with Flate but holds bytes that can't be unpacked, which
  // damages page 1 and leaves page 2 whole.
  const bytes = testDrawing(["", "0 0 90 90 re f"], { more: (file) => file.stream(5, "/Filter /FlateDecode", "torn") });
  ({ drawing, end } = await openForCommands(bytes));
  const run = { signal: new AbortController().signal, onProgress() {} };
  const images = { dpi: 72, range: "", quality: 90, oneTiff: true, tiffCompression: "none", markups: true } as const;
  await saveAsImages({ ...images, format: "png" }, run);
  // The file is still saved, with a warning added. No hidden markup is mentioned, as the square
  // from the setup belonged to the drawing that was closed.
  expect(appStore.get().toast?.text).toBe("Images saved. Page 1 is damaged: parts of it are missing.");
  await saveAsPostScript({ level: 3, dpi: 72, range: "", vector: true }, run);
  expect(appStore.get().toast?.text).toBe("PostScript saved. Page 1 is damaged: parts of it are missing.");
});
