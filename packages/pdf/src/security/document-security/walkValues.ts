import { sameBytes } from "@quorvel/core/bytes";
import { isSignatureDict } from "../../objects/reader/decryptValue";
import {
  hasSameKeyBytes,
  isDictValue,
  isNameValue,
  isRefValue,
  isStringValue,
  type PdfDict,
  type PdfValue,
} from "../../objects/syntax/pdfValue";

const MAX_VALUE_DEPTH = 128;

function tooDeep(): Error {
  return new Error("the file is too deeply nested to copy whole");
}

/** A copy with every member of a list or dictionary replaced; a stream's dictionary keeps its stream. */
function mapMembers(value: PdfValue[] | PdfDict, change: (member: PdfValue, key: string | null) => PdfValue): PdfValue {
  if (Array.isArray(value)) return value.map((member) => change(member, null));
  const entries = new Map(Array.from(value.entries, ([key, member]) => [key, change(member, key)]));
  return { ...value, entries };
}

function isContainer(value: PdfValue): value is PdfValue[] | PdfDict {
  return Array.isArray(value) || isDictValue(value);
}

/** Calls back for every value inside, the value itself included. */
function visitValues(value: PdfValue, visit: (value: PdfValue) => void, depth = 0): void {
  if (depth > MAX_VALUE_DEPTH) throw tooDeep();
  visit(value);
  if (!isContainer(value)) return;
  for (const member of Array.isArray(value) ? value : value.entries.values()) visitValues(member, visit, depth + 1);
}

/** The numbers of the objects that a value refers to. */
export function referencedNumbers(value: PdfValue): Set<number> {
  const numbers = new Set<number>();
  visitValues(value, (inner) => {
    if (isRefValue(inner)) numbers.add(inner.num);
  });
  return numbers;
}

export function holdsString(value: PdfValue): boolean {
  let found = false;
  visitValues(value, (inner) => {
    found ||= isStringValue(inner);
  });
  return found;
}

/** The numbers of the items that a trailer's Root and Info reach. */
export function reachableItems(
  items: ReadonlyMap<number, { readonly value: PdfValue }>,
  trailer: PdfDict,
): Set<number> {
  const reached = new Set<number>();
  const waiting = [trailer.entries.get("Root") ?? null, trailer.entries.get("Info") ?? null];
  for (let value = waiting.pop(); value !== undefined; value = waiting.pop()) {
    for (const num of referencedNumbers(value)) {
      const item = items.get(num);
      if (!item || reached.has(num)) continue;
      reached.add(num);
      waiting.push(item.value);
    }
  }
  return reached;
}

/** A copy whose references follow the new numbers. Those to other objects stay as they are, or become null. */
export function renumberReferences(
  value: PdfValue,
  numbers: ReadonlyMap<number, number>,
  others: "keep" | "drop",
  depth = 0,
): PdfValue {
  if (depth > MAX_VALUE_DEPTH) throw tooDeep();
  if (isRefValue(value)) {
    const num = numbers.get(value.num);
    if (num !== undefined) return { kind: "ref", num, gen: 0 };
    return others === "keep" ? value : null;
  }
  if (!isContainer(value)) return value;
  return mapMembers(value, (member) => renumberReferences(member, numbers, others, depth + 1));
}

/** A copy in which what the references lead to stands in their places. */
export function inlineReferences(value: PdfValue, follow: (ref: PdfValue) => PdfValue, depth = 0): PdfValue {
  if (depth > MAX_VALUE_DEPTH) throw tooDeep();
  const direct = isRefValue(value) ? follow(value) : value;
  return isContainer(direct) ? mapMembers(direct, (member) => inlineReferences(member, follow, depth + 1)) : direct;
}

/** A copy with every string's bytes changed, but for the Contents of a signature, which is never encrypted. */
export function mapStrings(value: PdfValue, change: (bytes: Uint8Array) => Uint8Array, depth = 0): PdfValue {
  if (depth > MAX_VALUE_DEPTH) throw tooDeep();
  if (isStringValue(value)) return { kind: "string", bytes: change(value.bytes) };
  if (!isContainer(value)) return value;
  const isSignature = isDictValue(value) && isSignatureDict(value);
  return mapMembers(value, (member, key) =>
    isSignature && key === "Contents" ? member : mapStrings(member, change, depth + 1),
  );
}

/** Whether two values say the same. A stream's Length does not count, since its bytes are compared on their own. */
export function saysTheSame(a: PdfValue, b: PdfValue, depth = 0): boolean {
  if (depth > MAX_VALUE_DEPTH) return false;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((member, i) => saysTheSame(member, b[i]!, depth + 1));
  }
  if (isStringValue(a)) return isStringValue(b) && sameBytes(a.bytes, b.bytes);
  if (isNameValue(a)) return isNameValue(b) && a.name === b.name;
  if (isRefValue(a)) return isRefValue(b) && a.num === b.num && a.gen === b.gen;
  if (isDictValue(a)) return isDictValue(b) && sameEntries(a, b, depth);
  return a === b;
}

function sameEntries(a: PdfDict, b: PdfDict, depth: number): boolean {
  if (!a.stream !== !b.stream || !hasSameKeyBytes(a, b)) return false;
  const keys = (dict: PdfDict) => [...dict.entries.keys()].filter((key) => !a.stream || key !== "Length");
  const own = keys(a);
  if (own.length !== keys(b).length) return false;
  return own.every((key) => {
    const other = b.entries.get(key);
    return other !== undefined && saysTheSame(a.entries.get(key)!, other, depth + 1);
  });
}
