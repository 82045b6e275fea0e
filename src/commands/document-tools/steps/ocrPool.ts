import type { PageIndex } from "@quorvel/core/pageCounting";
import type { OcrEngine } from "@quorvel/text/ocr/engine/ocrEngine";
import type { OcrWord } from "@quorvel/text/ocr/textLayer";
import { Cancelled } from "./cancelled";

/** Of a longer file only the first pages are read. */
export const MOST_OCR_PAGES = 300;
const WATCH_MS = 100;

export interface OcrWatch {
  readonly isCancelled: () => boolean;
  /** As several pages are read at a time, this is how many are done and one: from 1. */
  readonly onPage: (page: number, pages: number) => void;
}

export interface ReadFile {
  readonly found: ReadonlyMap<PageIndex, readonly OcrWord[]>;
  /** Pages that were left alone since they have text. */
  readonly hadText: number;
  readonly read: number;
  /** Of the file. */
  readonly pages: number;
}

/** Reads the scanned pages of one file after the other, several at a time, each with an engine that is kept. */
export class PageOcrPool {
  readonly #engines: (Promise<OcrEngine> | undefined)[] = [];
  #isClosed = false;

  constructor(private readonly workers: number) {}

  async readFile(bytes: Uint8Array, { isCancelled, onPage }: OcrWatch): Promise<ReadFile> {
    const [{ openPlainDocument }, { ocrReadPage, pageHasText }] = await Promise.all([
      import("@quorvel/viewer/document/opening/plainDocument"),
      import("@quorvel/text/ocr/engine"),
    ]);
    const isStopped = () => this.#isClosed || isCancelled();
    if (isStopped()) throw new Cancelled();
    const { document, close } = await openPlainDocument(bytes);
    const watch = setInterval(() => isCancelled() && void this.close(), WATCH_MS);
    const pages = Math.min(document.numPages, MOST_OCR_PAGES);
    const found = new Map<PageIndex, readonly OcrWord[]>();
    let [next, done, hadText, hasFailed] = [1, 0, 0, false];
    if (pages > 0) onPage(1, pages);

    const readPages = async (slot: number) => {
      while (next <= pages && !hasFailed) {
        if (isStopped()) throw new Cancelled();
        const number = next++;
        const page = await document.getPage(number);
        try {
          if (await pageHasText(page)) hadText++;
          else found.set(number - 1, await ocrReadPage(page, await this.#engine(slot)));
        } finally {
          page.cleanup();
        }
        done++;
        if (done < pages) onPage(done + 1, pages);
      }
    };
    const reader = (slot: number) =>
      readPages(slot).catch((error) => {
        hasFailed = true;
        this.#end(slot);
        throw isStopped() ? new Cancelled() : error;
      });
    try {
      const slots = Array.from({ length: Math.max(1, Math.min(this.workers, pages)) }, (_, slot) => reader(slot));
      const failures = (await Promise.allSettled(slots)).flatMap((slot) => (slot.status === "rejected" ? slot : []));
      const first = failures.find(({ reason }) => reason instanceof Cancelled) ?? failures[0];
      if (first) throw first.reason;
      return { found, hadText, read: found.size, pages: document.numPages };
    } finally {
      clearInterval(watch);
      await close();
    }
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    for (const slot of this.#engines.keys()) this.#end(slot);
  }

  async #engine(slot: number): Promise<OcrEngine> {
    const { startOcrEngine } = await import("@quorvel/text/ocr/engine/ocrEngine");
    if (this.#isClosed) throw new Cancelled();
    this.#engines[slot] ??= startOcrEngine("eng");
    return this.#engines[slot];
  }

  #end(slot: number): void {
    const engine = this.#engines[slot];
    this.#engines[slot] = undefined;
    engine?.then((started) => started.end()).catch(() => {}); // one that didn't start needs no end
  }
}
