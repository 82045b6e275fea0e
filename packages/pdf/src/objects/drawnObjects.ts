import type { StandardDecryptor } from "../security/standard-handler/standardDecryptor";
import type { PdfRef, PdfValue } from "./syntax/pdfValue";

/** The objects of a file as the program takes them that draws its sheets. */
export interface DrawnObjects {
  readonly root: PdfValue | undefined;
  /** What the file's streams are decrypted by. */
  readonly encryption: PdfValue | undefined;
  readonly pageCount: number | undefined;
  /** Counted from 0. A file can name one sheet that is found without the page tree, so that it shows at once. */
  readonly namedPage: number;
  /** The object that a sheet is drawn from. */
  pageAt(index: number): Promise<PdfValue | undefined>;
  /** Follows a reference that was found in these objects; no other. */
  get(ref: PdfRef): PdfValue | undefined;
}

/**
 * Reads a file as it is drawn, and fails for one that can't be. With the key an encrypted file is read, too: its strings stay
 * as they are stored.
 */
export type ReadDrawn = (bytes: Uint8Array, key?: StandardDecryptor) => Promise<DrawnObjects>;
