import type { PickedFile } from "@quorvel/core/bridge/files";

/**
 * Tells files of the disk from files that the page made, and numbers the first. The host asks the browser for the path
 * behind a number: what the page says of it counts for nothing.
 */
export class PickedFiles {
  readonly #picked = new WeakSet<File>();
  readonly #numbered: File[] = [];

  constructor() {
    // Before the page's own listeners, which may hand the file on at once.
    window.addEventListener("change", ({ target }) => this.#note((target as HTMLInputElement | null)?.files), true);
    window.addEventListener("drop", ({ dataTransfer }) => this.#note(dataTransfer?.files), true);
    window.addEventListener("paste", ({ clipboardData }) => this.#note(clipboardData?.files), true);
  }

  /** Null for a file that the page made itself. */
  numberOf(file: File): PickedFile | null {
    if (!this.#picked.has(file)) return null;
    const known = this.#numbered.indexOf(file);
    return known >= 0 ? known : this.#numbered.push(file) - 1;
  }

  at(number: PickedFile): File | null {
    return this.#numbered[number] ?? null;
  }

  #note(files: FileList | null | undefined): void {
    for (const file of files ?? []) this.#picked.add(file);
  }
}
