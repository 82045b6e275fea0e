import type { HideMode } from "@app/model/measuring/rules/leftOutMarkups";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";

/**
 * Without a mode every markup is written as it is, and so with "all", in a new file; with true all are written, but flagged
 * as hidden.
 */
export type WrittenMarkups = HideMode | "all" | boolean;

export interface SaveOptions {
  /** What to save. Without it a picture is taken of the drawing in front. */
  readonly picture?: SavePicture;
  readonly hideMarkups?: WrittenMarkups;
}

/** A whole file that was written. */
export interface SaveReport {
  readonly bytes: Uint8Array;
  /** The names of the signature fields whose signatures the saved file no longer satisfies. */
  readonly breaks: readonly string[];
  /** What was deleted earlier can still be found in it: it is too large or too damaged to be written anew. */
  readonly holdsDeleted?: boolean;
}

export type PlainReport = Pick<SaveReport, "bytes" | "holdsDeleted">;

/** See `savePlainPdf`. */
export interface PlainSaveOptions extends SaveOptions {
  readonly incremental?: boolean;
  readonly asSaved?: boolean;
  readonly hidesUnseen?: boolean;
  readonly forPrint?: boolean;
}

/** A signed file that was continued. */
export interface SignedUpdate extends SaveReport {
  /** The names of other signature fields in which a seal would no longer hold. */
  readonly unsealed: readonly string[];
}

/** An update that goes behind the file on the disk. */
export interface AppendPlan extends Pick<SaveReport, "breaks"> {
  /** How long the file has to be for the update to fit. */
  readonly baseSize: number;
  /** Empty when nothing changed. */
  readonly update: Uint8Array;
}

/** The whole file in one or two parts, one after the other. A big one on the disk stays there. */
export interface SaveParts extends Pick<SaveReport, "breaks" | "holdsDeleted"> {
  readonly parts: readonly (Uint8Array | Blob)[];
}

/** The file of a protected drawing as it was opened, and what works with its key. */
export interface SignedBytes {
  readonly bytes: Uint8Array;
  readonly plain: Uint8Array;
  /** Null when the bytes aren't locked with this key. */
  unlock(bytes: Uint8Array): Promise<Uint8Array | null>;
  /** Writes what the plain bytes have over a plain base as an encrypted update of the file. */
  update(plainBase: Uint8Array, plain: Uint8Array): Promise<Uint8Array>;
  /** The same over another encrypted file. */
  updateOn(base: Uint8Array, plainBase: Uint8Array, plain: Uint8Array): Promise<Uint8Array>;
}

/** The drawing as bytes. Where they go is decided elsewhere. */
export interface SavingOperations {
  /**
   * All that a save of the drawing in front needs, with the values of its form fields. Taken inside a turn: the person
   * draws on afterwards.
   */
  takeSavePicture(): Promise<SavePicture>;
  /** Null when the drawing has to be written whole. */
  savePdfAppend(options?: Pick<SaveOptions, "picture">): Promise<AppendPlan | null>;
  savePdfReport(options?: SaveOptions): Promise<SaveReport>;
  /** For downloads: spares big drawings another copy. */
  savePdfParts(options?: SaveOptions): Promise<SaveParts>;
  savePdf(): Promise<Uint8Array>;
  /**
   * Never encrypted, and no revision of a signed file; with `incremental` an update after the drawing's bytes. It shows the
   * markups on hidden layers, since tools drop what is hidden, unless it is to be `asSaved`. With `hidesUnseen` all markups
   * that the sheet doesn't show are in it as hidden ones, for tools that leave these alone. What is `forPrint` and leaves
   * hidden markups out also goes without those that aren't to be printed.
   */
  savePlainPdf(options?: PlainSaveOptions): Promise<Uint8Array>;
  /** As `savePlainPdf`, for copies that other people get. */
  savePlainReport(options?: PlainSaveOptions): Promise<PlainReport>;
  /** Reads a big plain drawing as a save would write it, without building it; null for others. */
  savedSource(options?: Pick<SaveOptions, "picture">): Promise<BlobLike | null>;
  /**
   * A signed drawing's current bytes as a revision after the signed ones, never encrypted, and with markups only where a
   * picture is given. Null when there is nothing to add.
   */
  signedUpdate(options?: Pick<SaveOptions, "picture">): Promise<SignedUpdate | null>;

  /** How many markups a copy leaves out. */
  hiddenMarkupCount(allHidden: boolean, pages?: Iterable<PageIndex> | null): number;
  hiddenMarkupIds(allHidden: boolean): ReadonlySet<string>;
  /** What a copy leaves out can still be read in the signed part of the file. */
  leftOutStaysSigned(allHidden: boolean): boolean;

  protection(): DocumentSecurity | null;
  /**
   * Encrypts a copy as the drawing in front is, or under another lock; the bytes themselves for a plain one. The copy then
   * claims no standard that it breaks.
   */
  lockBytes(bytes: Uint8Array, lock?: DocumentSecurity): Promise<Uint8Array>;
  /** Turns new plain bytes into an encrypted update of the file as it was opened; null for a plain drawing. */
  lockUpdate(): ((plain: Uint8Array) => Promise<Uint8Array>) | null;
  signedBytes(): SignedBytes | null;
}
