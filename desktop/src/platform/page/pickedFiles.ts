/** Tells files of the disk from files that the page made, and finds the paths of the first. */
export class PickedFiles {
  readonly #picked = new WeakSet<File>();
  readonly #asked = new Map<number, File>();
  readonly #findPath: (id: number) => Promise<string>;
  #lastId = 0;

  /** `findPath` has the host look at the file that `take` gives for this id, and answers its path. */
  constructor(findPath: (id: number) => Promise<string>) {
    this.#findPath = findPath;
    // Before the page's own listeners, which may ask for the path at once.
    window.addEventListener("change", ({ target }) => this.#note((target as HTMLInputElement | null)?.files), true);
    window.addEventListener("drop", ({ dataTransfer }) => this.#note(dataTransfer?.files), true);
    window.addEventListener("paste", ({ clipboardData }) => this.#note(clipboardData?.files), true);
  }

  path(file: File): Promise<string> | null {
    if (!this.#picked.has(file)) return null;
    const id = ++this.#lastId;
    this.#asked.set(id, file);
    return this.#findPath(id).finally(() => this.#asked.delete(id));
  }

  take(id: number): File | null {
    return this.#asked.get(id) ?? null;
  }

  #note(files: FileList | null | undefined): void {
    for (const file of files ?? []) this.#picked.add(file);
  }
}
