import { type LibraryBackend, type LibraryItem, markupsKey, ownerOfBlob } from "../store/libraryItems";
import type { ProjectSpaceBackend } from "./ProjectSpaceBackend";

type Blobs = ReadonlyMap<string, Uint8Array>;

/**
 * Keeps the spaces of shared projects on the session server and all others in this browser. An item that moves from one to
 * the other is there whole before it goes where it was. Should that break off, both have it, and this browser's counts.
 */
export class CombinedLibraryBackend implements LibraryBackend {
  /** Bytes are written before their item is: those of new items wait here, since only the item tells where they belong. */
  readonly #early = new Map<string, Map<string, Uint8Array>>();

  constructor(
    private readonly local: LibraryBackend,
    private readonly server: ProjectSpaceBackend,
    private readonly isShared: (space: string) => boolean,
  ) {}

  async getItem(id: string): Promise<LibraryItem | null> {
    return (await this.local.getItem(id)) ?? this.server.getItem(id);
  }

  async listSpace(space: string): Promise<readonly LibraryItem[]> {
    return this.isShared(space) ? this.#withoutLocal(await this.server.listSpace(space)) : this.local.listSpace(space);
  }

  async listAll(): Promise<readonly LibraryItem[]> {
    const [local, shared] = await Promise.all([this.local.listAll(), this.server.listAll()]);
    return [...local, ...(await this.#withoutLocal(shared))];
  }

  async #withoutLocal(items: readonly LibraryItem[]): Promise<readonly LibraryItem[]> {
    const ids = new Set((await this.local.listAll()).map(({ id }) => id));
    return items.filter(({ id }) => !ids.has(id));
  }

  async putItem(item: LibraryItem): Promise<void> {
    const { id, space } = item;
    const early: Blobs = this.#early.get(id) ?? new Map();
    this.#early.delete(id);
    const local = await this.local.getItem(id);
    const remote = local ? null : await this.server.getItem(id);
    // Somebody who was taken out of a project still has its items open: they stay where they are.
    const isForServer = this.isShared(space) || remote?.space === space;
    const isMoving = isForServer ? local !== null || (remote !== null && remote.space !== space) : remote !== null;
    const blobs = isMoving ? new Map([...(await this.#blobsOf(id)), ...early]) : early;
    if (isForServer) await this.#putOnServer(item, blobs, remote);
    else await this.#putHere(item, blobs);
    if (!isMoving) return;
    if (remote) return this.server.deleteFrom(remote.space, id);
    await this.local.deleteItems([id]);
    await this.local.deleteBlobs([id, markupsKey(id)]);
  }

  async #blobsOf(id: string): Promise<Blobs> {
    const blobs = new Map<string, Uint8Array>();
    for (const key of [id, markupsKey(id)]) {
      const bytes = await this.readBlob(key);
      if (bytes) blobs.set(key, bytes);
    }
    return blobs;
  }

  async #putHere(item: LibraryItem, blobs: Blobs): Promise<void> {
    for (const [key, bytes] of blobs) await this.local.writeBlob(key, bytes);
    await this.local.putItem(item);
  }

  /** The server takes bytes only for an item that it has. */
  async #putOnServer(item: LibraryItem, blobs: Blobs, before: LibraryItem | null): Promise<void> {
    await this.server.putItem(item);
    try {
      for (const [key, bytes] of blobs) await this.server.writeBlob(key, bytes);
    } catch (error) {
      // Others would find a file without its contents.
      if (before?.space !== item.space) await this.server.takeBack(item, before);
      throw error;
    }
  }

  async deleteItems(ids: readonly string[]): Promise<void> {
    const here = await this.#localOf(ids, (id) => id);
    await this.server.deleteItems(ids.filter((id) => !here.has(id)));
    await this.local.deleteItems([...here]);
  }

  async readBlob(key: string): Promise<Uint8Array | null> {
    const owner = ownerOfBlob(key);
    const early = this.#early.get(owner)?.get(key);
    if (early) return early.slice();
    const isHere = this.server.spaceOf(owner) === null || (await this.local.getItem(owner)) !== null;
    return isHere ? this.local.readBlob(key) : this.server.readBlob(key);
  }

  async writeBlob(key: string, bytes: Uint8Array): Promise<void> {
    const owner = ownerOfBlob(key);
    if (await this.local.getItem(owner)) await this.local.writeBlob(key, bytes);
    else if (this.server.spaceOf(owner) !== null) await this.server.writeBlob(key, bytes);
    else this.#early.set(owner, new Map(this.#early.get(owner)).set(key, bytes.slice()));
  }

  async deleteBlobs(keys: readonly string[]): Promise<void> {
    const here = await this.#localOf(keys, ownerOfBlob);
    const isOnServer = (key: string) => !here.has(key) && this.server.holds(key);
    for (const key of keys) this.#early.delete(ownerOfBlob(key));
    await Promise.all([
      this.local.deleteBlobs(keys.filter((key) => !isOnServer(key))),
      this.server.deleteBlobs(keys.filter(isOnServer)),
    ]);
  }

  async #localOf(names: readonly string[], idOf: (name: string) => string): Promise<ReadonlySet<string>> {
    const items = await Promise.all(names.map((name) => this.local.getItem(idOf(name))));
    return new Set(names.filter((_, index) => items[index] !== null));
  }
}
