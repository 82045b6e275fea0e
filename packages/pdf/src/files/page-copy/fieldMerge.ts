import type { PdfValue } from "../../objects/syntax/pdfValue";

/** A copied field with others or widgets below it. */
export interface FieldGroup {
  readonly num: number;
  readonly entries: Map<string, PdfValue>;
  readonly kids: number[];
}

/** The form fields that a copy brings along. All numbers are those of the target, but for `onPages` and the keys of `byOld`. */
export interface FieldMerge {
  /** Fields with none above them. */
  readonly tops: number[];
  readonly groups: Map<number, FieldGroup>;
  readonly byOld: Map<number, number>;
  /** The entries of widgets that are fields themselves. */
  readonly topWidgets: Map<number, Map<string, PdfValue>>;
  /** The source numbers of what lies on the copied pages. Actions of theirs may lead to fields of other pages. */
  readonly onPages: Set<number>;
}

export function newFieldMerge(): FieldMerge {
  return { tops: [], groups: new Map(), byOld: new Map(), topWidgets: new Map(), onPages: new Set() };
}

/** The name itself, or with the first number behind it that makes it free. */
export function freeFieldName(name: string, usedNames: ReadonlySet<string>): string {
  let free = name;
  for (let number = 2; usedNames.has(free); number++) free = `${name}_${number}`;
  return free;
}
