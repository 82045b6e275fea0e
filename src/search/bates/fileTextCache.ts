import { type FileFacts, fileKey, SAVED_LIMITS } from "../added-files/savedFiles";
import type { PlainPage } from "./pageTexts";

/** Keeps the text of the files that were read last. */
export class FileTextCache {
  readonly #files = new Map<string, readonly PlainPage[]>();
  #chars = 0;

  /** Where the text of the searched files came from. */
  readonly counts = { filesRead: 0, fromIndex: 0, fromDisk: 0 };

  get(file: FileFacts): readonly PlainPage[] | null {
    return this.#files.get(fileKey(file)) ?? null;
  }

  /** The oldest ones make room. A file that needs all of it, and more, isn't kept. */
  add(file: FileFacts, pages: readonly PlainPage[]): void {
    const key = fileKey(file);
    this.#drop(key);
    const chars = charsOf(pages);
    if (chars > SAVED_LIMITS.chars) return;
    this.#files.set(key, pages);
    this.#chars += chars;
    for (const oldest of this.#files.keys()) {
      if (this.#chars <= SAVED_LIMITS.chars) break;
      this.#drop(oldest);
    }
  }

  #drop(key: string): void {
    this.#chars -= charsOf(this.#files.get(key) ?? []);
    this.#files.delete(key);
  }
}

export function charsOf(pages: readonly PlainPage[]): number {
  return pages.reduce((sum, { spaced, joined }) => sum + spaced.length + joined.length, 0);
}
