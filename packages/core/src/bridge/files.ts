/** Names a file that the user picked, opened, dropped or saved. Only the shell turns a token into a path. */
export type FileToken = string;

/** A drawing that the shell hands to the page. */
export interface OpenedFile {
  token: FileToken;
  /** The file's name without its folders. */
  name: string;
  /** The whole file; empty when it is `ranged`. */
  bytes: Uint8Array;
  /** Set for a big drawing, which the page reads part by part. */
  ranged?: { size: number };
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
}

/** A failure that a person can read as it stands. */
export interface Failure {
  ok: false;
  error: string;
}

/** The answer to a whole save; `ms` is the time the write took. */
export type SaveResult = { ok: true; ms: number } | Failure;

/** The answer to an appended update: `size` is the file's new size; on a `mismatch` the page writes the whole file. */
export type AppendResult = { ok: true; size: number; ms: number } | (Failure & { mismatch?: true });

export type SaveKind = "pdf" | "xfdf";

export interface NamedBytes {
  name: string;
  bytes: Uint8Array;
}
