/**
 * One value of a PDF file: a number, a boolean, null, an array, or one of the records below.
 * `undefined` stands for a value that is missing (absent, free or unreadable), which differs from null.
 */
export type PdfValue = number | boolean | null | PdfValue[] | PdfName | PdfString | PdfRef | PdfDict;

export interface PdfName {
  readonly kind: "name";
  /** The bytes read as UTF-8 where they are valid UTF-8, else as Latin-1. */
  readonly name: string;
  /** The bytes as stored; present only when one of them is above 127. */
  readonly raw?: Uint8Array;
}

export interface PdfString {
  readonly kind: "string";
  /** The bytes after escapes are resolved. */
  readonly bytes: Uint8Array;
}

export interface PdfRef {
  readonly kind: "ref";
  readonly num: number;
  readonly gen: number;
}

export interface PdfDict {
  readonly kind: "dict";
  /** In stored order. */
  readonly entries: Map<string, PdfValue>;
  /** Keys that are stored as UTF-8, though other files have the same text in Latin-1. Present only when there are any. */
  readonly utf8Keys?: ReadonlySet<string>;
  /** Present only when the dictionary heads a stream. */
  readonly stream?: StreamSpan;
}

/** Where a stream's data stands in the file, and the indirect object that holds it. */
export interface StreamSpan {
  readonly start: number;
  /** Exclusive. */
  readonly end: number;
  readonly num: number;
  readonly gen: number;
}

/** The largest object number accepted in references, cross-reference entries and object headers. */
export const MAX_OBJECT_NUMBER = 10_000_000;

/** The bytes that one reader may still read, shared by all its lexers. */
export interface WorkBudget {
  left: number;
  /** Set once something read was dropped or cut, and never cleared. */
  lossy: boolean;
  /** Set once something was read that another program may take otherwise, such as a key that is given twice. */
  ambiguous?: boolean;
}

export function nameValue(name: string): PdfName {
  return { kind: "name", name };
}

export function refValue(num: number, gen = 0): PdfRef {
  return { kind: "ref", num, gen };
}

export function dictValue(entries: Map<string, PdfValue>): PdfDict {
  return { kind: "dict", entries };
}

export function dictFromRecord(entries: Readonly<Record<string, PdfValue>>): PdfDict {
  return dictValue(new Map(Object.entries(entries)));
}

/** Whether the keys that two dictionaries share are stored in the same way. */
export function hasSameKeyBytes({ utf8Keys: own }: PdfDict, { utf8Keys: other }: PdfDict): boolean {
  if (!own || !other) return own === other;
  return own.size === other.size && [...own].every((key) => other.has(key));
}

export function isDictValue(value: PdfValue | undefined): value is PdfDict {
  return isRecord(value) && value.kind === "dict";
}

export function isRefValue(value: PdfValue | undefined): value is PdfRef {
  return isRecord(value) && value.kind === "ref";
}

export function isNameValue(value: PdfValue | undefined): value is PdfName {
  return isRecord(value) && value.kind === "name";
}

export function isStringValue(value: PdfValue | undefined): value is PdfString {
  return isRecord(value) && value.kind === "string";
}

function isRecord(value: PdfValue | undefined): value is PdfName | PdfString | PdfRef | PdfDict {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
