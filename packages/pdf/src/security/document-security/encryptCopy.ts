/*
 * Turns a plain PDF into an encrypted one under an existing lock. The input is opened and refused
 * if already encrypted, its objects are collected, and with RC4 they first move to numbers
 * reserved from the lock. Only then are strings and streams encrypted, because the cipher calls
 * take the object's number and generation. The encryption dictionary joins the list last,
 * unencrypted, and the whole is written afresh. The per-object step and the opening check also
 * serve encrypted updates.
 */
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, isNameValue, isRefValue, type PdfValue } from "../../objects/syntax/pdfValue";
import type { RandomSource } from "../standard-handler/randomSource";
import { secureRandom } from "../standard-handler/randomSource";
import { CopyError, collectItems, copyableTrailer, trailerEntries } from "./copyItems";
import type { DocumentSecurity } from "./documentSecurity";
import { type CopyItem, rewriteWhole } from "./fileWriter";
import { mapStrings, renumberReferences } from "./walkValues";

export function openPlain(bytes: Uint8Array): PdfObjects {
  const reader = PdfObjects.open(bytes);
  if (reader.encrypted) throw new Error("the file is already encrypted");
  return reader;
}

/** A plain file written whole, encrypted under a lock. `tell` hears which share of it is done. */
export function encryptCopy(
  bytes: Uint8Array,
  lock: DocumentSecurity,
  random: RandomSource = secureRandom,
  tell?: (share: number) => void,
): Uint8Array {
  const reader = openPlain(bytes);
  const { items, highest } = collectItems(reader, null, "read");
  const trailer = copyableTrailer(reader);
  const { handler, encrypt, id, header } = lock.parts;

  // Without RC4 the objects keep their numbers and Encrypt takes the next free one. Counting
  // references too keeps a dangling one from suddenly pointing at the encryption dictionary.
  let encryptNum = Math.max(highest, reader.highestReference()) + 1;
  let placed = items;
  let renumber = (value: PdfValue | undefined) => value;
  if (handler.usesRc4) {
    // RC4 derives an object's key from the file key, number and generation, so a number reused
    // under one lock would repeat a keystream. With three items and first = 20, the items become
    // 20 to 22 and Encrypt 23.
    const first = lock.reserveNumbers(items.length + 1, highest + 1, random);
    encryptNum = first + items.length;
    const numbers = new Map(items.map(({ num }, i) => [num, first + i]));
    const renumberValue = (value: PdfValue) => renumberReferences(value, numbers, "drop");
    renumber = (value) => value && renumberValue(value);
    placed = items.map((item, i) => ({ ...item, num: first + i, gen: 0, value: renumberValue(item.value) }));
  }

  // Renumbering drops a reference to an object that was not collected, so under RC4 a Root without
  // its catalogue ends here as null and throws.
  const root = renumber(trailer.entries.get("Root"));
  if (!isRefValue(root)) throw new CopyError("the file has no catalogue");
  const info = renumber(trailer.entries.get("Info"));
  const encrypted = placed.map((item, i) => {
    // Told before each item: four items give 0, 0.25, 0.5 and 0.75, so 1 is not reported.
    tell?.(i / placed.length);
    return encryptItem(item, lock, random);
  });
  return rewriteWhole(
    header,
    [...encrypted, { num: encryptNum, gen: 0, value: encrypt }],
    [...trailerEntries(root, info, id), ["Encrypt", { kind: "ref", num: encryptNum, gen: 0 }]],
    true,
  );
}

/** An object's strings and stream bytes encrypted under its number and generation. */
export function encryptItem(item: CopyItem, lock: DocumentSecurity, random: RandomSource): CopyItem {
  const { num, gen, data } = item;
  const { handler } = lock.parts;
  const value = mapStrings(item.value, (bytes) => handler.encryptString(num, gen, bytes, random));
  // Strings in the dictionary are encrypted even when the stream's own bytes stay plain.
  if (!data || staysPlain(item, lock)) return { ...item, value };
  return { ...item, value, data: handler.encryptStream(num, gen, data, random) };
}

/** A stream with a Crypt filter of its own names the filter that decrypts it; a plain file can only name Identity. */
function staysPlain({ value, type }: CopyItem, lock: DocumentSecurity): boolean {
  if (type === "Metadata" && !lock.parts.encryptMetadata) return true;
  const filters = isDictValue(value) ? [value.entries.get("Filter") ?? null].flat() : [];
  return filters.some((filter) => isNameValue(filter) && filter.name === "Crypt");
}
