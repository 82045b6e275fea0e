import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import type { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { closedMarks } from "../../../pages/content/streams/closedMarks";
import { lookupEntry, resourceKey } from "../../../pages/frame/resolvedValues";
import {
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isNameOperand,
  isStringOperand,
  type Operand,
} from "../../stream/operations/contentOp";

const MAX_DEPTH = 8;

/** Operations of marked content that hold changed ones, whatever the depth. */
export function marksAround(ops: readonly ContentOp[], isChanged: (index: number) => boolean): Set<number> {
  const open: number[] = [];
  const marks = new Set<number>();
  for (const [index, { op }] of ops.entries()) {
    if (op === "BDC" || op === "BMC") open.push(index);
    else if (op === "EMC") open.pop();
    // What an outer mark holds was noted with the inner one.
    else if (isChanged(index))
      for (let at = open.length - 1; at >= 0 && !marks.has(open[at]); at--) marks.add(open[at]);
  }
  return marks;
}

/** Marked points, and marks without anything drawn: their texts may stand for what was drawn nearby. */
export function marksOfNothing(ops: readonly ContentOp[], drawn: ReadonlySet<number>): number[] {
  const operations = ops.map(({ op }, index) => ({ op, index }));
  const points = operations.filter(({ op }) => op === "DP");
  const marks = Array.from(closedMarks(operations, ({ index }) => drawn.has(index)))
    .filter(({ operation, isEmpty }) => isEmpty && operation.op === "BDC")
    .map(({ operation }) => operation);
  return [...points, ...marks].map(({ index }) => index);
}

export interface MarkWithoutTexts {
  readonly operation: ContentOp;
  /** The number under which the document's structure knows the marked content. */
  readonly id: number | null;
}

/** Marked content can repeat in words what it shows. Takes out all its texts but the name of its language. */
export function withoutTexts(operation: ContentOp, scope: ResourceScope): MarkWithoutTexts {
  const [tag, properties] = operation.args;
  if (isDictOperand(properties)) {
    const entries = [...properties.entries].filter(([key, value]) => key === "Lang" || !holdsText(value));
    const id = properties.entries.get("MCID");
    const isChanged = entries.length < properties.entries.size;
    return {
      operation: isChanged ? { ...operation, args: [tag, { kind: "dict", entries: new Map(entries) }] } : operation,
      id: typeof id === "number" ? id : null,
    };
  }
  const named = isNameOperand(properties) ? namedProperties(scope, properties.name) : null;
  // The names of layers stand here too.
  if (!named || lookupEntry(named, "Type")?.toString().startsWith("/OC")) return { operation, id: null };
  for (const [key, value] of named.entries()) {
    if (key !== PDFName.of("Lang") && holdsStoredText(named.context.lookup(value), 0)) named.delete(key);
  }
  return { operation, id: numberEntry(named, "MCID") };
}

function holdsText(value: Operand): boolean {
  if (isArrayOperand(value)) return value.some(holdsText);
  return isDictOperand(value) ? [...value.entries.values()].some(holdsText) : isStringOperand(value);
}

/** Properties may refer to other objects, but to none of the document's own parts. */
function holdsStoredText(value: PDFObject | undefined, depth: number): boolean {
  if (value instanceof PDFString || value instanceof PDFHexString) return true;
  const parts = value instanceof PDFDict ? value.values() : value instanceof PDFArray ? value.asArray() : [];
  const isHeld = (part: PDFObject) => holdsStoredText(part instanceof PDFRef ? undefined : part, depth + 1);
  return depth < MAX_DEPTH && parts.some(isHeld);
}

function namedProperties(scope: ResourceScope, name: string): PDFDict | null {
  for (let level: ResourceScope | null = scope; level; level = level.parent) {
    const entries = lookupEntry(level.dict, "Properties");
    const properties = entries instanceof PDFDict ? entries.lookup(resourceKey(name)) : undefined;
    if (properties instanceof PDFDict) return properties;
  }
  return null;
}
