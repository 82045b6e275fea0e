import type { PageNumber } from "../pageCounting";
/**
 * Names a file that the user picked, opened, dropped or saved. Only the shell turns a token into a path, and only one that it
 * gave out in this run. A file has the same one in the next.
 */
export type FileToken = string;

/** What a file held when the shell last looked. A write names by it the file that it means to replace. */
export interface FileState {
  readonly size: number;
  /** Of all bytes, or of the last ones of a big file. */
  readonly digest: string;
}

/** A file that the user picked or dropped in the page. Only the shell learns its path, and from the browser itself. */
export type PickedFile = number;

/** A drawing that the shell hands to the page. */
export interface OpenedFile {
  token: FileToken;
  /** The file's name without its folders. */
  name: string;
  /** The whole file; empty when it is `ranged`. */
  bytes: Uint8Array;
  /** Set for a big drawing, which the page reads part by part. */
  ranged?: { size: number };
  state: FileState;
  /** What the renderer says of its first sheet, packed, if the shell has asked it already. */
  firstAnswers?: Uint8Array;
  /** Set for a drawing that was open when the application or its page ended. */
  comesBack?: ReturningDrawing;
}

export interface ReturningDrawing {
  page: PageNumber;
  /** Null for the one that was in front. The others open behind it, with their tabs before that of this file or at the end. */
  behind: { before: FileToken | null } | null;
}

/** The drawing set that was open when the application or its page ended. */
export interface KeptSet {
  /** As the page wrote it. */
  text: string;
  /** Of its drawings, in their order; null for one that isn't on the disk any more. */
  files: ({ token: FileToken; name: string } | null)[];
}

/** A row of the recent list. Its key opens the drawing until the next listing. */
export interface RecentFile {
  key: string;
  name: string;
  /** The name of the folder that holds the drawing. */
  folder: string;
}

export interface SavedAs {
  token: FileToken;
  name: string;
  state: FileState;
}

/** A failure that a person can read as it stands. */
export interface Failure {
  ok: false;
  error: string;
}

/**
 * A write that was refused or failed. `found` is there when another file lies in the drawing's place than the write
 * named: nothing was written, and a write that names `found` replaces it. Ask the person first.
 */
export interface FailedWrite extends Failure {
  found?: FileState;
}

/**
 * The answer to a whole save; `ms` is the time the write took. `goneFrom` names the folder when no file lies there any more:
 * nothing was written, and a write without `seen` makes a new one. Ask the person first.
 */
export type SaveResult = { ok: true; ms: number; state: FileState } | (FailedWrite & { goneFrom?: string });

/** Why an update doesn't fit the file that it was made for. */
export type Mismatch =
  /** Something else lies there than the page saw; `found` tells what, as far as the shell knows. */
  | "changed"
  /** No file lies there any more. */
  | "gone"
  /** The file doesn't end as a PDF does, so that nothing can follow. */
  | "no-pdf-end"
  /** A switch of the shell keeps it from adding to files. */
  | "switched-off";

/**
 * The answer to an appended update: `size` is the file's new size. After a `mismatch` without `found` the page writes
 * the whole file.
 */
export type AppendResult =
  { ok: true; size: number; ms: number; state: FileState } | (FailedWrite & { mismatch?: Mismatch });

/** The ending of the file's name, in small letters. */
export type SaveKind = string;

export interface NamedBytes {
  name: string;
  bytes: Uint8Array;
}
