/*
 * Works out which form streams may be rewritten, by following every place it is shown that draws
 * them. Each form gets one record, and a single use outside a free context marks that record for
 * good. Callers therefore have to pass in all annotations and pages before they ask for `safe()`;
 * the order among those calls does not matter. Crossing a bound makes the whole answer empty,
 * since a use that was not reached might have ruled out a form.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, type PDFObject, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resourceKey } from "../../../pages/frame/resolvedValues";
import { type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";

export interface WalkedForm {
  readonly ref: PDFRef;
  readonly stream: PDFStream;
  readonly ops: readonly ContentOp[];
}

interface FormRecord {
  readonly ref: PDFRef;
  readonly stream: PDFStream;
  /**
   * Null when the bytes could not be read; such a form is neither entered nor returned.
   */
  readonly ops: readonly ContentOp[] | null;
  isUnsafe: boolean;
  /**
   * The contexts, free or not, in which the content was already followed. A form is thus walked at
   * most twice, which also ends the recursion when forms draw each other.
   */
  readonly walked: Set<boolean>;
}

const MAX_FORMS = 10_000;
const MAX_DEPTH = 12;

/**
 * Finds the forms whose paths can be joined: those that are drawn in a free context only, which is the content of pages up to
 * its first "gs", and that of forms drawn there. Anywhere else a form may be see-through.
 */
export class FormWalker {
  readonly #records = new Map<PDFRef, FormRecord>();
  readonly #patterns = new Set<PDFRef>();
  #isOverBound = false;

  constructor(
    private readonly document: PDFDocument,
    private readonly maxForms = MAX_FORMS,
    private readonly maxDepth = MAX_DEPTH,
  ) {}

  safe(): WalkedForm[] {
    if (this.#isOverBound) return [];
    return [...this.#records.values()].flatMap(({ ref, stream, ops, isUnsafe }) =>
      ops && !isUnsafe ? [{ ref, stream, ops }] : [],
    );
  }

  walkAppearance(annotation: PDFDict): void {
    const looks = lookupEntry(annotation, "AP");
    for (const look of looks instanceof PDFDict ? looks.values() : []) {
      const states = this.document.context.lookup(look);
      // Passes on the reference `look` and not the stream it leads to, because `#enter` accepts
      // references only.
      const streams = states instanceof PDFDict ? states.values() : [look];
      // Never free, so a form that serves as an appearance is ruled out even if a page draws it as
      // well.
      for (const stream of streams) this.#enter(stream, false, 0, undefined);
    }
  }

  walk(ops: readonly ContentOp[], resources: PDFDict | undefined, isFree: boolean, depth: number): void {
    this.#walkPatterns(resources, depth);
    const objects = lookupEntry(resources, "XObject");
    // Local to this content: a "gs" inside a form does not reach the caller, as "Do" restores the
    // graphics state. In "/A Do /G gs /B Do" A is entered as free and B is not, and a "Q" in
    // between would not change that.
    let isStillFree = isFree;
    for (const { op, args } of ops) {
      if (this.#isOverBound) return;
      if (op === "gs") isStillFree = false;
      if (op !== "Do" || !isNameOperand(args[0]) || !(objects instanceof PDFDict)) continue;
      this.#enter(objects.get(resourceKey(args[0].name)), isStillFree, depth + 1, resources);
    }
  }

  #enter(value: PDFObject | undefined, isFree: boolean, depth: number, outer: PDFDict | undefined): void {
    const stream = value instanceof PDFRef ? this.document.context.lookup(value) : undefined;
    if (!(value instanceof PDFRef && stream instanceof PDFStream) || nameEntry(stream.dict, "Subtype") !== "Form")
      return;
    const record = this.#records.get(value) ?? this.#read(value, stream);
    if (depth > this.maxDepth) this.#isOverBound = true;
    if (!record || this.#isOverBound) return;
    // Has to come before the check of `walked`, which returns early for forms met before.
    if (!isFree) record.isUnsafe = true;
    if (record.walked.has(isFree) || !record.ops) return;
    record.walked.add(isFree);
    const own = lookupEntry(stream.dict, "Resources");
    // A form without resources of its own looks names up in those of the content that draws it.
    this.walk(record.ops, own instanceof PDFDict ? own : outer, isFree, depth);
  }

  #read(ref: PDFRef, stream: PDFStream): FormRecord | null {
    if (this.#records.size >= this.maxForms) {
      this.#isOverBound = true;
      return null;
    }
    const bytes = readStreamBytes(stream);
    const record = {
      ref,
      stream,
      ops: bytes && parseContentStream(bytes),
      isUnsafe: false,
      walked: new Set<boolean>(),
    };
    this.#records.set(ref, record);
    return record;
  }

  #walkPatterns(resources: PDFDict | undefined, depth: number): void {
    const patterns = lookupEntry(resources, "Pattern");
    for (const entry of patterns instanceof PDFDict ? patterns.values() : []) {
      const stream = entry instanceof PDFRef && !this.#patterns.has(entry) && this.document.context.lookup(entry);
      if (!(stream instanceof PDFStream)) continue;
      // Noted before its content is walked, so a pattern whose resources list itself is not
      // entered again.
      this.#patterns.add(entry as PDFRef);
      if (depth + 1 > this.maxDepth) this.#isOverBound = true;
      if (this.#isOverBound) return;
      const own = lookupEntry(stream.dict, "Resources");
      const bytes = readStreamBytes(stream);
      if (bytes) this.walk(parseContentStream(bytes), own instanceof PDFDict ? own : resources, false, depth + 1);
    }
  }
}
