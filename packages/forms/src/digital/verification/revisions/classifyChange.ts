import { withAncestors } from "@quorvel/pdf/files/page-readers/inheritance";
import { pageEntryOf } from "@quorvel/pdf/files/page-readers/pages";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { annotationLists } from "./annotationLists";
import { ObjectRoles } from "./objectRoles";
import { isPlainDict, reachableObjects, readsTheSame, serialiseValue } from "./revisionValues";
import { scanSignatureObjects } from "./scanSignatures";
import type { ObjectChange, RevisionObjects } from "./signaturesAndChanges";

type Change = Pick<ObjectChange, "kind" | "type">;

/** All but Widget, which is a form field's. */
const ANNOTATION_SUBTYPES = new Set([
  ...["Text", "Link", "FreeText", "Line", "Square", "Circle", "Polygon", "PolyLine", "Highlight", "Underline"],
  ...["Squiggly", "StrikeOut", "Caret", "Stamp", "Ink", "Popup", "FileAttachment", "Sound", "Movie", "Screen"],
  ...["PrinterMark", "TrapNet", "Watermark", "3D", "Redact", "Projection", "RichMedia"],
]);
const MAX_PARENTS = 30;
/** The entries of a field that a person sees, apart from its value. */
const SHOWN_ENTRIES = ["AS", "AP", "Rect", "F", "MK"];
const STORE_LISTS = ["Certs", "CRLs", "OCSPs"];
const PAGE_BOXES = ["MediaBox", "CropBox", "BleedBox", "TrimBox", "ArtBox"];
/** Programs that count with fewer digits round the edges in whatever they write anew, by less than this. */
const ROUNDED_BY = 0.002;
/** In points. On a page that counts in larger ones, so little would be seen. */
const LARGEST_ROUNDED_UNIT = 100;

/** Tells what kind of change it is that an object differs from the signed revision. */
export class ChangeClassifier {
  /** Full names of the fields whose value, or whose look, changed. */
  readonly changedFields = new Set<string>();
  readonly #before: ObjectRoles;
  readonly #after: ObjectRoles;
  readonly #revisions: readonly [signed: RevisionObjects, now: RevisionObjects];
  readonly #signed: PdfObjects;
  readonly #now: PdfObjects;
  #newSignatures: ReadonlySet<number> | null = null;
  #signedReferences: ReadonlySet<number> | null = null;
  #annotationLists: readonly [signed: ReadonlyMap<number, number>, now: ReadonlyMap<number, number>] | null = null;

  constructor(signed: RevisionObjects, now: RevisionObjects) {
    this.#revisions = [signed, now];
    this.#signed = signed.objects;
    this.#now = now.objects;
    this.#before = new ObjectRoles(signed.objects);
    this.#after = new ObjectRoles(now.objects);
  }

  /** Null for a change that doesn't matter. `before` is undefined for an object that the signed revision lacks. */
  classify(num: number, after: PdfValue, before: PdfValue | undefined): Change | null {
    const isShown = this.#before.shown.has(num) || this.#after.shown.has(num);
    const isInUse = this.#before.inUse.has(num) || this.#after.inUse.has(num);
    const roles = before === undefined ? this.#after : this.#before;
    // What the document also uses otherwise must not change under the name of something harmless.
    if (!isShown && !isInUse) {
      if (this.#isBookkeeping(num, after, before)) return null;
      if (roles.validation.has(num)) return { kind: "validation", type: "Validation data" };
    }
    if (after === null && isPlainDict(before) && this.#category(before, this.#signed) === "annotation") {
      return { kind: "annotation", type: `${this.#name(before, "Subtype", this.#signed) ?? "Unknown"} annotation` };
    }
    if (!isDictValue(after) && before === undefined && !isShown && this.#isOfNewLook(num)) {
      return { kind: "appearance", type: "Appearance resource" };
    }
    if (Array.isArray(after)) return this.#listChange(num, after, before);
    if (!isDictValue(after)) return { kind: "content", type: "Object" };
    const type = this.#name(after, "Type");
    const ownName = type ?? this.#name(after, "Subtype");
    const other: Change = { kind: "content", type: ownName ?? (after.stream ? "Stream" : "Object") };
    if (before !== undefined && this.#category(before, this.#signed) !== this.#category(after, this.#now)) {
      return { kind: "content", type: ownName ?? "Object" };
    }
    const earlier = isPlainDict(before) ? before : undefined;
    if (num === this.#after.rootNumber) return this.#catalogChange(after, earlier);
    if (type === "Page") return this.#pageChange(after, earlier);
    if (isShown) {
      const fallback = after.stream ? "Page content" : "Page resource";
      return { kind: "content", type: type === "Pages" ? "Page tree" : (ownName ?? fallback) };
    }
    if (type === "Catalog") return this.#catalogChange(after, earlier);
    const isForm = num === this.#after.formNumber || (!isInUse && type === undefined && after.entries.has("Fields"));
    if (isForm) return { kind: this.#keepsXfa() ? "form" : "content", type: "Form" };
    if (after.stream && type === "Metadata" && !isInUse) return { kind: "validation", type: "Metadata" };
    return (
      this.#lookChange(num, after, before === undefined) ??
      (isInUse ? null : this.#signatureChange(after)) ??
      (isInUse && !roles.fields.has(num) ? null : this.#fieldChange(after, earlier)) ??
      this.#annotationChange(after) ??
      other
    );
  }

  #name(dict: PdfDict, key: string, objects = this.#now): string | undefined {
    return objects.name(dict.entries.get(key));
  }

  /** How the file keeps its objects, and the document's description. */
  #isBookkeeping(num: number, after: PdfValue, before: PdfValue | undefined): boolean {
    if (!isDictValue(after)) return false;
    const type = this.#name(after, "Type");
    if (after.stream) return type === "XRef" || type === "ObjStm";
    return before === undefined
      ? this.#after.description === num && type === undefined
      : this.#before.description === num;
  }

  #category(value: PdfValue, objects: PdfObjects): string {
    if (!isDictValue(value)) return Array.isArray(value) ? "array" : "value";
    const type = this.#name(value, "Type", objects);
    if (isSignature(value, type)) return "signature";
    if (this.#isField(value, objects)) return "field";
    const form = value.stream ? "stream" : "dict";
    if (this.#isAnnotation(value, objects)) return value.stream ? "stream" : "annotation";
    if (type && ["Page", "Pages", "Catalog", "Metadata"].includes(type)) return type;
    return value.entries.has("Fields") ? "form" : form;
  }

  #isField(dict: PdfDict, objects: PdfObjects): boolean {
    const { entries } = dict;
    const subtype = this.#name(dict, "Subtype", objects);
    // A field is no other annotation, and no action.
    if (dict.stream || entries.has("S") || (subtype !== undefined && subtype !== "Widget")) return false;
    const isNamed = entries.has("T") && (entries.has("Kids") || entries.has("Parent"));
    return entries.has("FT") || isNamed || subtype === "Widget";
  }

  #isAnnotation(dict: PdfDict, objects: PdfObjects): boolean {
    const subtype = this.#name(dict, "Subtype", objects);
    return this.#name(dict, "Type", objects) === "Annot" || ANNOTATION_SUBTYPES.has(subtype ?? "");
  }

  #signatureChange(after: PdfDict): Change | null {
    const type = this.#name(after, "Type");
    if (!isSignature(after, type)) return null;
    return { kind: "signature", type: type === "DocTimeStamp" ? "Time stamp" : "Signature" };
  }

  #fieldChange(after: PdfDict, before: PdfDict | undefined): Change | null {
    if (!this.#isField(after, this.#now)) return null;
    const { name, type } = this.#fieldOf(after, this.#now);
    const earlierName = before && this.#fieldOf(before, this.#signed).name;
    const value = this.#now.resolve(after.entries.get("V"));
    const earlier = this.#signed.resolve(before?.entries.get("V"));
    const hasOtherValue = !readsTheSame(value, earlier);
    const looksOther = before !== undefined && SHOWN_ENTRIES.some((key) => !this.#sameEntry(before, after, key));
    const isRenamed = before !== undefined && earlierName !== name;
    // Under another name a field would be rid of the locks on it.
    if (hasOtherValue || looksOther || isRenamed) this.#noteFields(name, earlierName);
    if (type !== "Sig") {
      // To add, move, resize or rename a field is more than to fill it in: it could cover what was signed.
      const isFilledIn = before !== undefined && !isRenamed && this.#sameEntry(before, after, "Rect");
      return { kind: isFilledIn ? "form" : "annotation", type: name ? `Field ${name}` : "Form field" };
    }
    const label = name ? `Signature field ${name}` : "Signature field";
    const isSigned = isPlainDict(value);
    if (before !== undefined && isPlainDict(earlier)) {
      // Once it is signed, a field keeps its signature with its look, and the lock that the signature put on others.
      const isKept = !isRenamed && ["V", "Lock", "AP", "Rect"].every((key) => this.#sameEntry(before, after, key));
      return { kind: isKept ? "signature" : "content", type: label };
    }
    // A look of its own could cover what was signed, so somebody has to sign with it.
    const isBare = before === undefined ? !after.entries.has("AP") : !looksOther;
    return { kind: isBare || this.#isNewlySigned(after, isSigned) ? "signature" : "annotation", type: label };
  }

  /** Whether a widget shows a new signature that is listed, and so checked, like any other. */
  #isNewlySigned(widget: PdfDict, isSigned: boolean): boolean {
    const holder = isSigned ? widget : this.#now.dict(widget.entries.get("Parent"));
    const value = holder?.entries.get("V");
    if (!isRefValue(value) || (this.#signed.get(value.num) ?? null) !== null) return false;
    this.#newSignatures ??= new Set(
      scanSignatureObjects(this.#now, this.#revisions[1].bytes).signatures.flatMap(({ sigObject }) => sigObject ?? []),
    );
    return this.#newSignatures.has(value.num);
  }

  #noteFields(...names: readonly (string | undefined)[]): void {
    for (const name of names) if (name) this.changedFields.add(name);
  }

  /** A field's full name and type, which may stand with its parents. */
  #fieldOf(field: PdfDict, objects: PdfObjects): { name: string; type: string | undefined; isSigned: boolean } {
    const names: string[] = [];
    let type: string | undefined;
    let isSigned = false;
    let dict: PdfDict | undefined = field;
    for (let step = 0; dict && step < MAX_PARENTS; step++) {
      names.unshift(objects.text(dict.entries.get("T")) ?? "");
      type ??= this.#name(dict, "FT", objects);
      isSigned ||= isPlainDict(objects.resolve(dict.entries.get("V")));
      dict = objects.dict(dict.entries.get("Parent"));
    }
    return { name: names.filter(Boolean).join("."), type, isSigned: isSigned && type === "Sig" };
  }

  #annotationChange(after: PdfDict): Change | null {
    if (after.stream || !this.#isAnnotation(after, this.#now)) return null;
    return { kind: "annotation", type: `${this.#name(after, "Subtype") ?? "Unknown"} annotation` };
  }

  #pageChange(after: PdfDict, before: PdfDict | undefined): Change {
    const isSameSheet =
      before &&
      sameBut(["Annots", ...PAGE_BOXES], before, after) &&
      PAGE_BOXES.every((key) => this.#sameEntry(before, after, key)) &&
      sameBox(viewOf(before, this.#signed), viewOf(after, this.#now));
    if (!isSameSheet) return { kind: "content", type: "Page" };
    const listed = this.#now.array(after.entries.get("Annots")) ?? [];
    const earlier = this.#signed.array(before.entries.get("Annots")) ?? [];
    const listedTexts = new Set(listed.map(serialiseValue));
    for (const item of earlier) {
      if (listedTexts.has(serialiseValue(item))) continue;
      const dict = this.#signed.dict(item);
      if (dict && this.#isField(dict, this.#signed)) this.#noteFields(this.#fieldOf(dict, this.#signed).name);
    }
    const gained = entriesGained(earlier, listed);
    const isForm = gained?.every((item) => this.#isNewSignatureField(item));
    return { kind: isForm ? "form" : "annotation", type: "Page annotations" };
  }

  /** Some programs let a page's list of annotations grow where it stands. Any other list may mean anything. */
  #listChange(num: number, after: readonly PdfValue[], before: PdfValue | undefined): Change {
    const other: Change = { kind: "content", type: "Object" };
    this.#annotationLists ??= [annotationLists(this.#revisions[0]), annotationLists(this.#revisions[1])];
    const [earlierLists, lists] = this.#annotationLists;
    const page = lists.get(num);
    if (page === undefined || (before !== undefined && earlierLists.get(num) !== page)) return other;
    const earlierPage = this.#signed.dict(this.#signed.get(page));
    if (!earlierPage) return other;
    const gained = entriesGained(this.#signed.array(earlierPage.entries.get("Annots")) ?? [], after);
    if (!gained) return other;
    const isForm = gained.every((item) => this.#isNewSignatureField(item));
    return { kind: isForm ? "form" : "annotation", type: "Page annotations" };
  }

  /** Whatever the signed revision held already was left off its pages on purpose. */
  #isNewSignatureField(item: PdfValue): boolean {
    if (!isRefValue(item) || (this.#signed.get(item.num) ?? null) !== null) return false;
    const widget = this.#now.resolve(item);
    if (!isPlainDict(widget) || this.#name(widget, "Subtype") !== "Widget") return false;
    return this.#fieldOf(widget, this.#now).type === "Sig";
  }

  #catalogChange(after: PdfDict, before: PdfDict | undefined): Change {
    if (before && sameBut(["DSS"], before, after) && this.#isStore(after.entries.get("DSS"))) {
      return { kind: "validation", type: "Catalog security store" };
    }
    const isFormOnly = before && sameBut(["AcroForm", "Perms", "DSS", "Metadata"], before, after);
    if (isFormOnly && this.#keepsXfa() && this.#keepsCertification(before, after))
      return { kind: "form", type: "Catalog form entries" };
    return { kind: "content", type: "Catalog" };
  }

  /** Viewers that know such forms show them in place of the pages. */
  #keepsXfa(): boolean {
    return readsTheSame(this.#before.xfa, this.#after.xfa);
  }

  /**
   * Whoever could name another signature as the certification would be rid of the rules of the first. None comes after a
   * signature either.
   */
  #keepsCertification(before: PdfDict, after: PdfDict): boolean {
    const earlier = this.#signed.dict(before.entries.get("Perms"))?.entries.get("DocMDP");
    const current = this.#now.dict(after.entries.get("Perms"))?.entries.get("DocMDP");
    return readsTheSame(earlier, current);
  }

  /** Whether it holds validation data and nothing else. */
  #isStore(value: PdfValue | undefined): boolean {
    const store = this.#now.resolve(value);
    if (!isPlainDict(store) || store.entries.size === 0) return false;
    return [...store.entries].every(([key, entry]) => {
      if (key === "Type") return this.#now.name(entry) === "DSS";
      if (key === "VRI") return isPlainDict(this.#now.resolve(entry));
      return STORE_LISTS.includes(key) && this.#now.array(entry) !== undefined;
    });
  }

  /** Some programs keep the widths of a font's letters, for one, in a list of their own. */
  #isOfNewLook(num: number): boolean {
    const isLook = this.#after.markupLooks.has(num) || this.#after.fieldLooks.has(num);
    return isLook && !this.#wasReferredTo(num);
  }

  /** The signed revision may have referred to an object that it lacks, for it to be filled in later. */
  #wasReferredTo(num: number): boolean {
    this.#signedReferences ??= reachableObjects(this.#revisions[0]);
    return this.#signedReferences.has(num);
  }

  #sameEntry(a: PdfDict, b: PdfDict, key: string): boolean {
    const [first, second] = [a.entries.get(key), b.entries.get(key)];
    const mayBeRounded =
      (key === "Rect" || PAGE_BOXES.includes(key)) && this.#before.largestUnit <= LARGEST_ROUNDED_UNIT;
    return (mayBeRounded && sameBox(first, second)) || readsTheSame(first, second);
  }

  #lookChange(num: number, after: PdfDict, isAdded: boolean): Change | null {
    const isMarkupLook = this.#before.markupLooks.has(num) || this.#after.markupLooks.has(num);
    if (!isMarkupLook && !this.#before.fieldLooks.has(num) && !this.#after.fieldLooks.has(num)) return null;
    const isForm = this.#name(after, "Subtype") === "Form";
    const isFont = this.#name(after, "Type") === "Font";
    const type = isForm ? "Appearance" : isFont ? "Font" : "Appearance resource";
    if (isAdded && !this.#wasReferredTo(num)) return { kind: "appearance", type };
    // What the signed revision had for something else, such as a field's value, must not change as a look.
    if (!this.#before.markupLooks.has(num) && !this.#before.fieldLooks.has(num)) return null;
    // A markup that looks different is a changed markup, even when its own object stays the same.
    if (isMarkupLook) return { kind: "annotation", type };
    const fields = this.#before.widgetsShowing(num).map((widget) => this.#fieldOf(widget, this.#signed));
    for (const field of fields) this.#noteFields(field.name);
    // Nor may a signature show another name than it was made with.
    return { kind: fields.some(({ isSigned }) => isSigned) ? "content" : "appearance", type };
  }
}

function isSignature({ entries, stream }: PdfDict, type: string | undefined): boolean {
  if (stream || entries.has("Subtype")) return false;
  return type === "Sig" || type === "DocTimeStamp" || entries.has("ByteRange");
}

/** The part of a page that is shown: all of it where the crop box misses it, which may take no more than a rounded edge. */
function viewOf(page: PdfDict, objects: PdfObjects): PdfValue {
  const chain = [...withAncestors(objects, page)].toReversed();
  return [...pageEntryOf(objects, chain, { num: 0, gen: 0 }).view];
}

function sameBox(a: PdfValue | undefined, b: PdfValue | undefined): boolean {
  const isSameEdge = (edge: PdfValue, other: PdfValue | undefined) =>
    typeof edge === "number" && typeof other === "number" && Math.abs(edge - other) < ROUNDED_BY;
  return Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((edge, i) => isSameEdge(edge, b[i]));
}

/** Whether two dictionaries are the same apart from some entries. */
function sameBut(keys: readonly string[], a: PdfDict, b: PdfDict): boolean {
  const others = ({ stream: _, ...dict }: PdfDict): PdfDict => {
    return { ...dict, entries: new Map([...dict.entries].filter(([key]) => !keys.includes(key))) };
  };
  return readsTheSame(others(a), others(b));
}

/** What a list gained, if it kept all its entries in their order; else null. */
function entriesGained(earlier: readonly PdfValue[], listed: readonly PdfValue[]): PdfValue[] | null {
  let kept = 0;
  const gained = listed.filter((item) => {
    const isKept = kept < earlier.length && readsTheSame(item, earlier[kept]);
    if (isKept) kept++;
    return !isKept;
  });
  return kept === earlier.length ? gained : null;
}
