import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import {
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { WRITTEN_KEY } from "../ownKeys";
import { isString, numberEntry, stringText } from "../page-measures/readEntries";
import { fixedNumbersIn, numbersIn, textIn } from "./entryValues";

/** What other programs read of a markup, and change. */
export const TELLING_KEYS: ReadonlySet<PDFName> = pdfNames(
  "Subtype Rect F Contents RC T Subj C IC CA BS BE Border IT Name Sy L LE LL LLE LLO Cap CP CO Vertices InkList QuadPoints " +
    "RD Rotate Measure CL DA DS Q TrnCustomData",
);

const BORDER = PDFName.of("Border");

export function pdfNames(names: string): ReadonlySet<PDFName> {
  return new Set(names.split(" ").map((name) => PDFName.of(name)));
}

export interface WrittenState {
  readonly rect: Rect;
  readonly flags: number;
  /** Nobody has changed the annotation since. */
  readonly isCurrent: boolean;
}

/** These are never said without need. */
const NEVER_IMPLIED = ["IC", "BE", "Rotate"];

/** Whether people find nothing changed from one annotation to the other, which may say more of what went without saying. */
export function tellsTheSame(before: PDFDict, now: PDFDict): boolean {
  if (["Contents", "T", "Subj"].some((key) => (textIn(before, key) ?? "") !== (textIn(now, key) ?? ""))) return false;
  if ((numberEntry(before, "CA") ?? 1) !== (numberEntry(now, "CA") ?? 1)) return false;
  if (NEVER_IMPLIED.map((key) => PDFName.of(key)).some((key) => now.has(key) && !before.has(key))) return false;
  const isSame = (key: PDFName) => isStillSaid(before.lookup(key), now.lookup(key));
  const isSameBorder = () => borderWidth(before) === borderWidth(now);
  return Array.from(TELLING_KEYS).every((key) => isSame(key) || (key === BORDER && isSameBorder()));
}

function isStillSaid(before: PDFObject | undefined, now: PDFObject | undefined): boolean {
  if (!before) return true;
  if (!now) return false;
  if (isString(before)) return stringText(before) === stringText(now);
  if (!(before instanceof PDFDict && now instanceof PDFDict)) return comparableText(before) === comparableText(now);
  return before.keys().every((key) => isStillSaid(before.lookup(key), now.lookup(key)));
}

/** Older programs tell it in another entry. */
function borderWidth(annotation: PDFDict): number | null | undefined {
  const style = annotation.lookup(PDFName.of("BS"));
  return style instanceof PDFDict ? numberEntry(style, "W") : numbersIn(annotation, "Border")[2];
}

/** To be called once the annotation is whole. */
export function noteWrittenState(annotation: PDFDict): void {
  const rect = fixedNumbersIn(annotation, "Rect", 4);
  if (!rect) return;
  const state = [...rect, numberEntry(annotation, "F") ?? 0, checksumOf(annotation)];
  annotation.set(PDFName.of(WRITTEN_KEY), annotation.context.obj(state));
}

/** Null for an annotation that has no such entry. */
export function writtenState(annotation: PDFDict): WrittenState | null {
  const state = fixedNumbersIn(annotation, WRITTEN_KEY, 6);
  return state && { rect: rectFromArray(state), flags: state[4], isCurrent: state[5] === checksumOf(annotation) };
}

function checksumOf(annotation: PDFDict): number {
  let sum = 0;
  for (const key of TELLING_KEYS) {
    const value = annotation.lookup(key);
    if (!value) continue;
    const text = `${key}${comparableText(value)}`;
    for (let at = 0; at < text.length; at++) sum = (Math.imul(sum, 31) + text.charCodeAt(at)) | 0;
  }
  return sum;
}

/** Programs that rewrite a file keep at least these of a number. */
const DIGITS = 6;

/** The same however a program writes numbers and strings and orders entries. */
export function comparableText(value: PDFObject): string {
  if (value instanceof PDFArray) return value.asArray().map(comparableText).join();
  if (value instanceof PDFHexString) return value.asString().toLowerCase();
  if (value instanceof PDFString) return comparableText(PDFHexString.fromBytes(value.asBytes()));
  if (value instanceof PDFDict) {
    const entries = value.entries().map(([key, member]) => `${key}${comparableText(member)}`);
    return entries.sort().join();
  }
  const text = String(value);
  return value instanceof PDFNumber && text.length > DIGITS ? String(Number(Number(text).toPrecision(DIGITS))) : text;
}
