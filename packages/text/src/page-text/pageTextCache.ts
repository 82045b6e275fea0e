import { inPieces } from "@quorvel/core/atOnce";
import { Emitter } from "@quorvel/core/events/emitter";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { TextRun, TextRunOptions } from "@quorvel/viewer/document/textRun";
import { type PageTextOptions, pageTextSteps } from "./building/buildPageText";
import type { PageText } from "./building/pageText";

/** The part of an open drawing that texts are built from. */
export interface TextDocument {
  readonly pageCount: number;
  textRuns(page: number, options?: TextRunOptions): Promise<readonly TextRun[]>;
}

export interface PageTextCacheOptions {
  /** How many pages are kept. */
  readonly capacity?: number;
  readonly build?: PageTextOptions;
  /** What of the page's text is read. */
  readonly read?: TextRunOptions;
}

interface PageTextEvents {
  /** A page's text was built and stored. */
  "text-loaded": { readonly page: number };
  /** All pages were forgotten: each may stand elsewhere now. */
  "texts-forgotten": undefined;
}

const DEFAULT_CAPACITY = 20;
/** Of the words that are kept, in characters: those of some thousand sheets. */
const MAX_WORDS = 40_000_000;
/** A busy sheet's text takes longer to build than the page may stand still. */
const BUILDING_MS = 10;

/** Builds the texts of a drawing's pages when they are first wanted, and keeps the most recently used ones. */
export class PageTextCache {
  readonly capacity: number;
  /** A listener that fails stops neither the others nor the cache; its error still surfaces. */
  readonly events = new Emitter<PageTextEvents>({
    onListenerError: (error) =>
      queueMicrotask(() => {
        throw error;
      }),
  });
  readonly #document: TextDocument;
  readonly #buildOptions: PageTextOptions | undefined;
  readonly #readOptions: TextRunOptions | undefined;
  /** Least recently used first. */
  readonly #texts = new Map<number, PageText>();
  readonly #builds = new Map<number, Promise<PageText>>();
  readonly #words = new Map<number, Promise<string>>();
  #wordsLength = 0;

  constructor(document: TextDocument, { capacity = DEFAULT_CAPACITY, build, read }: PageTextCacheOptions = {}) {
    this.#document = document;
    this.#buildOptions = build;
    this.#readOptions = read;
    this.capacity = Math.max(1, Math.floor(capacity));
  }

  get size(): number {
    return this.#texts.size;
  }

  async get(page: number): Promise<PageText> {
    const { pageCount } = this.#document;
    if (!Number.isInteger(page) || page < 0 || page >= pageCount) {
      throw new RangeError(`PageTextCache: page ${page} outside 0..${pageCount - 1}`);
    }
    const text = this.#texts.get(page);
    if (text) {
      this.#store(page, text);
      return text;
    }
    return this.#builds.get(page) ?? this.#startBuild(page);
  }

  /**
   * The same text without the places of its characters. That is read in a fraction of the time, and kept for far more
   * pages, so that a set of sheets can be searched again at once.
   */
  words(page: number): Promise<string> {
    const text = this.#texts.get(page)?.text;
    if (text !== undefined) return Promise.resolve(text);
    return this.#words.get(page) ?? this.#readWords(page);
  }

  /** The page's text if it is there; it doesn't count as used. */
  peek(page: number): PageText | undefined {
    return this.#texts.get(page);
  }

  /** Forgets one page, or all. */
  invalidate(page?: number): void {
    if (page === undefined) {
      this.#texts.clear();
      this.#builds.clear();
      this.#words.clear();
      this.#wordsLength = 0;
      this.events.emit("texts-forgotten");
    } else {
      this.#texts.delete(page);
      this.#builds.delete(page);
      this.#words.delete(page);
    }
  }

  #startBuild(page: number): Promise<PageText> {
    const build: Promise<PageText> = this.#buildText(page).then(
      (text) => {
        if (this.#endBuild(page, build)) {
          this.#store(page, text);
          this.events.emit("text-loaded", { page });
        }
        return text;
      },
      (error) => {
        this.#endBuild(page, build);
        throw error;
      },
    );
    this.#builds.set(page, build);
    return build;
  }

  #readWords(page: number): Promise<string> {
    const reading: Promise<string> = this.#buildText(page, { ...this.#readOptions, withoutAdvances: true }).then(
      ({ text }) => {
        if (this.#words.get(page) !== reading) return text;
        // What is searched next is the first page again: to forget the oldest would leave nothing of use.
        if (this.#wordsLength + text.length > MAX_WORDS) this.#words.delete(page);
        else this.#wordsLength += text.length;
        return text;
      },
      (error) => {
        if (this.#words.get(page) === reading) this.#words.delete(page);
        throw error;
      },
    );
    this.#words.set(page, reading);
    return reading;
  }

  async #buildText(page: number, read = this.#readOptions): Promise<PageText> {
    const steps = pageTextSteps(page, await this.#document.textRuns(page, read), this.#buildOptions);
    return inPieces(steps, pauseEvery(BUILDING_MS));
  }

  /** False when the build was invalidated while it ran. */
  #endBuild(page: number, build: Promise<PageText>): boolean {
    return this.#builds.get(page) === build && this.#builds.delete(page);
  }

  #store(page: number, text: PageText): void {
    this.#texts.delete(page);
    this.#texts.set(page, text);
    for (const oldest of this.#texts.keys()) {
      if (this.#texts.size <= this.capacity) return;
      this.#texts.delete(oldest);
    }
  }
}
