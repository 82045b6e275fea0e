import { PDFDict, PDFHexString, PDFName, PDFString } from "@quorvel/pdf/library/pdfLibrary";
import { numberEntry } from "../../../pages/frame";
import type { ResourceScope } from "../../fonts/font-metrics";
import { type ContentOp, isDictOperand, isNameOperand, isStringOperand } from "../../stream/operations";
import { lookupEntry, resourceKey } from "../../stream/streamData";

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

export interface MarkWithoutTexts {
  readonly operation: ContentOp;
  /** The number under which the document's structure knows the marked content. */
  readonly id: number | null;
}

/** Marked content can repeat in words what it shows. Takes out all its texts but the name of its language. */
export function withoutTexts(operation: ContentOp, scope: ResourceScope): MarkWithoutTexts {
  const [tag, properties] = operation.args;
  if (isDictOperand(properties)) {
    const entries = [...properties.entries].filter(([key, value]) => key === "Lang" || !isStringOperand(value));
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
    const text = named.context.lookup(value);
    const isText = text instanceof PDFString || text instanceof PDFHexString;
    if (isText && key !== PDFName.of("Lang")) named.delete(key);
  }
  return { operation, id: numberEntry(named, "MCID") };
}

function namedProperties(scope: ResourceScope, name: string): PDFDict | null {
  for (let level: ResourceScope | null = scope; level; level = level.parent) {
    const entries = lookupEntry(level.dict, "Properties");
    const properties = entries instanceof PDFDict ? entries.lookup(resourceKey(name)) : undefined;
    if (properties instanceof PDFDict) return properties;
  }
  return null;
}
