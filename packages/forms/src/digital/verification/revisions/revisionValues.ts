import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { hexText } from "@quorvel/core/hexText";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import {
  hasSameKeyBytes,
  isDictValue,
  isRefValue,
  type PdfDict,
  type PdfValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import type { RevisionObjects } from "./signaturesAndChanges";

export function openRevision(bytes: Uint8Array): RevisionObjects {
  return { objects: PdfObjects.open(bytes), bytes };
}

/** Told which share of the work is done, from 0 to 1. */
export type TellShare = (share: number) => void;

/** For a part of the work that takes its share from one point to another. */
export function partOf(tell: TellShare | undefined, from: number, to: number): TellShare {
  return (share) => tell?.(from + share * (to - from));
}

/**
 * Reads every object of a file in slices, so that the page keeps answering. Whatever walks the objects afterwards finds them
 * read.
 */
export async function readAllObjects(objects: PdfObjects, tell?: TellShare): Promise<void> {
  const pause = pauseEvery(25);
  const numbers = objects.objectNumbers();
  for (const [index, { num }] of numbers.entries()) {
    objects.get(num);
    if (index % 64 !== 0) continue;
    tell?.(index / numbers.length);
    await pause();
  }
}

/** A dictionary that heads no stream. */
export type PlainDict = PdfDict & { readonly stream?: undefined };

export function isPlainDict(value: PdfValue | undefined): value is PlainDict {
  return isDictValue(value) && value.stream === undefined;
}

/** The numbers of the objects that a document consists of, those that can't be read included. */
export function reachableObjects({ objects }: RevisionObjects): Set<number> {
  const entries = objects.trailer?.entries;
  return objectsUnder(objects, [entries?.get("Root"), entries?.get("Info")]);
}

/**
 * The numbers of the objects that some values lead to. `enter` tells whether an object, or an entry of a dictionary, is
 * followed; an object that isn't doesn't count either.
 */
export function objectsUnder(
  objects: PdfObjects,
  values: readonly (PdfValue | undefined)[],
  enter: { readonly object?: (value: PdfValue | undefined) => boolean; readonly entry?: EntryTest } = {},
): Set<number> {
  const reached = new Set<number>();
  const refused = new Set<number>();
  const pending = [...values];
  while (pending.length > 0) {
    const value = pending.pop();
    if (isRefValue(value)) {
      if (reached.has(value.num) || refused.has(value.num)) continue;
      const target = objects.get(value.num);
      if (enter.object?.(target) === false) {
        refused.add(value.num);
      } else {
        reached.add(value.num);
        pending.push(target);
      }
    } else if (Array.isArray(value)) {
      for (const part of value) pending.push(part);
    } else if (isDictValue(value)) {
      for (const [key, part] of value.entries) if (enter.entry?.(key, value) !== false) pending.push(part);
    }
  }
  return reached;
}

type EntryTest = (key: string, dict: PdfDict) => boolean;

/**
 * A text that two values share exactly when they count as the same: how numbers and strings are written doesn't matter,
 * the order of a dictionary's entries does.
 */
export function serialiseValue(value: PdfValue | undefined): string {
  if (value === undefined) return "";
  if (value === null || typeof value !== "object") return String(value);
  if (Array.isArray(value)) return `[${value.map(serialiseValue).join(" ")}]`;
  if (value.kind === "name") return value.raw ? `/#${hexText(value.raw)}` : `/${JSON.stringify(value.name)}`;
  if (value.kind === "string") return `<${hexText(value.bytes)}>`;
  if (value.kind === "ref") return `${value.num} ${value.gen} R`;
  const entries = Array.from(value.entries, ([key, entry]) => {
    return `/${value.utf8Keys?.has(key) ? "#" : ""}${JSON.stringify(key)} ${serialiseValue(entry)} `;
  });
  return `<<${entries.join("")}>>${value.stream ? "stream" : ""}`;
}

/** Programs differ in the last digits that they make of a number such as 28.805262999999997. */
const READ_ALIKE = 1e-12;

/** Whether the texts of two values are equal, told without making them. */
export function readsTheSame(a: PdfValue | undefined, b: PdfValue | undefined): boolean {
  if (a === b) return true;
  if (typeof a === "number" && typeof b === "number") return Math.abs(a - b) <= READ_ALIKE * Math.abs(a);
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a) || Array.isArray(b)) {
    return (
      Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((item, i) => readsTheSame(item, b[i]))
    );
  }
  if (a.kind === "ref" && b.kind === "ref") return a.num === b.num && a.gen === b.gen;
  if (a.kind === "name" && b.kind === "name")
    return a.raw && b.raw ? sameData(a.raw, b.raw) : !a.raw && !b.raw && a.name === b.name;
  if (a.kind === "string" && b.kind === "string") return sameData(a.bytes, b.bytes);
  if (a.kind !== "dict" || b.kind !== "dict") return false;
  return Boolean(a.stream) === Boolean(b.stream) && hasSameKeyBytes(a, b) && sameEntries(a.entries, b.entries);
}

function sameEntries(a: ReadonlyMap<string, PdfValue>, b: ReadonlyMap<string, PdfValue>): boolean {
  if (a.size !== b.size) return false;
  const others = b.entries();
  for (const [key, value] of a) {
    const [otherKey, other] = others.next().value!;
    if (key !== otherKey || !readsTheSame(value, other)) return false;
  }
  return true;
}

/** Whether two values of two revisions are the same, streams with their stored data. */
export function sameValue(
  a: PdfValue | undefined,
  aRevision: RevisionObjects,
  b: PdfValue | undefined,
  bRevision: RevisionObjects,
): boolean {
  const aHasData = isDictValue(a) && a.stream !== undefined;
  const bHasData = isDictValue(b) && b.stream !== undefined;
  if (!aHasData || !bHasData) return readsTheSame(a, b);
  if (isSamePlace(a, aRevision, b, bRevision)) return true;
  const hasSameEntries = sameEntries(streamEntries(a, aRevision), streamEntries(b, bRevision));
  return hasSameEntries && hasSameKeyBytes(a, b) && sameData(storedData(a, aRevision), storedData(b, bRevision));
}

/** Whether one revision is the beginning of the other, in the same memory. */
export function isOneFile({ bytes: a }: RevisionObjects, { bytes: b }: RevisionObjects): boolean {
  return a.buffer === b.buffer && a.byteOffset === b.byteOffset;
}

/** A revision is mostly a view of the file that it is compared with, and then most streams are the very same bytes. */
function isSamePlace(a: PdfDict, aRevision: RevisionObjects, b: PdfDict, bRevision: RevisionObjects): boolean {
  return isOneFile(aRevision, bRevision) && a.stream!.start === b.stream!.start && a.stream!.end === b.stream!.end;
}

/** Programs that write a file anew put a stream's length into its dictionary, where it was an object of its own. */
function streamEntries(dict: PdfDict, { objects }: RevisionObjects): Map<string, PdfValue> {
  const length = objects.number(dict.entries.get("Length")) ?? null;
  const others = [...dict.entries].filter(([key]) => key !== "Length");
  return new Map<string, PdfValue>([...others, ["Length", length]]);
}

function storedData({ stream }: PdfDict, { bytes }: RevisionObjects): Uint8Array | null {
  if (!stream || stream.start < 0 || stream.start > stream.end || stream.end > bytes.length) return null;
  return bytes.subarray(stream.start, stream.end);
}

function sameData(a: Uint8Array | null, b: Uint8Array | null): boolean {
  if (!a || !b || a.length !== b.length) return false;
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}

/** Of each object, by its number. */
export function generationsOf({ objects }: RevisionObjects): Map<number, number> {
  return new Map(objects.objectNumbers().map(({ num, gen }) => [num, gen]));
}
