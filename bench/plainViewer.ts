/*
 * Shows a PDF in the renderer library's own viewer, laid over the application's page, and measures
 * the time until the first page is painted. The caller gets the open document and a close function
 * that takes everything down again. While it is open, the result can go to savePlainly, which
 * times a save of it.
 */
import { cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import { loadRenderer } from "@quorvel/viewer/document/renderer/loadRenderer";
import plainWorker from "pdfjs-dist/build/pdf.worker.min.mjs?url";

/** The first page is what the measurements look at. */
const FIRST_PAGE = 1;

/** The viewer that comes with the renderer library, as it comes, in a window of the application's size. */
export async function openInPlainViewer(bytes: Uint8Array) {
  const library = await loadRenderer();
  // The viewer module reads this global while it loads, so it has to be set before the import.
  Object.assign(globalThis, { pdfjsLib: library });
  const { EventBus, PDFLinkService, PDFViewer } = await import("pdfjs-dist/web/pdf_viewer.mjs");
  await import("pdfjs-dist/web/pdf_viewer.css");
  const container = document.createElement("div");
  container.style.cssText = "position:fixed;z-index:1000;inset:0;overflow:auto;background:#fff";
  container.append(Object.assign(document.createElement("div"), { className: "pdfViewer" }));
  document.body.append(container);
  const port = new Worker(plainWorker, { type: "module" });
  const worker = new (library as unknown as PlainLibrary).PDFWorker({ port });
  await worker.promise; // ours waits for no worker either

  // The clock starts once the modules are loaded and the worker is ready, so neither counts.
  const begun = performance.now();
  const eventBus = new EventBus();
  const linkService = new PDFLinkService({ eventBus });
  const viewer = new PDFViewer({ container, eventBus, linkService });
  linkService.setViewer(viewer);
  // Listening starts before the document is opened, so the event can't be missed. Other painted
  // pages are passed over.
  const painted = new Promise<void>((resolve) => {
    eventBus.on("pagerendered", ({ pageNumber }: { pageNumber: number }) => pageNumber === FIRST_PAGE && resolve());
  });
  eventBus.on("pagesinit", () => {
    viewer.currentScaleValue = "page-fit";
  });
  // The library transfers the data to its worker, which empties the array. The copy keeps the
  // caller's bytes usable.
  const task = library.getDocument({ data: bytes.slice(), worker, cMapUrl: cmapBaseUrl() } as never);
  const pdf = (await task.promise) as unknown as PlainDocument;
  viewer.setDocument(pdf as never);
  await painted;
  const time = performance.now() - begun;
  // The worker was handed in, so the library doesn't end it. It is terminated after destroy, which
  // still needs its answer.
  const close = async () => {
    viewer.setDocument(null as never);
    await task.destroy();
    port.terminate();
    container.remove();
  };
  return { viewer, container, pdf, time, close };
}

interface PlainLibrary {
  readonly PDFWorker: new (options: { port: Worker }) => { readonly promise: Promise<void> };
}

interface PlainDocument {
  readonly annotationStorage: { setValue(key: string, value: object): void };
  saveDocument(): Promise<Uint8Array>;
}

/** How long the plain viewer takes to save one text that was written on the first page. */
export async function savePlainly({ pdf }: { readonly pdf: PlainDocument }): Promise<number> {
  // Values stored under this prefix are written as new annotations on saving. pageIndex counts
  // from 0, unlike FIRST_PAGE.
  pdf.annotationStorage.setValue("pdfjs_internal_editor_0", {
    annotationType: 3,
    color: [0, 0, 0],
    fontSize: 10,
    value: "Changed",
    pageIndex: 0,
    rect: [100, 100, 200, 120],
    rotation: 0,
    structTreeParentId: null,
  });
  const begun = performance.now();
  await pdf.saveDocument();
  return performance.now() - begun;
}
