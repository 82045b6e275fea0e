import { EntryStore } from "../browserDatabase";

/** An ID that the browser keeps. Its file stays protected by its own password, which is never stored. */
export interface StoredId {
  /** The fingerprint of its certificate. */
  readonly id: string;
  readonly subject: string;
  readonly issuer: string;
  readonly notBefore: number;
  readonly notAfter: number;
  readonly fingerprint: string;
  /** Older records lack it until the ID is used again. */
  readonly certificate?: Uint8Array;
  /** The whole file as it was added. */
  readonly bytes: Uint8Array;
}

export const browserIds = new EntryStore<StoredId>("quorvel-digital-ids", "ids", "id");
