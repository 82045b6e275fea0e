/*
 * Sets up real viewers on generated drawings for tests and waits for what they show. `testViewers`
 * must be called where vitest can register its hooks; each test then gets a new host, which all
 * its viewers share. Viewers and documents are noted as they are made, so that the hook after the
 * test can destroy them.
 */
import { afterEach, beforeEach, vi } from "vitest";
import { openPdfWithRenderer } from "../document/opening/openPdfWithRenderer";
import type { PdfDocument } from "../document/pdf-document/pdfDocument";
import { testDrawing } from "../document/testDrawings";
import { PdfViewer } from "./pdf-viewer/pdfViewer";
import type { ViewerEvents, ViewerOptions } from "./pdf-viewer/viewerOptions";

export const A4 = { width: 595, height: 842 };
const INK = "0.2 0.4 0.6 rg 50 50 300 400 re f";

/** Gives a test file viewers in a host of 1000 by 800 pixels, and takes away all that its tests leave. */
export function testViewers() {
  let host: HTMLElement;
  const viewers: PdfViewer[] = [];
  const documents: PdfDocument[] = [];

  beforeEach(() => {
    host = document.createElement("div");
    host.style.cssText = "position:fixed;left:0;top:0;width:1000px;height:800px";
    document.body.append(host);
  });

  afterEach(async () => {
    // `splice(0)` empties the list as it hands the items over, so the next test doesn't destroy
    // them again. Viewers go before their documents.
    for (const viewer of viewers.splice(0)) viewer.destroy();
    host.remove();
    await Promise.all(documents.splice(0).map((opened) => opened.destroy()));
  });

  async function drawing(pageCount: number): Promise<PdfDocument> {
    const opened = await openPdfWithRenderer(testDrawing(Array<string>(pageCount).fill(INK), A4));
    documents.push(opened);
    return opened;
  }

  return {
    host: () => host,
    drawing,
    async viewerOn(pageCount: number, options: ViewerOptions = {}): Promise<PdfViewer> {
      const viewer = new PdfViewer(host, options);
      // Noted before `open`, so that a viewer whose opening fails is destroyed too.
      viewers.push(viewer);
      await viewer.open(await drawing(pageCount));
      return viewer;
    },
  };
}

/**
 * The returned array goes on filling as events come in; events from before the call are not in it.
 */
export function recorded<Name extends keyof ViewerEvents>(viewer: PdfViewer, name: Name): ViewerEvents[Name][] {
  const payloads: ViewerEvents[Name][] = [];
  viewer.events.on(name, (payload) => payloads.push(payload));
  return payloads;
}

/** Waits until the page is drawn as it is shown. */
export async function drawn(viewer: PdfViewer, page: number): Promise<void> {
  // Page 2 at zoom 1.5 needs a key that begins with "2|1.5|". The closing bar keeps zoom 1 from
  // matching 1.5.
  const isDrawn = () => viewer.bitmapOf(page)?.main?.startsWith(`${page}|${viewer.zoom}|`);
  await vi.waitUntil(isDrawn, 10_000);
}
