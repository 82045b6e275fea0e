/*
 * Implements the library's local store with three maps, for items, file contents and single
 * values. Contents and values are copied on their way in and out, while items are handed over as
 * they are, so callers must not alter them.
 */
import type { LibraryItem, LocalBackend } from "./libraryItems";

/** Keeps everything until the page is closed, where the browser has no storage for it. */
export class MemoryBackend implements LocalBackend {
  readonly #items = new Map<string, LibraryItem>();
  readonly #blobs = new Map<string, Uint8Array>();
  readonly #values = new Map<string, unknown>();

  async getItem(id: string): Promise<LibraryItem | null> {
    return this.#items.get(id) ?? null;
  }

  async listSpace(space: string): Promise<readonly LibraryItem[]> {
    return [...this.#items.values()].filter((item) => item.space === space);
  }

  async listAll(): Promise<readonly LibraryItem[]> {
    return [...this.#items.values()];
  }

  async putItem(item: LibraryItem): Promise<void> {
    this.#items.set(item.id, item);
  }

  async deleteItems(ids: readonly string[]): Promise<void> {
    for (const id of ids) this.#items.delete(id);
  }

  async readBlob(key: string): Promise<Uint8Array | null> {
    // A copy, so that writing into the result can't change what is stored.
    return this.#blobs.get(key)?.slice() ?? null;
  }

  async writeBlob(key: string, bytes: Uint8Array): Promise<void> {
    this.#blobs.set(key, bytes.slice());
  }

  async deleteBlobs(keys: readonly string[]): Promise<void> {
    for (const key of keys) this.#blobs.delete(key);
  }

  async getKv(key: string): Promise<unknown> {
    return structuredClone(this.#values.get(key) ?? null);
  }

  async setKv(key: string, value: unknown): Promise<void> {
    if (value === null) this.#values.delete(key);
    else this.#values.set(key, structuredClone(value));
  }

  async changeKv<Value>(key: string, change: (value: unknown) => Value): Promise<Value> {
    // Nothing is awaited between reading and storing, so no other call can slip in and have its
    // change lost. When `change` gives null, `setKv` removes the key; when it throws, the old
    // value stays.
    const value = change(structuredClone(this.#values.get(key) ?? null));
    await this.setKv(key, value);
    return value;
  }
}
