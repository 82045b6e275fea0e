/*
 * Runs light copies and web pages against a real opened drawing in the browser, with only the
 * desktop bridge and, once, the lock step replaced. Each test starts from a fresh one-page drawing
 * full of tiny squares, and reads results from the returned values, the app store and the pixels
 * of the finished file. The shared `drawing` and `end` belong to the drawing that is open at the
 * moment, so a test that opens another must reassign both for the cleanup to work.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import type { WebPageRequest, WebPageResult } from "@quorvel/core/bridge/shell";
import { joinBytes } from "@quorvel/core/bytes";
import { PDFDict, PDFDocument, PDFHexString, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeLightCopy } from "./lightCopy";
import { openWebPageDialog, webPageDialog } from "./openWebPageDialog";
import { addWebPage, WEB_PAGE_MAX_BYTES, webPageToPdf } from "./webPages";

let drawing: Drawing;
let end: () => Promise<void>;

/**
 * A grid of 30 by 30 squares, each half a point wide and one point apart, from (20, 20) up to (49,
 * 49). Item 31 sits at (21, 21). All are well below the 2 points that the flattening test uses as
 * its limit.
 */
const hatching = Array.from({ length: 900 }, (_, at) => `${20 + (at % 30)} ${20 + Math.floor(at / 30)} 0.5 0.5 re f`);

beforeEach(async () => {
  // The squares are filled blue. The long diagonal line after them is too large to be flattened.
  ({ drawing, end } = await openForCommands(testDrawing([`0 0 1 rg ${hatching.join("\n")}\n5 5 m 90 90 l S`])));
});

afterEach(async () => {
  // Takes the desktop stub away again; the last test depends on starting without one.
  vi.unstubAllGlobals();
  webPageDialog.show(null);
  await end();
});

/**
 * Only `saveCopy` is refused, which is the permission that both makeLightCopy and addWebPage ask
 * for.
 */
const FORBIDDEN = { saveCopy: false, print: true, markupAlert: false };

test("a light copy has its small detail in a picture that covers nothing else", async () => {
  const plain = (await makeLightCopy({ outside: true, flatten: null }))!;
  expect(plain.name).toBe("plan light.pdf");
  expect(plain.report.bytesAfter).toBeLessThanOrEqual(plain.report.bytesBefore);

  const flat = (await makeLightCopy({ outside: true, flatten: { maxSize: 2, dpi: 144 } }))!;
  expect(flat.flatten).toMatchObject({ pagesFlattened: 1, itemsFlattened: 900 });
  // The size before is that of the source, not of the flattened file in between, so it equals the
  // plain run. A flattened page also rules out `kept`.
  expect(flat.report).toMatchObject({ bytesBefore: plain.report.bytesBefore, kept: false });
  const { withOpenFile } = await import("@quorvel/convert/pictures/openFile");
  const { drawPageAsPicture } = await import("@quorvel/convert/pictures/drawnPages");
  await withOpenFile(flat.bytes, undefined, async (document) => {
    const canvas = await drawPageAsPicture(document, 0, { scale: 2, markups: false });
    // Takes points counted from the bottom left and reads the canvas from the top. At scale 2, a y
    // of 20 is the row at the canvas height minus 41.
    const colourAt = (x: number, y: number) => [
      ...canvas.getContext("2d")!.getImageData(x * 2, canvas.height - y * 2 - 1, 1, 1).data,
    ];
    // This spot lies beside the squares and off the diagonal, so it must stay white: the picture
    // may not bring a background of its own.
    expect(colourAt(80, 20)).toEqual([255, 255, 255, 255]);
    const [red, , blue] = colourAt(30, 40);
    // Inside the grid, blue only has to outweigh red clearly. A picture that is scaled again need
    // not give back pure blue.
    expect(blue! - red!).toBeGreaterThan(30);
  });

  // Comes last, since the copies above need the permission.
  setSessionPermissions(drawing, FORBIDDEN);
  expect(await makeLightCopy({ outside: true, flatten: null })).toBeNull();
});

test("a light copy is as protected as its drawing, and says that it isn't signed", async () => {
  const locked = new Uint8Array([1]);
  const lock = vi.spyOn(engineInFront(), "lockBytes").mockResolvedValue(locked);
  // Compares identity, which proves that the bytes handed out are the ones that lockBytes
  // returned.
  expect((await makeLightCopy({ outside: true, flatten: null }))?.bytes).toBe(locked);
  lock.mockRestore();
  // Closes the drawing from beforeEach first. The new `end` below is then the one that afterEach
  // calls.
  await end();
  // A trailing PDF comment with this key is enough for the drawing to count as signed here; no
  // real signature is needed.
  const signed = new TextEncoder().encode("% /ByteRange\n");
  ({ drawing, end } = await openForCommands(joinBytes([testDrawing([""]), signed])));
  expect(await makeLightCopy({ outside: true, flatten: null })).toBeNull();
  expect(appStore.get().toast?.text).toBe("This drawing is signed.");
  expect(await makeLightCopy({ outside: true, flatten: null, allowSigned: true })).not.toBeNull();
});

const REQUEST: WebPageRequest = {
  ...{ url: "https://plans.example.org/b", size: "A4", landscape: false, margin: "normal", backgrounds: true },
};

/**
 * Stands in for the desktop bridge and gives the same reply to every print, whatever the request.
 */
function printing(reply: WebPageResult): void {
  vi.stubGlobal("quorvelDesktop", { printWebPage: async () => reply, tokenOf: async () => null });
}

test("a web page is named after its title, and says where it is from", async () => {
  const bytes = testDrawing(["", ""]);
  printing({ ok: true, bytes, title: " Plans: Level 2 / Rev B", url: REQUEST.url });
  const page = await webPageToPdf(REQUEST);
  if ("error" in page) throw new Error(page.error);
  // The colon and the slash become spaces, runs of spaces shrink to one and the ends are trimmed.
  expect(page.name).toBe("Plans Level 2 Rev B.pdf");
  const { context } = await PDFDocument.load(page.bytes, { updateMetadata: false });
  const source = context.lookup(context.trailerInfo.Info, PDFDict).lookup(PDFName.of("SourceURL"), PDFHexString);
  expect(source.decodeText()).toBe(REQUEST.url);

  expect(await addWebPage({ mode: "insert", after: 1 }, REQUEST)).toBeNull();
  // One page plus the two printed ones makes three, and the view moves to page 2, the first
  // inserted one.
  expect([appStore.get().doc.pages.length, appStore.get().page]).toEqual([3, 2]);
  setSessionPermissions(frontDrawing()!, FORBIDDEN);
  expect(await addWebPage({ mode: "create" }, REQUEST)).toBe("Not allowed in this session.");
});

// The three ways to fail: the desktop's own message is passed on, one byte over the limit is
// turned down before parsing, and nine zero bytes fail while being loaded.
test.each<readonly [what: string, reply: WebPageResult, error: string]>([
  ["a refusal", { ok: false, error: "That address is not allowed." }, "That address is not allowed."],
  [
    "too much",
    { ok: true, bytes: new Uint8Array(WEB_PAGE_MAX_BYTES + 1), title: "", url: "" },
    "The page could not be read.",
  ],
  ["no PDF", { ok: true, bytes: new Uint8Array(9), title: "", url: "" }, "The page could not be read."],
])("%s changes nothing", async (_, reply, error) => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  printing(reply);
  expect(await addWebPage({ mode: "insert", after: 1 }, REQUEST)).toBe(error);
  expect(appStore.get().doc.pages.length).toBe(1);
});

test("web pages need the desktop", () => {
  openWebPageDialog("create");
  expect([webPageDialog.get().open, appStore.get().toast?.text]).toEqual([
    null,
    "Adding a web page works in the desktop app only.",
  ]);
  // The reply is never used. Opening the dialog only looks for the print function and, for
  // inserting, a drawing that is ready.
  printing({ ok: false, error: "" });
  openWebPageDialog("insert", 1);
  expect(webPageDialog.get().open).toEqual({ mode: "insert", after: 1 });
});
