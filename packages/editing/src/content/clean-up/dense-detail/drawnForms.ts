/*
 * Collects the form XObjects that pages draw, with the matrices they are drawn under, and marks
 * those that must stay as they are. In each page's content a Do operation looks up its form, reads
 * it at the first meeting, notes the placement, and goes on into the form's own content with the
 * combined matrix. The records are shared by all pages that are walked, so views, largest scale
 * and flaws add up. They are complete only after the last page, and a flaw found late counts for
 * earlier placements, too.
 */
import { nameEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, isMatrix, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { PDFDict, type PDFDocument, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resourceKey } from "../../../pages/frame/resolvedValues";
import { type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { DetailStateFollower, type DetailView } from "./splitSmallDetail";

export interface DrawnForm {
  readonly ref: PDFRef;
  readonly stream: PDFStream;
  readonly ops: readonly ContentOp[];
  readonly box: Rect | null;
  readonly matrix: Matrix | null;
  readonly resources: PDFDict | undefined;
  readonly views: readonly DetailView[];
  readonly firstPage: PageIndex;
  readonly maxScale: number;
  /** The forms that it draws, by their names. */
  readonly children: ReadonlyMap<string, PDFRef>;
  /** Beyond a limit, or of no use: it stays as it is. */
  readonly isBad: boolean;
}

/**
 * The writable side of the same object that get hands out, so a form that a caller holds still
 * changes while further pages are walked.
 */
type FormRecord = {
  -readonly [Key in keyof DrawnForm]: DrawnForm[Key];
} & { readonly views: DetailView[]; readonly children: Map<string, PDFRef>; readonly seen: Set<string> };

export interface FormLimits {
  readonly maxFormDepth: number;
  /** Operations, each counted once for itself and once for each box that it has to keep away from. */
  readonly maxFormOps: number;
  readonly maxFormBytes: number;
  readonly maxTotalFormBytes: number;
  readonly maxDrawsPerForm: number;
}

interface DrawnContent {
  readonly ops: readonly ContentOp[];
  readonly resources: PDFDict | undefined;
  readonly ctm: Matrix;
  /**
   * The forms that lead from the page down to this content, by which a form that draws itself is
   * noticed.
   */
  readonly path: readonly PDFRef[];
  readonly children: Map<string, PDFRef>;
}

/**
 * Operations that may take a name from the resources. A form that has one of them but no resources
 * of its own depends on where it is drawn, and is marked as bad.
 */
const NAMING: ReadonlySet<string> = new Set("Do Tf gs cs CS scn SCN sh BI BDC DP".split(" "));

/** Finds the forms that pages draw, with all the places where they are drawn. */
export class DrawnForms {
  /** A limit for all forms together was passed: none of them may be changed. */
  isStopped = false;
  readonly #records = new Map<PDFRef, FormRecord>();
  #bytes = 0;
  #work = 0;

  constructor(
    private readonly document: PDFDocument,
    private readonly limits: FormLimits,
  ) {}

  get(ref: PDFRef): DrawnForm | undefined {
    return this.#records.get(ref);
  }

  get unread(): number {
    const records = [...this.#records.values()];
    return this.isStopped ? records.length : records.filter(({ isBad }) => isBad).length;
  }

  /** Gives the forms that the page itself draws, by their names. */
  walkPage(
    ops: readonly ContentOp[],
    resources: PDFDict | undefined,
    page: PageIndex,
    { ctm, keepOut }: DetailView,
  ): ReadonlyMap<string, PDFRef> {
    const children = new Map<string, PDFRef>();
    this.#walk({ ops, resources, ctm, path: [], children }, page, keepOut);
    return children;
  }

  #walk({ ops, resources, ctm, path, children }: DrawnContent, page: PageIndex, keepOut: readonly Rect[]): void {
    const objects = lookupEntry(resources, "XObject");
    if (!(objects instanceof PDFDict)) return;
    const follower = new DetailStateFollower(ctm);
    for (const operation of ops) {
      if (this.isStopped) return;
      follower.run(operation);
      const [name] = operation.args;
      if (operation.op !== "Do" || !isNameOperand(name)) continue;
      const ref = objects.get(resourceKey(name.name));
      const stream = ref instanceof PDFRef ? this.document.context.lookup(ref) : undefined;
      if (!(ref instanceof PDFRef && stream instanceof PDFStream) || nameEntry(stream.dict, "Subtype") !== "Form")
        continue;
      const form = this.#records.get(ref) ?? this.#read(ref, stream, page);
      if (!form) return;
      children.set(name.name, ref);
      // A form on its own path would be walked without end. With a depth limit of 2, a form within
      // a form is still followed, and one drawn inside that is marked.
      if (path.includes(ref) || path.length >= this.limits.maxFormDepth) form.isBad = true;
      const matrix = form.matrix && follower.ctm ? multiplyMatrices(form.matrix, follower.ctm) : null;
      if (!matrix?.every(Number.isFinite)) form.isBad = true;
      if (form.isBad || !matrix) continue;
      this.#draw(form, matrix, page, keepOut);
      // A form of 500 operations with 3 boxes to keep away from adds 500 * (1 + 3) = 2000, and
      // does so again at each draw, as its content is walked again.
      this.#work += form.ops.length * (1 + keepOut.length);
      if (this.#work > this.limits.maxFormOps) this.isStopped = true;
      const { resources: inner, children: drawn } = form;
      this.#walk(
        { ops: form.ops, resources: inner, ctm: matrix, path: [...path, ref], children: drawn },
        page,
        keepOut,
      );
    }
  }

  #draw(form: FormRecord, ctm: Matrix, page: PageIndex, keepOut: readonly Rect[]): void {
    // The boxes to keep away from aren't part of the key, because one walk of a page uses the same
    // list throughout.
    const key = `${ctm.join(",")}|${page}`;
    if (form.seen.has(key)) return;
    if (form.seen.size >= this.limits.maxDrawsPerForm) {
      form.isBad = true;
      return;
    }
    form.seen.add(key);
    form.views.push({ ctm, keepOut });
    // Takes the lengths of the two transformed unit vectors: a matrix that starts with 2 0 0 3
    // gives 2 and 3, so the scale becomes at least 3.
    form.maxScale = Math.max(form.maxScale, Math.hypot(ctm[0], ctm[1]), Math.hypot(ctm[2], ctm[3]));
  }

  /** Null when it stops everything. */
  #read(ref: PDFRef, stream: PDFStream, firstPage: PageIndex): FormRecord | null {
    const { maxFormBytes, maxTotalFormBytes } = this.limits;
    const packed = stream.getContentsSize();
    const isInBudget = (length: number) => this.#bytes + length <= maxTotalFormBytes;
    const bytes =
      isInBudget(Math.min(packed, maxFormBytes)) && packed <= maxFormBytes
        ? readStreamBytes(stream, maxFormBytes)
        : null;
    // A form above its own limit is only marked as bad, while passing the total stops everything.
    // With 200 of 250 bytes used and 100 allowed per form, a packed size of 60 is enough for that;
    // only unpacked bytes are added to the sum.
    if (!isInBudget(Math.max(Math.min(packed, maxFormBytes), bytes?.length ?? 0))) {
      this.isStopped = true;
      return null;
    }
    this.#bytes += bytes?.length ?? 0;
    const box = numbersEntry(stream.dict, "BBox", 4);
    // A missing matrix means identity, while one that is there but isn't valid makes the form bad.
    const matrix = lookupEntry(stream.dict, "Matrix") ? numbersEntry(stream.dict, "Matrix", 6) : IDENTITY_MATRIX;
    const resources = lookupEntry(stream.dict, "Resources");
    const ops = bytes ? parseContentStream(bytes) : [];
    const isOnItsOwn = resources instanceof PDFDict || !ops.some(({ op }) => NAMING.has(op));
    const isSound = bytes !== null && box?.length === 4 && box.every(Number.isFinite) && isMatrix(matrix) && isOnItsOwn;
    const record: FormRecord = {
      ref,
      stream,
      ops,
      box: box?.length === 4 ? rectFromArray(box) : null,
      matrix: isMatrix(matrix) ? matrix : null,
      resources: resources instanceof PDFDict ? resources : undefined,
      views: [],
      seen: new Set(),
      firstPage,
      maxScale: 0,
      children: new Map(),
      isBad: !isSound,
    };
    // Bad forms are kept as well, so that they count as unread and aren't read a second time.
    this.#records.set(ref, record);
    return record;
  }
}
