import { PdfObjects, type SecurityParts } from "../../objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import { CopyError, collectItems, copyableTrailer, lastNumberOfSize, trailerEntries } from "./copyItems";
import { DocumentSecurity } from "./documentSecurity";
import { rewriteWhole } from "./fileWriter";
import { inlineReferences, referencedNumbers } from "./walkValues";

export type DecryptedCopy =
  | { readonly status: "unlocked"; readonly bytes: Uint8Array; readonly lock: DocumentSecurity }
  | { readonly status: "unsupported"; readonly reason: string };

/** A plain copy of an encrypted file, and the lock that saves it encrypted again. The reader must have decrypted the file. */
export function decryptCopy(bytes: Uint8Array, reader: PdfObjects, security: SecurityParts): DecryptedCopy {
  try {
    return { status: "unlocked", ...copyPlain(bytes, reader, security) };
  } catch (error) {
    if (error instanceof CopyError) return { status: "unsupported", reason: error.message };
    throw error;
  }
}

function copyPlain(
  bytes: Uint8Array,
  reader: PdfObjects,
  security: SecurityParts,
): { bytes: Uint8Array; lock: DocumentSecurity } {
  const { handler, encryptNum, id, encryptMetadata } = security;
  const { items, highest } = collectItems(reader, encryptNum, "decrypted");
  const trailer = copyableTrailer(reader);
  const version = headerVersion(bytes);
  const entries = trailerEntries(trailer.entries.get("Root"), trailer.entries.get("Info"), id);
  const next = Math.max(highest, encryptNum ?? 0, lastNumberOfSize(trailer)) + 1;
  return {
    bytes: rewriteWhole(version, items, entries, false),
    lock: new DocumentSecurity(handler, standAlone(bytes, security), id, encryptMetadata, version, next),
  };
}

/** A damaged file written anew, each object under its number. Fails with a `CopyError` when not all of it can be read. */
export function repairedCopy(bytes: Uint8Array, reader: PdfObjects): Uint8Array {
  const { items } = collectItems(reader, null, "read");
  const { entries } = copyableTrailer(reader);
  const id = reader.array(entries.get("ID")) ?? null;
  return rewriteWhole(headerVersion(bytes), items, trailerEntries(entries.get("Root"), entries.get("Info"), id), false);
}

/** As `repairedCopy`, with what can be read of the file, for those who only look at it. */
export function readableCopy(bytes: Uint8Array, reader: PdfObjects): Uint8Array {
  const { items } = collectItems(reader, null, "read", true);
  const root = reader.trailer?.entries.get("Root");
  return rewriteWhole(headerVersion(bytes), items, trailerEntries(root, undefined, null), false);
}

function headerVersion(bytes: Uint8Array): string {
  const start = latin1Text(bytes.subarray(0, 16));
  return /^%PDF-(\d\.\d)/.exec(start)?.[1] ?? "1.7";
}

/**
 * The Encrypt dictionary with nothing left in other objects: a copy gives those other numbers and encrypts their strings,
 * and nobody could open it again.
 */
export function standAlone(bytes: Uint8Array, { encrypt, handler }: SecurityParts): PdfDict {
  const outside = referencedNumbers(encrypt);
  if (outside.size === 0) return encrypt;
  const reader = PdfObjects.open(bytes, { handler, plain: outside });
  return inlineReferences(encrypt, (value: PdfValue) => reader.resolve(value) ?? null) as PdfDict;
}
