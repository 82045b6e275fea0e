import { loadRenderer } from "./renderer/loadRenderer";
import {
  ANNOTATION_MODE,
  type LoadingTask,
  type MainWorker,
  type RendererDocument,
  type RendererLibrary,
  type RendererPage,
} from "./renderer/rendererLibrary";

export interface FoundPage {
  /** Of the annotations. */
  readonly kinds: readonly string[];
  /** How many operations draw the page itself; null where they weren't counted. */
  readonly operations: number | null;
}

/** Null for a page that can't be read. */
export type FoundPages = readonly (FoundPage | null)[];

/** The pages looked at. */
const MOST_PAGES = 100;
/** Some damaged files keep the renderer busy for ever. */
const MOST_MS = 3000;
/** The operations of heavy pages aren't waited for. */
const COUNTING_MS = 250;

/** What the renderer finds in a file that isn't shown: no pages where it refuses the file, null where that can't be told. */
export function pagesFound(bytes: Uint8Array, library?: RendererLibrary): Promise<FoundPages | null> {
  return withDocument<FoundPages>(bytes, library, [], async (document) => {
    const pages: (FoundPage | null)[] = [];
    const shown: (RendererPage | null)[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = number <= MOST_PAGES ? await document.getPage(number).catch(() => null) : null;
      const annotations = (await page?.getAnnotations({ intent: "any" }).catch(() => null)) ?? [];
      const kinds = annotations.map(({ subtype }) => subtype);
      pages.push(page && { kinds: kinds.filter(isVisibleKind), operations: null });
      shown.push(page);
    }
    const counts = await countedOperations(shown);
    return pages.map((page, index) => page && { ...page, operations: counts[index] ?? null });
  });
}

/** Of the first pages, as many as there is time for. */
async function countedOperations(pages: readonly (RendererPage | null)[]): Promise<(number | null)[]> {
  const counts: (number | null)[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<"late">((resolve) => {
    timer = setTimeout(resolve, COUNTING_MS, "late");
  });
  for (const page of pages) {
    const list = page?.getOperatorList({ annotationMode: ANNOTATION_MODE.none }).catch(() => null) ?? null;
    const found = await Promise.race([list, late]);
    if (found === "late") break;
    counts.push(found?.fnArray.length ?? null);
  }
  clearTimeout(timer);
  return counts;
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
