import { checkItemName, fittingFileName, sameName, uniqueItemName } from "../../namesAndJoinCodes";
import { type LibraryBackend, LibraryError, type LibraryItem, markupsKey } from "./libraryItems";
import { type SortKey, searchItems, sortItems } from "./librarySorting";
import { isSettled, textFor, withNextText } from "./markupsText";

export interface LibraryOptions {
  readonly newId: () => string;
  readonly now?: () => Date;
  readonly maxFileSize?: number;
  /** Without it changes of different windows can come between each other. */
  readonly inOrder?: InOrder;
  /** Told after each change, and after one that failed halfway. */
  readonly onChange?: () => void;
}

/** Runs changes to one space after the other, so that what one has checked still holds when it writes. */
export type InOrder = <Result>(space: string, work: () => Promise<Result>) => Promise<Result>;

/** What a drawing that was opened from the library is saved with. */
export interface LibrarySave {
  /** XFDF. */
  readonly markups: string;
  /** The whole file, when more than its markups changed. */
  readonly bytes?: Uint8Array;
  /** The item's `saved` as the drawing was opened or last saved. */
  readonly since: string | undefined;
}

const MAX_FILE_SIZE = 2 ** 31;
const PDF_TYPE = "application/pdf";

/** All rules of the library. It stores nothing itself. */
export class Library {
  readonly #newId: () => string;
  readonly #now: () => Date;
  readonly #maxFileSize: number;
  readonly #inOrder: InOrder;

  constructor(
    private readonly backend: LibraryBackend,
    { newId, now = () => new Date(), maxFileSize = MAX_FILE_SIZE, ...options }: LibraryOptions,
  ) {
    const { inOrder = (_, work) => work(), onChange } = options;
    this.#newId = newId;
    this.#now = now;
    this.#maxFileSize = maxFileSize;
    this.#inOrder = (space, work) => inOrder(space, work).finally(onChange);
  }

  /** The time now, as items have it. */
  stamp(): string {
    return this.#now().toISOString();
  }

  // ---- Looking around

  async get(id: string): Promise<LibraryItem> {
    const item = await this.backend.getItem(id);
    if (!item) throw new LibraryError("That item no longer exists.", "not-found");
    return item;
  }

  /** Null for one that is gone. */
  find(id: string): Promise<LibraryItem | null> {
    return this.backend.getItem(id);
  }

  /** The item as it is now, also where others change it. */
  async newest(id: string): Promise<LibraryItem> {
    const { space } = await this.get(id);
    await this.backend.listSpace(space);
    return this.get(id);
  }

  async list(
    space: string,
    parentId: string | null,
    sort: SortKey = "name",
    descending = false,
  ): Promise<readonly LibraryItem[]> {
    return sortItems(await this.siblings(space, parentId), sort, descending);
  }

  /** The items from the top of the space down to this one. */
  async path(id: string): Promise<readonly LibraryItem[]> {
    const path: LibraryItem[] = [];
    for (let next: string | null = id; next !== null && !path.some((item) => item.id === next); ) {
      const item: LibraryItem | null = await this.backend.getItem(next);
      if (!item) break;
      path.unshift(item);
      next = item.parentId;
    }
    return path;
  }

  /**
   * What lies in a folder. The top also has what has lost its folder, to a move that broke off or to another window: it
   * would be nowhere else.
   */
  async siblings(space: string, parentId: string | null, exceptId?: string): Promise<readonly LibraryItem[]> {
    const items = await this.backend.listSpace(space);
    const parents = new Map(items.map((item) => [item.id, item.parentId]));
    return items.filter((item) => item.id !== exceptId && folderOf(item, parents) === parentId);
  }

  async checkParent(space: string, parentId: string | null): Promise<void> {
    if (parentId === null) return;
    const parent = await this.backend.getItem(parentId);
    if (parent?.space !== space) throw new LibraryError("The folder no longer exists.", "not-found");
    if (parent.kind !== "folder") throw new LibraryError("Items can only go into a folder.", "not-a-folder");
  }

  /** Everything below a folder, level by level. */
  async descendants({ id, space }: Pick<LibraryItem, "id" | "space">): Promise<readonly LibraryItem[]> {
    const items = await this.backend.listSpace(space);
    const found = new Set<LibraryItem>();
    const queue = [id];
    for (const folder of queue) {
      for (const item of items) {
        if (item.parentId !== folder || item.id === id || found.has(item)) continue;
        found.add(item);
        if (item.kind === "folder") queue.push(item.id);
      }
    }
    return [...found];
  }

  /** In all spaces, unless one is named. */
  async search(query: string, space?: string, limit = 200): Promise<readonly LibraryItem[]> {
    return searchItems(await this.#itemsOf(space), query, limit);
  }

  /** The files that were opened, the last one first. */
  async recent(limit = 20): Promise<readonly LibraryItem[]> {
    const opened = (await this.backend.listAll()).filter((item) => item.kind === "file" && item.opened !== null);
    return opened.sort((a, b) => timeOf(b.opened) - timeOf(a.opened)).slice(0, limit);
  }

  /** The files that people opened or put in, the last one first. */
  async latest(limit: number): Promise<readonly LibraryItem[]> {
    const files = (await this.backend.listAll()).filter(({ kind }) => kind === "file");
    const usedAt = ({ opened, created }: LibraryItem) => timeOf(opened ?? created);
    return files.sort((a, b) => usedAt(b) - usedAt(a)).slice(0, limit);
  }

  async usage(space?: string): Promise<{ readonly files: number; readonly bytes: number }> {
    const files = (await this.#itemsOf(space)).filter(({ kind }) => kind === "file");
    return { files: files.length, bytes: files.reduce((sum, { size }) => sum + size, 0) };
  }

  #itemsOf(space?: string): Promise<readonly LibraryItem[]> {
    return space === undefined ? this.backend.listAll() : this.backend.listSpace(space);
  }

  // ---- New items

  createFolder(space: string, parentId: string | null, name: string): Promise<LibraryItem> {
    return this.#inOrder(space, async () => {
      const checked = nameFor(name);
      await this.checkParent(space, parentId);
      refuseTaken(checked, await this.siblings(space, parentId));
      const now = this.stamp();
      const times = { created: now, modified: now, opened: null };
      const folder = { id: this.#newId(), kind: "folder", name: checked, parentId, space, size: 0, mime: "" } as const;
      return this.#put({ ...folder, ...times });
    });
  }

  /** A name that is taken gets a number. */
  upload(space: string, parentId: string | null, name: string, bytes: Uint8Array): Promise<LibraryItem> {
    return this.addDrawing({ space, parentId, name, mime: PDF_TYPE }, bytes, null);
  }

  /** A new drawing with the markups that were made on it. It is there whole or not at all, under the closest good name. */
  addDrawing(
    { space, parentId, name, mime }: Pick<LibraryItem, "space" | "parentId" | "name" | "mime">,
    bytes: Uint8Array,
    markups: string | null,
  ): Promise<LibraryItem> {
    return this.#inOrder(space, async () => {
      this.#refuseTooLarge(bytes);
      await this.checkParent(space, parentId);
      return this.#addFile({ space, parentId, name: fittingFileName(name), mime }, bytes, markups);
    });
  }

  async #addFile(
    { space, parentId, name, mime }: Pick<LibraryItem, "space" | "parentId" | "name" | "mime">,
    bytes: Uint8Array,
    markups: string | null,
  ): Promise<LibraryItem> {
    const free = uniqueItemName(name, namesOf(await this.siblings(space, parentId)));
    const id = this.#newId();
    const now = this.stamp();
    const file = { id, kind: "file", name: free, parentId, space, size: bytes.length, mime } as const;
    try {
      await this.backend.writeBlob(id, bytes);
      if (markups !== null) await this.#writeMarkups(id, markups);
      const hasMarkups = markups !== null;
      return await this.#put({
        ...file,
        created: now,
        modified: now,
        opened: null,
        hasMarkups,
        saved: now,
        replaced: now,
      });
    } catch (error) {
      await this.backend.deleteBlobs([id, markupsKey(id)]).catch(() => {}); // they would only take up room
      throw error;
    }
  }

  #refuseTooLarge(bytes: Uint8Array): void {
    if (bytes.length <= this.#maxFileSize) return;
    throw new LibraryError("That file is larger than the library accepts.", "too-large");
  }

  /** Puts other contents in a file's place, with other markups or with those that it has. */
  replaceFile(id: string, bytes: Uint8Array, markups?: string): Promise<LibraryItem> {
    return this.#change(id, async (item) => {
      this.#refuseTooLarge(bytes);
      await this.#writeContents(id, bytes, markups);
      const now = this.stamp();
      return this.#put({ ...item, size: bytes.length, modified: now, saved: now, replaced: now });
    });
  }

  /** The copy lies beside the file, with its markups. */
  async duplicate(id: string): Promise<LibraryItem> {
    const item = await this.get(id);
    if (item.kind === "folder") throw new LibraryError("Only files can be duplicated.", "not-allowed");
    const bytes = await this.read(id);
    return this.addDrawing(item, bytes, await this.readMarkups(id, bytes));
  }

  // ---- Contents

  /** Bytes beside an item's contents and markups. */
  readBlob(key: string): Promise<Uint8Array | null> {
    return this.backend.readBlob(key);
  }

  writeBlob(key: string, bytes: Uint8Array): Promise<void> {
    return this.backend.writeBlob(key, bytes);
  }

  async read(id: string): Promise<Uint8Array> {
    const bytes = await this.backend.readBlob(id);
    if (!bytes) throw new LibraryError("The file's contents are missing.", "not-found");
    return bytes;
  }

  /** Null when there are none. Whoever has read the contents already hands them in. */
  async readMarkups(id: string, contents?: Uint8Array): Promise<string | null> {
    const stored = await this.#storedMarkups(id);
    if (stored === null || isSettled(stored)) return stored;
    return textFor(stored, contents ?? (await this.backend.readBlob(id)));
  }

  async #storedMarkups(id: string): Promise<string | null> {
    const bytes = await this.backend.readBlob(markupsKey(id));
    return bytes && new TextDecoder().decode(bytes);
  }

  #writeMarkups(id: string, text: string): Promise<void> {
    return this.backend.writeBlob(markupsKey(id), new TextEncoder().encode(text));
  }

  saveMarkups(id: string, xfdf: string): Promise<LibraryItem> {
    return this.#change(id, async (item) => {
      await this.#writeMarkups(id, xfdf);
      const now = this.stamp();
      return this.#put({ ...item, hasMarkups: true, modified: now, saved: now });
    });
  }

  /** Saves an open drawing. Null when somebody else has saved the file since: nothing was written then. */
  saveFile(id: string, { markups, bytes, since }: LibrarySave): Promise<LibraryItem | null> {
    return this.#change(id, async (item) => {
      if (item.saved !== since) return null;
      if (bytes) await this.#writeContents(id, bytes, markups);
      else await this.#writeMarkups(id, markups);
      const now = this.stamp();
      const contents = bytes && { size: bytes.length, replaced: now };
      return this.#put({ ...item, ...contents, hasMarkups: true, modified: now, saved: now, opened: now });
    });
  }

  /** With other markups, or with those that lie beside the file already. */
  async #writeContents(id: string, bytes: Uint8Array, markups?: string): Promise<void> {
    await this.#settleMarkups(id);
    if (markups !== undefined) {
      await this.#writeMarkups(id, withNextText(await this.#storedMarkups(id), markups, bytes));
    }
    await this.backend.writeBlob(id, bytes);
    if (markups !== undefined) await this.#writeMarkups(id, markups);
  }

  /** A save that broke off has left two texts: the one that fits the contents stays. */
  async #settleMarkups(id: string): Promise<void> {
    const stored = await this.#storedMarkups(id);
    if (stored === null || isSettled(stored)) return;
    const text = textFor(stored, await this.backend.readBlob(id));
    if (text === null) await this.backend.deleteBlobs([markupsKey(id)]);
    else await this.#writeMarkups(id, text);
  }

  async markOpened(id: string): Promise<LibraryItem> {
    const { space } = await this.get(id);
    return this.#inOrder(space, async () => {
      const item = await this.get(id);
      // It orders lists, no more: a full storage keeps nobody from a drawing.
      return this.#put({ ...item, opened: this.stamp() }).catch(() => item);
    });
  }

  // ---- Names and places

  rename(id: string, name: string): Promise<LibraryItem> {
    return this.#change(id, async (item) => {
      const checked = nameFor(name);
      if (checked === item.name) return item;
      refuseTaken(checked, await this.siblings(item.space, item.parentId, id));
      return this.#put({ ...item, name: checked, modified: this.stamp() });
    });
  }

  /** Gives the items as they are now. What was moved before a failure stays moved. */
  async move(ids: readonly string[], space: string, parentId: string | null): Promise<readonly LibraryItem[]> {
    const found = await Promise.all(ids.map((id) => this.backend.getItem(id)));
    const spaces = new Set([space, ...found.flatMap((item) => item?.space ?? [])]);
    return this.#inSpaces([...spaces].sort(), async () => {
      await this.checkParent(space, parentId);
      const above = new Set((parentId === null ? [] : await this.path(parentId)).map(({ id }) => id));
      const moved: LibraryItem[] = [];
      for (const id of ids) {
        const item = await this.newest(id);
        if (above.has(id)) throw new LibraryError(`"${item.name}" cannot go inside itself.`, "cycle");
        moved.push(await this.#moveOne(item, space, parentId));
      }
      return moved;
    });
  }

  async #moveOne(item: LibraryItem, space: string, parentId: string | null): Promise<LibraryItem> {
    if (item.space === space && item.parentId === parentId) return item;
    const name = uniqueItemName(item.name, namesOf(await this.siblings(space, parentId, item.id)));
    const inside = item.space !== space && item.kind === "folder" ? await this.descendants(item) : [];
    const moved = await this.#put({ ...item, name, parentId, space, modified: this.stamp() });
    for (const one of inside) await this.#put({ ...one, space });
    return moved;
  }

  /** With all that is in them. Gives how many items went. */
  async delete(ids: readonly string[]): Promise<number> {
    const found = (await Promise.all(ids.map((id) => this.backend.getItem(id)))).filter((item) => item !== null);
    if (found.length === 0) return 0;
    return this.#inSpaces([...new Set(found.map(({ space }) => space))].sort(), async () => {
      const gone = new Set<string>();
      for (const item of found) {
        gone.add(item.id);
        if (item.kind === "folder") for (const { id } of await this.descendants(item)) gone.add(id);
      }
      // In this order a failure between the two leaves no file without its contents.
      await this.backend.deleteItems([...gone]);
      await this.backend.deleteBlobs([...gone].flatMap((id) => [id, markupsKey(id)]));
      return gone.size;
    });
  }

  // ---- How changes are written

  /** Gives the item as it is kept: a server may keep less of it. */
  async #put(item: LibraryItem): Promise<LibraryItem> {
    await this.backend.putItem(item);
    return (await this.backend.getItem(item.id)) ?? item;
  }

  async #change(id: string, work: (item: LibraryItem) => Promise<LibraryItem>): Promise<LibraryItem>;
  async #change(id: string, work: (item: LibraryItem) => Promise<LibraryItem | null>): Promise<LibraryItem | null>;
  async #change(id: string, work: (item: LibraryItem) => Promise<LibraryItem | null>): Promise<LibraryItem | null> {
    const { space } = await this.get(id);
    return this.#inOrder(space, async () => work(await this.newest(id))); // the item is written whole
  }

  #inSpaces<Result>([space, ...others]: readonly string[], work: () => Promise<Result>): Promise<Result> {
    return space === undefined ? work() : this.#inOrder(space, () => this.#inSpaces(others, work));
  }
}

/** `parents` are those of all items of the space. Null at the top, without a folder, and for a folder inside itself. */
function folderOf({ id, parentId }: LibraryItem, parents: ReadonlyMap<string, string | null>): string | null {
  const above = new Set<string>();
  for (let next = parentId; next !== null && !above.has(next); next = parents.get(next) ?? null) above.add(next);
  return parentId !== null && parents.has(parentId) && !above.has(id) ? parentId : null;
}

function nameFor(text: string): string {
  const { ok, name, message } = checkItemName(text);
  if (!ok) throw new LibraryError(message, "invalid-name");
  return name;
}

function refuseTaken(name: string, siblings: readonly LibraryItem[]): void {
  if (siblings.some((item) => sameName(item.name, name))) {
    throw new LibraryError("Something here already has that name.", "name-taken");
  }
}

function namesOf(items: readonly LibraryItem[]): readonly string[] {
  return items.map(({ name }) => name);
}

function timeOf(stamp: string | null): number {
  return Date.parse(stamp ?? "") || 0;
}
