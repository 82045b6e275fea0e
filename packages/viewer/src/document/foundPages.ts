import { loadRenderer } from "./renderer/loadRenderer";
import type { LoadingTask, MainWorker, RendererDocument, RendererLibrary } from "./renderer/rendererLibrary";

/** The kinds of the annotations on each page; null for a page that can't be read. */
export type FoundPages = readonly (readonly string[] | null)[];

/** The pages looked at. */
const MOST_PAGES = 100;
/** Some damaged files keep the renderer busy for ever. */
const MOST_MS = 3000;

/** What the renderer finds in a file that isn't shown: no pages where it refuses the file, null where that can't be told. */
export function pagesFound(bytes: Uint8Array, library?: RendererLibrary): Promise<FoundPages | null> {
  return withDocument<FoundPages>(bytes, library, [], async (document) => {
    const pages: (string[] | null)[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = number <= MOST_PAGES ? await document.getPage(number).catch(() => null) : null;
      const annotations = (await page?.getAnnotations({ intent: "any" }).catch(() => null)) ?? [];
      const kinds = annotations.map(({ subtype }) => subtype);
      pages.push(page && kinds.filter(isVisibleKind));
    }
    return pages;
  });
}

/** Popups belong to others, and what has no kind is never drawn. */
const isVisibleKind = (kind: string | null) => kind !== null && kind !== "Popup";

/** The file written anew with all pages as the renderer reads them, which loses layers; null when that fails. */
export function writtenByRenderer(bytes: Uint8Array, library?: RendererLibrary): Promise<Uint8Array | null> {
  return withDocument(bytes, library, null, async (document) => document.extractPages([{ document: null }]));
}

async function withDocument<Result>(
  bytes: Uint8Array,
  library: RendererLibrary | undefined,
  refused: Result,
  read: (document: RendererDocument) => Promise<Result>,
): Promise<Result | null> {
  let worker: MainWorker | undefined;
  let task: LoadingTask | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    const { getDocument, PDFWorker } = library ?? (await loadRenderer());
    worker = new PDFWorker();
    await worker.promise; // on a busy machine its start takes longer than all that follows
    const late = new Promise<null>((resolve) => {
      timer = setTimeout(resolve, MOST_MS, null);
    });
    task = getDocument({ data: bytes.slice(), worker, disableWorkerRendering: true });
    return await Promise.race([task.promise.then(read, () => refused), late]);
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
    void task?.destroy().catch(() => {});
    worker?.destroy(); // one that is kept busy never hears that it should end
  }
}
