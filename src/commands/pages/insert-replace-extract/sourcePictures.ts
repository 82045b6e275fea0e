import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import { rotatedSize } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { freePixels } from "@quorvel/viewer/rendering/picture-cache/freeCanvas";

/** How long the renderer keeps a file open after its last picture, in milliseconds. */
const PATIENCE = 3000;

/** The file that pictures were last drawn of: they are asked for by the hundred. */
let held: { readonly bytes: Uint8Array; readonly document: Promise<PdfDocument> } | null = null;
let working = 0;
let closing: ReturnType<typeof setTimeout> | undefined;

/** Reads or draws a file that pages are taken from. */
export async function withSource<Result>(
  { bytes }: Pick<InsertSource, "bytes">,
  work: (document: PdfDocument) => Promise<Result>,
): Promise<Result> {
  clearTimeout(closing);
  working++;
  try {
    return await work(await documentOf(bytes));
  } finally {
    working--;
    if (working === 0) closing = setTimeout(close, PATIENCE);
  }
}

/** Draws a page of a file that pages are taken from, so many pixels wide. */
export function renderSourceThumb(
  source: Pick<InsertSource, "bytes">,
  page: PageNumber,
  canvas: HTMLCanvasElement,
  width: number,
): Promise<void> {
  return withSource(source, async (document) => {
    const { cropBox, rotation } = document.geometry(page - 1);
    const size = rotatedSize({ width: rectWidth(cropBox), height: rectHeight(cropBox) }, rotation);
    const whole = { page: page - 1, rotation, region: null, devicePixelRatio: 1, role: "page" } as const;
    const picture = await document.render({ ...whole, zoom: width / size.width });
    canvas.width = picture.width;
    canvas.height = picture.height;
    const context = canvas.getContext("2d");
    if ("data" in picture.pixels) context?.putImageData(picture.pixels, 0, 0);
    else context?.drawImage(picture.pixels, 0, 0);
    freePixels(picture.pixels);
  });
}

function documentOf(bytes: Uint8Array): Promise<PdfDocument> {
  if (held?.bytes !== bytes) {
    close();
    held = { bytes, document: open(bytes) };
  }
  return held.document;
}

async function open(bytes: Uint8Array): Promise<PdfDocument> {
  const [{ cmapBaseUrl, openPdfWithRenderer }, { RENDERER_WORKER_SCRIPT }] = await Promise.all([
    import("@quorvel/viewer/document/opening"),
    import("@quorvel/viewer/document/renderer/loadRenderer"),
  ]);
  return openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl(), rendererSrc: RENDERER_WORKER_SCRIPT });
}

function close(): void {
  held?.document.then((document) => document.destroy()).catch(() => {}); // one that didn't open needs no closing
  held = null;
}
