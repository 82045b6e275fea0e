/*
 * Walks the form's field tree from the catalog, then the annotations of the pages, and turns each
 * signature field it meets into a signed or an unsigned entry. The scanner numbers the pages in
 * its constructor, because a field's place is looked up in that list afterwards. Both walks share
 * one set of visited dictionaries, so the search for unlisted fields has to follow the walk of the
 * form's list. Byte ranges are tested against the signed file, and the signature bytes come from
 * the gap that a valid range leaves.
 */
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { hexValue, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { isRefValue, isStringValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type {
  DocMdpLevel,
  FieldLock,
  SignatureEntry,
  SignatureRect,
  SignatureScan,
  SignedRanges,
  UnsignedField,
} from "./signaturesAndChanges";

const MAX_PAGE_DEPTH = 64;
const MAX_PAGES = 100_000;
const MAX_FIELD_DEPTH = 30;
/**
 * Caps the certificates and the revocation lists separately; entries beyond it are dropped without
 * an error.
 */
const MAX_STORED = 2000;
/** A narrower widget can't be seen. */
const MIN_VISIBLE_SIZE = 0.5;
/** The bit of an annotation's flags that keeps it where it is. */
export const LOCKED = 128;

const LESS = 0x3c;
const GREATER = 0x3e;

/** Lists the signatures of a file. It trusts nothing that it reads and checks no signature. */
export async function scanPdfSignatures(bytes: Uint8Array, signedFile?: Uint8Array): Promise<SignatureScan> {
  return scanSignatureObjects(PdfObjects.open(bytes), bytes, signedFile);
}

/** `signedFile` is the file whose offsets the byte ranges count, where `objects` reads a decrypted copy of it. */
export function scanSignatureObjects(objects: PdfObjects, bytes: Uint8Array, signedFile?: Uint8Array): SignatureScan {
  // Without a catalog there is neither a form nor a page tree to walk, so the result is empty
  // instead of an error.
  const catalog = objects.dict(objects.trailer?.entries.get("Root"));
  if (!catalog) return { signatures: [], unsigned: [], dssCerts: [], dssCrls: [] };
  const scanner = new SignatureScanner(objects, catalog, signedFile ?? bytes, signedFile !== undefined);
  const form = objects.dict(catalog.entries.get("AcroForm"));
  const top: FieldPlace = { parentName: "", inheritedType: null, depth: 0 };
  for (const field of objects.array(form?.entries.get("Fields")) ?? []) scanner.visitField(field, top);
  // This must follow the loop above: the call leaves out what that loop has visited, and would
  // otherwise return listed fields too.
  for (const field of scanner.unlistedSignatures()) scanner.visitField(field, top);
  const { signatures, unsigned } = scanner;
  // An entry without a valid range ends at 0 and so comes first. The sort is stable, so entries
  // with equal ends keep the order of the walk.
  signatures.sort((a, b) => signedEnd(a) - signedEnd(b));
  const store = objects.dict(catalog.entries.get("DSS"));
  // The limit is applied before any stream is read, so unreadable items use it up as well.
  // `flatMap` unpacks arrays but not a Uint8Array, so each stream stays one item.
  const stored = (key: string) =>
    (objects.array(store?.entries.get(key)) ?? [])
      .slice(0, MAX_STORED)
      .flatMap((item) => objects.streamData(item) ?? []);
  return { signatures, unsigned, dssCerts: stored("Certs"), dssCrls: stored("CRLs") };
}

/**
 * The offset just past the second signed part: [0, 840, 960, 240] gives 960 + 240 = 1200.
 */
export function signedEnd({ byteRange }: SignatureEntry): number {
  return byteRange ? byteRange[2] + byteRange[3] : 0;
}

/** Whether a byte range lies within a file of that length and starts with it. */
export function validByteRange(byteRange: readonly number[] | null, length: number): byteRange is SignedRanges {
  // The safe integer test also keeps out fractions, NaN and infinities, which the offsets below
  // could not use.
  if (byteRange?.length !== 4 || !byteRange.every((number) => Number.isSafeInteger(number) && number >= 0))
    return false;
  const [start, first, second, rest] = byteRange as SignedRanges;
  // With [0, 840, 960, 240] a file of 1200 bytes passes and one of 1199 fails. The range may end
  // before the file does, as it does once a later revision has been appended.
  return start === 0 && first <= second && second + rest <= length;
}

/**
 * What stands between the two signed parts, which must be one hexadecimal string and nothing else: no signature covers it,
 * so anything more could be changed unseen.
 */
export function contentsAtGap(bytes: Uint8Array, [, start, end]: SignedRanges): Uint8Array | null {
  // The gap includes both angle brackets, so two bytes are the least it can have; "<>" gives an
  // empty array, not null.
  if (end - start < 2 || bytes[start] !== LESS || bytes[end - 1] !== GREATER) return null;
  // Half the gap is an upper bound, since brackets and whitespace yield no digits; the end of the
  // method cuts off the surplus.
  const contents = new Uint8Array((end - start) >> 1);
  let digits = 0;
  for (let at = start + 1; at < end - 1; at++) {
    const digit = hexValue(bytes[at]!);
    if (digit >= 0) {
      // An even digit count fills the high half of a byte, an odd one the low half. For "<48 5>"
      // the three digits give 0x48 and 0x50, as a missing last digit counts as 0.
      contents[digits >> 1]! |= digits % 2 === 0 ? digit << 4 : digit;
      digits++;
    } else if (!isWhitespace(bytes[at]!)) {
      return null;
    }
  }
  // Rounds up so that a lone last digit keeps its byte: three digits give (3 + 1) >> 1 = 2 bytes.
  // Zeros that pad the string stay in the result.
  return contents.subarray(0, (digits + 1) >> 1);
}

/**
 * What a field takes over from the fields above it; the walk passes a new one down at each level.
 */
interface FieldPlace {
  readonly parentName: string;
  readonly inheritedType: string | null;
  readonly depth: number;
}

/**
 * Holds the state of one scan. The caller reads `signatures` and `unsigned` once both walks are
 * done.
 */
class SignatureScanner {
  readonly signatures: SignatureEntry[] = [];
  readonly unsigned: UnsignedField[] = [];
  /**
   * The index in this list is the page number that entries report.
   */
  readonly #pages: PdfDict[] = [];
  /**
   * From a page's object number to its index, for widgets that name their page by reference.
   */
  readonly #pageOfObject = new Map<number, number>();
  /**
   * Compares dictionaries by identity, so a field reached by two paths counts once only while
   * `objects` returns the same dictionary for both.
   */
  readonly #visited = new Set<PdfDict>();
  /** The catalog's word for which signature certifies the document. */
  readonly #certification: PdfValue | undefined;
  /**
   * Null until a widget's page is first looked up through the annotation lists.
   */
  #pageOfWidget: Map<PdfDict, number> | null = null;

  constructor(
    private readonly objects: PdfObjects,
    catalog: PdfDict,
    private readonly signedFile: Uint8Array,
    private readonly isDecryptedCopy: boolean,
  ) {
    // Kept as it stands, not resolved, because `#readRules` compares its object number with that
    // of each signature.
    this.#certification = objects.dict(catalog.entries.get("Perms"))?.entries.get("DocMDP");
    this.#listPages(catalog.entries.get("Pages"), new Set(), 0);
  }

  /**
   * Goes depth first in the order of the kids, which gives the page order. `walked` stops loops
   * and also keeps a page that is listed twice from being counted twice.
   */
  #listPages(value: PdfValue | undefined, walked: Set<PdfDict>, depth: number): void {
    const node = this.objects.dict(value);
    if (!node || walked.has(node) || depth > MAX_PAGE_DEPTH || this.#pages.length >= MAX_PAGES) return;
    walked.add(node);
    const kids = this.objects.array(node.entries.get("Kids"));
    // Kids make a node a branch unless it calls itself a page. A node without kids counts as a
    // page whatever its type says.
    if (kids && this.objects.name(node.entries.get("Type")) !== "Page") {
      for (const kid of kids) this.#listPages(kid, walked, depth + 1);
      return;
    }
    // Must run before the push, while the length is still the index of this page. A page that
    // stands directly in the kids has no object number but is counted all the same.
    if (isRefValue(value)) this.#pageOfObject.set(value.num, this.#pages.length);
    this.#pages.push(node);
  }

  /**
   * Records the field if it is a signature field, then goes down into the kids that are fields
   * themselves. Name and type travel down with it, since a kid may leave its type to its parent.
   */
  visitField(value: PdfValue, { parentName, inheritedType, depth }: FieldPlace): void {
    const { objects } = this;
    const field = objects.dict(value);
    if (!field || field.stream || this.#visited.has(field) || depth > MAX_FIELD_DEPTH) return;
    this.#visited.add(field);
    const partialName = objects.text(field.entries.get("T"));
    // Empty parts are left out so that they add no dot: "form1" and "sig" give "form1.sig", while
    // a nameless kid of "form1" stays "form1".
    const name = [parentName, partialName].filter(Boolean).join(".");
    const type = objects.name(field.entries.get("FT")) ?? inheritedType;
    const kids = objects.array(field.entries.get("Kids")) ?? [];
    const widgets = kids.flatMap((kid) => this.#widget(kid) ?? []);
    const children = kids.filter((kid) => !this.#widget(kid));
    // A nameless node with further fields below it only groups them, so it gets no entry but still
    // hands its type down.
    if (type === "Sig" && (partialName !== null || children.length === 0)) {
      // The first widget among the kids gives the place; without one, the field may be its own
      // widget. If neither holds, page and rectangle are null.
      const widget = widgets[0] ?? (objects.name(field.entries.get("Subtype")) === "Widget" ? field : undefined);
      this.#addField(field, { field: name, ...this.#placeOf(widget) });
    }
    for (const child of children) this.visitField(child, { parentName: name, inheritedType: type, depth: depth + 1 });
  }

  /** Some programs put a new signature on its page but not into the form's list. */
  unlistedSignatures(): PdfDict[] {
    return [...this.#widgetPages().keys()].filter((widget) => {
      const { entries } = widget;
      // A widget with a parent is not a field of its own here, since its value may stand further
      // up.
      const isField = this.objects.name(entries.get("FT")) === "Sig" && !entries.has("Parent");
      // An unlisted field without a value dictionary is left out altogether, so it is not reported
      // as unsigned either.
      return isField && !this.#visited.has(widget) && this.objects.dict(entries.get("V")) !== undefined;
    });
  }

  /** A kid that only shows its parent's field. */
  #widget(kid: PdfValue): PdfDict | undefined {
    const dict = this.objects.dict(kid);
    // A kid with a partial name is a field in its own right, even if it is a widget too, and is
    // left to `visitField`.
    const isWidget = dict && !dict.entries.has("T") && this.objects.name(dict.entries.get("Subtype")) === "Widget";
    return isWidget ? dict : undefined;
  }

  #placeOf(widget: PdfDict | undefined): Omit<UnsignedField, "field"> {
    if (!widget) return { page: null, rect: null };
    const page = widget.entries.get("P");
    const stated = isRefValue(page) ? this.#pageOfObject.get(page.num) : undefined;
    // The page that the widget names goes first. The annotation lists are asked only if it names
    // none or one that is not in the page tree; `??` keeps page 0 as an answer.
    return { page: stated ?? this.#widgetPages().get(widget) ?? null, rect: this.#rect(widget.entries.get("Rect")) };
  }

  /** Made once, since a hostile form may have any number of widgets that don't know their page. */
  #widgetPages(): Map<PdfDict, number> {
    if (this.#pageOfWidget) return this.#pageOfWidget;
    const pages = new Map<PdfDict, number>();
    for (const [index, { entries }] of this.#pages.entries()) {
      for (const item of this.objects.array(entries.get("Annots")) ?? []) {
        const annotation = this.objects.dict(item);
        // An annotation listed on several pages belongs to the first of them.
        if (annotation && !pages.has(annotation)) pages.set(annotation, index);
      }
    }
    this.#pageOfWidget = pages;
    return pages;
  }

  #rect(value: PdfValue | undefined): SignatureRect | null {
    const numbers = this.#numbers(value);
    if (numbers?.length !== 4) return null;
    const [x1, y1, x2, y2] = numbers as [number, number, number, number];
    // The corners may be given in any order: [300, 50, 100, 20] becomes [100, 20, 300, 50], so
    // width and height are never negative.
    return [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)];
  }

  /** Null unless all of them are numbers. */
  #numbers(value: PdfValue | undefined): number[] | null {
    const numbers = this.objects.array(value)?.map((item) => this.objects.number(item));
    return numbers?.every((number) => number !== undefined) ? numbers : null;
  }

  /**
   * A value that is missing, no dictionary or a stream leaves the field unsigned. The unresolved
   * value goes along because the entry needs its object number.
   */
  #addField(field: PdfDict, place: UnsignedField): void {
    const value = field.entries.get("V");
    const signature = this.objects.dict(value);
    if (signature && !signature.stream) this.signatures.push(this.#readSignature(signature, value!, field, place));
    else this.unsigned.push(this.#showsSigner(field) ? { ...place, showsSigner: true } : place);
  }

  /** Signing locks a field's place on the sheet. */
  #showsSigner({ entries }: PdfDict): boolean {
    const { objects } = this;
    const look = objects.dict(objects.dict(entries.get("AP"))?.entries.get("N"));
    // Flags of 132 are 128 + 4, so the bit is set; a field without flags counts as not locked.
    const isLocked = ((objects.number(entries.get("F")) ?? 0) & LOCKED) !== 0;
    return isLocked && (objects.number(look?.entries.get("Length")) ?? 0) > 0;
  }

  #readSignature({ entries }: PdfDict, value: PdfValue, field: PdfDict, place: UnsignedField): SignatureEntry {
    const { objects, signedFile } = this;
    const name = (key: string) => objects.name(entries.get(key)) ?? null;
    const text = (key: string) => objects.text(entries.get(key));
    const stated = this.#numbers(entries.get("ByteRange"));
    // Measured against the signed file, since the offsets count its bytes and not those of a
    // decrypted copy.
    const byteRange = validByteRange(stated, signedFile.length) ? stated : null;
    const { rect } = place;
    // A missing rectangle makes the signature invisible, as does either side below the limit.
    const isVisible = rect && rect[2] - rect[0] >= MIN_VISIBLE_SIZE && rect[3] - rect[1] >= MIN_VISIBLE_SIZE;
    // Used only where there is no valid range. With a valid range a malformed gap gives null, even
    // if the dictionary holds a string.
    const ownContents = this.isDecryptedCopy ? null : (this.#strings(entries.get("Contents"))[0] ?? null);
    return {
      ...place,
      sigObject: isRefValue(value) ? value.num : null,
      invisible: !isVisible,
      type: name("Type") === "DocTimeStamp" || name("SubFilter") === "ETSI.RFC3161" ? "DocTimeStamp" : "Sig",
      filter: name("Filter"),
      subFilter: name("SubFilter"),
      byteRange,
      contents: byteRange ? contentsAtGap(signedFile, byteRange) : ownContents,
      m: text("M"),
      name: text("Name"),
      reason: text("Reason"),
      location: text("Location"),
      contactInfo: text("ContactInfo"),
      ...this.#readRules(entries.get("Reference"), value, field),
      certs: this.#strings(entries.get("Cert")),
    };
  }

  /** The bytes of a string, or of each string of an array. */
  #strings(value: PdfValue | undefined): Uint8Array[] {
    // A value that is no array is treated as a list of one; a missing value ends as an empty list.
    const items = this.objects.array(value) ?? [value];
    return items.flatMap((item) => {
      const string = this.objects.resolve(item);
      return isStringValue(string) ? [string.bytes] : [];
    });
  }

  /** What may still be changed after the signature. */
  #readRules(
    references: PdfValue | undefined,
    value: PdfValue,
    field: PdfDict,
  ): { docMdp: DocMdpLevel | null; lock: FieldLock | null } {
    const { objects } = this;
    let docMdp: DocMdpLevel | null = null;
    // The field's own lock is only the starting point: each readable lock in the signature's
    // references replaces it, so the last one wins.
    let lock = this.#readLock(objects.dict(field.entries.get("Lock")));
    for (const item of objects.array(references) ?? []) {
      const reference = objects.dict(item);
      const method = objects.name(reference?.entries.get("TransformMethod"));
      const params = objects.dict(reference?.entries.get("TransformParams"));
      if (method === "DocMDP") {
        const level = objects.number(params?.entries.get("P"));
        // Any other level, and a missing one, counts as 2.
        docMdp = level === 1 || level === 3 ? level : 2;
      } else if (method === "FieldMDP") {
        lock = this.#readLock(params) ?? lock;
      }
    }
    const certification = this.#certification ?? null;
    // Where the catalog names no certifying signature, the signature's own references decide.
    if (certification === null) return { docMdp, lock };
    // References are compared by object number, values written in place by identity.
    const isNamed = isRefValue(certification)
      ? isRefValue(value) && value.num === certification.num
      : certification === value;
    // The catalog overrules the signature: if it names object 12, a signature in object 15 gets
    // null even with a level of 1, while object 12 gets 2 if it states no level.
    return { docMdp: isNamed ? (docMdp ?? 2) : null, lock };
  }

  #readLock(dict: PdfDict | undefined): FieldLock | null {
    const action = this.objects.name(dict?.entries.get("Action"));
    // Without a known action the names would have no meaning, so there is no lock; the caller then
    // keeps the one it had.
    if (action !== "All" && action !== "Include" && action !== "Exclude") return null;
    const names = this.objects.array(dict?.entries.get("Fields")) ?? [];
    return { action, fields: names.flatMap((name) => this.objects.text(name) ?? []) };
  }
}
