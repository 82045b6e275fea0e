import { isPlainObject } from "@quorvel/core/plainObject";

/** A folder or a file of the library. A record is replaced whole, and keeps members that this version doesn't know. */
export interface LibraryItem {
  readonly id: string;
  readonly kind: "folder" | "file";
  /** No other item of its folder has it, whatever the case. */
  readonly name: string;
  /** Null at the top of the space. */
  readonly parentId: string | null;
  /** `PERSONAL`, or the id of a project. */
  readonly space: string;
  /** In bytes; 0 for a folder. */
  readonly size: number;
  /** Empty for a folder. */
  readonly mime: string;
  /** Times are ISO 8601 texts. */
  readonly created: string;
  readonly modified: string;
  /** Null until it was opened. */
  readonly opened: string | null;
  /** Files only: markups were saved beside it. */
  readonly hasMarkups?: boolean;
  /** Files only: when their contents or markups were last saved, whatever else of the item has changed since. */
  readonly saved?: string;
  /** As `saved`, of their contents alone. */
  readonly replaced?: string;
}

/** The space that people see as "My documents". */
export const PERSONAL = "personal";

/**
 * Where the library keeps its items and their bytes. An item's contents lie under its id, its markups (XFDF in UTF-8) under
 * `markupsKey(id)`, and other bytes, such as revisions, under "<id>@<digits>".
 */
export interface LibraryBackend {
  getItem(id: string): Promise<LibraryItem | null>;
  /** In no set order, like `listAll`. */
  listSpace(space: string): Promise<readonly LibraryItem[]>;
  listAll(): Promise<readonly LibraryItem[]>;
  putItem(item: LibraryItem): Promise<void>;
  /** What is missing is passed over, here and in `deleteBlobs`. */
  deleteItems(ids: readonly string[]): Promise<void>;
  readBlob(key: string): Promise<Uint8Array | null>;
  writeBlob(key: string, bytes: Uint8Array): Promise<void>;
  deleteBlobs(keys: readonly string[]): Promise<void>;
}

/** A backend in this browser. It also keeps single values, such as the list of accounts. */
export interface LocalBackend extends LibraryBackend {
  getKv(key: string): Promise<unknown>;
  /** Null takes the key away. */
  setKv(key: string, value: unknown): Promise<void>;
  /** Changes a value in one go, whatever other windows write. Gives the new one. */
  changeKv<Value>(key: string, change: (value: unknown) => Value): Promise<Value>;
}

export const markupsKey = (id: string) => `${id}#xfdf`;

/** Records come from servers and from other versions of the application. */
export function isLibraryItem(value: unknown): value is LibraryItem {
  return (
    isPlainObject(value) &&
    [value.id, value.name, value.space, value.mime, value.created, value.modified].every(
      (member) => typeof member === "string",
    ) &&
    (value.kind === "folder" || value.kind === "file") &&
    (value.parentId === null || typeof value.parentId === "string") &&
    (value.opened === null || typeof value.opened === "string") &&
    typeof value.size === "number"
  );
}

/** The id of the item that bytes belong to. */
export function ownerOfBlob(key: string): string {
  return key.replace(/(?:#xfdf|@\d+)$/, "");
}

export type LibraryErrorCode =
  "not-found" | "not-a-folder" | "invalid-name" | "name-taken" | "too-large" | "cycle" | "not-allowed";

/** A rule of the library refuses something; the message is for the person. */
export class LibraryError extends Error {
  override readonly name = "LibraryError";

  constructor(
    message: string,
    readonly code: LibraryErrorCode,
  ) {
    super(message);
  }
}
