import { wait } from "@quorvel/core/events/wait";
import { type LibraryBackend, type LibraryItem, ownerOfBlob } from "../store/libraryItems";
import { noteOpening, withOwnOpening } from "./ownOpenings";
import type { ProjectsApi } from "./ProjectsApi";

/** Nobody waits longer for a server to see what else there is. */
const PATIENCE_MS = 4000;

/** The spaces of shared projects, on the session server. An item is known here once it was listed or stored. */
export class ProjectSpaceBackend implements LibraryBackend {
  readonly #known = new Map<string, LibraryItem>();
  /** Where known items are, and those that were just deleted. */
  readonly #spaces = new Map<string, string>();

  constructor(
    private readonly api: () => ProjectsApi,
    /** The ids of the shared projects. */
    private readonly projects: () => Iterable<string>,
  ) {}

  spaceOf(id: string): string | null {
    return this.#known.get(id)?.space ?? null;
  }

  async getItem(id: string): Promise<LibraryItem | null> {
    return this.#known.get(id) ?? null;
  }

  async listSpace(space: string): Promise<readonly LibraryItem[]> {
    const items = (await this.api().items(space)).map(withOwnOpening);
    const ids = new Set(items.map(({ id }) => id));
    for (const { id, space: place } of this.#known.values()) if (place === space && !ids.has(id)) this.#forget(id);
    for (const item of items) this.#learn(item);
    return items;
  }

  /** A space that can't be reached counts as empty, and one that doesn't answer as it was. */
  async listAll(): Promise<readonly LibraryItem[]> {
    const late = wait(PATIENCE_MS);
    const lists = [...this.projects()].map(async (space) => {
      const items = await Promise.race([this.listSpace(space).catch(() => []), late]);
      return items ?? [...this.#known.values()].filter((item) => item.space === space);
    });
    return (await Promise.all(lists)).flat();
  }

  async putItem(item: LibraryItem): Promise<void> {
    const { opened } = item;
    const known = this.#known.get(item.id);
    const isJustOpened = known && JSON.stringify({ ...known, opened }) === JSON.stringify(item);
    const stored = isJustOpened ? item : await this.api().putItem(item.space, { ...item, opened: null });
    noteOpening(item);
    this.#learn(withOwnOpening(stored));
  }

  async deleteItems(ids: readonly string[]): Promise<void> {
    for (const [space, some] of this.#bySpace(ids, (id) => id)) {
      await this.api().deleteItems(space, some);
      for (const id of some) this.#known.delete(id);
    }
  }

  async readBlob(key: string): Promise<Uint8Array | null> {
    const space = this.spaceOf(ownerOfBlob(key));
    return space === null ? null : this.api().readBlob(space, key);
  }

  async writeBlob(key: string, bytes: Uint8Array): Promise<void> {
    const space = this.spaceOf(ownerOfBlob(key));
    if (space === null) throw new Error("The session server doesn't know that file.");
    await this.api().writeBlob(space, key, bytes);
  }

  async deleteBlobs(keys: readonly string[]): Promise<void> {
    for (const [space, some] of this.#bySpace(keys, ownerOfBlob)) await this.api().deleteBlobs(space, some);
    for (const key of keys) if (!this.#known.has(ownerOfBlob(key))) this.#spaces.delete(ownerOfBlob(key));
  }

  /** Whether these bytes lie on the server, also those of an item that was just deleted. */
  holds(key: string): boolean {
    return this.#spaces.has(ownerOfBlob(key));
  }

  /** For an item that has moved on from there. */
  async deleteFrom(space: string, id: string): Promise<void> {
    await this.api().deleteItems(space, [id]);
    if (this.spaceOf(id) === space) this.#forget(id);
  }

  /** Undoes, as far as the server still answers, that an item was stored. `before` is where it was on the server. */
  async takeBack({ id, space }: LibraryItem, before: LibraryItem | null): Promise<void> {
    this.#forget(id);
    if (before) this.#learn(before);
    await this.api()
      .deleteItems(space, [id])
      .catch(() => {});
  }

  #forget(id: string): void {
    this.#known.delete(id);
    this.#spaces.delete(id);
  }

  #learn(item: LibraryItem): void {
    this.#known.set(item.id, item);
    this.#spaces.set(item.id, item.space);
  }

  #bySpace(names: readonly string[], idOf: (name: string) => string): Map<string, string[]> {
    const spaces = new Map<string, string[]>();
    for (const name of names) {
      const space = this.#spaces.get(idOf(name));
      if (space !== undefined) spaces.set(space, [...(spaces.get(space) ?? []), name]);
    }
    return spaces;
  }
}
