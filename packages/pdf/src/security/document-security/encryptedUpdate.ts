import { sameBytes } from "@quorvel/core/bytes";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";
import { tailStartxref } from "../../objects/syntax/startxref";
import { latin1Text } from "../../objects/syntax/text";
import type { RandomSource } from "../standard-handler/randomSource";
import { secureRandom } from "../standard-handler/randomSource";
import { collectItems, copyableTrailer, lastNumberOfSize, trailerEntries } from "./copyItems";
import type { DocumentSecurity } from "./documentSecurity";
import { encryptItem, openPlain } from "./encryptCopy";
import { appendUpdateSection, type CopyItem } from "./fileWriter";
import { holdsString, reachableItems, referencedNumbers, renumberReferences, saysTheSame } from "./walkValues";

/** Where "startxref" must stand, from the end. */
const TAIL_BYTES = 2048;

/**
 * The encrypted original, untouched, with an encrypted update of the objects in which two plain copies differ, so that
 * the signatures on the original stay whole. The original itself when nothing changed. New objects get other numbers in it
 * than in the plain copy: the plain original of a further update is what `decryptWithHandler` gives for this one.
 */
export function encryptedUpdate(
  original: Uint8Array,
  plainOriginal: Uint8Array,
  newPlain: Uint8Array,
  lock: DocumentSecurity,
  random: RandomSource = secureRandom,
): Uint8Array {
  const before = openPlain(plainOriginal);
  const after = openPlain(newPlain);
  const { reader, trailer, encrypt } = openEncrypted(original);
  const lastSection = lastSectionOffset(original);

  const collected = collectItems(after, null, "read");
  const newTrailer = copyableTrailer(after, before);
  const all = new Map(collected.items.map((item) => [item.num, item]));
  const reached = reachableItems(all, newTrailer);
  const items = new Map([...all].filter(([num]) => reached.has(num)));

  const generations = new Map(before.objectNumbers().map(({ num, gen }) => [num, gen]));
  const usesRc4 = lock.parts.handler.usesRc4;
  const { changed, moving } = planChanges(items, before, generations, usesRc4);
  if (changed.size === 0) return original;

  const originalNumbers = reader.objectNumbers().map(({ num }) => num);
  const highest = Math.max(
    isRefValue(encrypt) ? encrypt.num : 0,
    collected.highest,
    lastNumberOfSize(trailer),
    originalNumbers.at(-1) ?? 0,
    after.highestReference(),
  );
  const needsStream = beginsWithObject(original, lastSection);
  const moved = [...moving].sort((a, b) => a - b);
  const first = lock.reserveNumbers(moved.length + (needsStream ? 1 : 0), highest + 1, usesRc4 ? random : null);
  const numbers = new Map(moved.map((num, i) => [num, first + i]));
  const renumber = (value: PdfValue) => renumberReferences(value, numbers, "keep");

  const written = [...changed]
    .sort((a, b) => a - b)
    .map((old) => {
      const item = items.get(old)!;
      const num = numbers.get(old) ?? old;
      const gen = numbers.has(old) ? 0 : (generations.get(old) ?? 0);
      return encryptItem({ ...item, num, gen, value: renumber(item.value) }, lock, random);
    });

  const newInfo = newTrailer.entries.get("Info");
  const info = isRefValue(newInfo) ? newInfo : trailer.entries.get("Info");
  const id = lock.parts.id ?? reader.array(trailer.entries.get("ID")) ?? null;
  return appendUpdateSection(
    original,
    written,
    [
      ...trailerEntries(renumber(newTrailer.entries.get("Root")!), info && renumber(info), id),
      ["Encrypt", encrypt],
      ["Prev", lastSection],
      ["Size", highest + 1],
    ],
    needsStream ? first + moved.length : null,
  );
}

function openEncrypted(original: Uint8Array): { reader: PdfObjects; trailer: PdfDict; encrypt: PdfValue } {
  const reader = PdfObjects.open(original);
  const { trailer } = reader;
  const encrypt = trailer?.entries.get("Encrypt");
  if (!trailer || !(isRefValue(encrypt) || isDictValue(encrypt))) throw new Error("the original file is not encrypted");
  return { reader, trailer, encrypt };
}

function lastSectionOffset(bytes: Uint8Array): number {
  const offset = tailStartxref(bytes.subarray(-TAIL_BYTES), TAIL_BYTES);
  if (offset === null || offset >= bytes.length) throw new Error("the original file has no cross-reference section");
  return offset;
}

/** Whether a cross-reference section is a stream: an object, where a table begins with its keyword. */
function beginsWithObject(bytes: Uint8Array, offset: number): boolean {
  const start = latin1Text(bytes.subarray(offset, offset + 32));
  return /^[\0\t\n\f\r ]*\d+[\0\t\n\f\r ]+\d+[\0\t\n\f\r ]+obj/.test(start);
}

interface ChangePlan {
  readonly changed: Set<number>;
  /** The changed objects that get a new number: those new to the file, and with RC4 all that hold encrypted content. */
  readonly moving: Set<number>;
}

function planChanges(
  items: ReadonlyMap<number, CopyItem>,
  before: PdfObjects,
  generations: ReadonlyMap<number, number>,
  usesRc4: boolean,
): ChangePlan {
  const changed = new Set<number>();
  const moving = new Set<number>();
  const mustMove = (item: CopyItem) =>
    !generations.has(item.num) || (usesRc4 && (item.data !== undefined || holdsString(item.value)));
  const change = (item: CopyItem) => {
    changed.add(item.num);
    if (mustMove(item)) moving.add(item.num);
  };
  for (const item of items.values()) {
    if (!generations.has(item.num) || differs(item, before)) change(item);
  }
  // Whatever refers to an object that moves changes too, and may have to move in its turn; the set grows while it is read.
  const referrers = referrersOf(items);
  for (const num of moving) {
    for (const referrer of referrers.get(num) ?? []) {
      if (!changed.has(referrer.num)) change(referrer);
    }
  }
  return { changed, moving };
}

function referrersOf(items: ReadonlyMap<number, CopyItem>): Map<number, CopyItem[]> {
  const referrers = new Map<number, CopyItem[]>();
  for (const item of items.values()) {
    for (const num of referencedNumbers(item.value)) {
      const known = referrers.get(num);
      if (known) known.push(item);
      else referrers.set(num, [item]);
    }
  }
  return referrers;
}

function differs({ num, value, data }: CopyItem, before: PdfObjects): boolean {
  const old = before.get(num);
  if (old === undefined || !saysTheSame(value, old)) return true;
  if (!data) return false;
  const oldData = before.rawStreamData(old);
  return !oldData || !sameBytes(data, oldData);
}
