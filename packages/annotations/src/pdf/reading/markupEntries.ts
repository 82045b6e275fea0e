import { atOnce } from "@quorvel/core/atOnce";
import { attributeOf, makeElement, type XmlElement, xmlOrNull } from "@quorvel/core/guardedXml";
import {
  PDFArray,
  PDFBool,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNull,
  type PDFObject,
  PDFRef,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { OWN_XFDF_KEY } from "../ownKeys";
import { nameEntry } from "../page-measures/readEntries";
import { textIn, textOrNameIn } from "./entryValues";
import { isMarkupSubtype } from "./markupSubtypes";

/** Stands in place of an annotation that wasn't read, because it is right as it is. */
export const SETTLED_ELEMENT = "settled";

/** Takes the place of an annotation that wasn't read. */
class StandIn extends PDFDict {
  constructor(
    readonly id: string,
    /** Of a markup that this program wrote. */
    readonly own: XmlElement | null,
    context: PDFContext,
  ) {
    // By its name it differs from the others, without which a page that lists them in another order would say the same.
    super(new Map([...(own ? OWN_ENTRIES : OTHER_ENTRIES), [PDFName.of("NM"), textString(id)]]), context);
  }
}

const OWN_ENTRIES: readonly [PDFName, PDFObject][] = [[PDFName.of(OWN_XFDF_KEY), PDFBool.True]];
const OTHER_ENTRIES: readonly [PDFName, PDFObject][] = [[PDFName.of("Subtype"), PDFName.of("Square")]];

/** Takes the place of an annotation that wasn't read, which this program or another one wrote for the markup. */
export function standInFor(id: string, context: PDFContext, isOwn: boolean): PDFDict {
  return new StandIn(id, isOwn ? makeElement(SETTLED_ELEMENT, [["name", id]]) : null, context);
}

export function isStandIn(annotation: PDFDict): boolean {
  return annotation instanceof StandIn;
}

export function isMarkupAnnotation(annotation: PDFDict): boolean {
  return annotation.has(PDFName.of(OWN_XFDF_KEY)) || isMarkupSubtype(nameEntry(annotation, "Subtype"));
}

/** A markup annotation where it stands in its file. */
export interface MarkupEntry {
  /** Counted from 0. */
  readonly page: number;
  /** Null for a dictionary that stands in the page's list itself. */
  readonly ref: PDFRef | null;
  readonly annotation: PDFDict;
  /** Unique in the file. */
  readonly id: string;
  /** The id that the annotation says it has. Annotations on copied pages say the same as those that they are copies of. */
  readonly givenId: string;
  /** The markup as this program wrote it; null for other programs' annotations. */
  readonly own: XmlElement | null;
}

/** The entries of a page's annotation list, as they are stored. What stands there and is no list is one entry of it. */
export function pageAnnotations(page: PDFDict): PDFObject[] {
  const key = PDFName.of("Annots");
  const list = page.lookup(key);
  if (list instanceof PDFArray) return list.asArray();
  return list === undefined || list === PDFNull ? [] : [page.get(key)!];
}

/** The markup annotations of all pages in their order. */
export function markupEntries(document: PDFDocument): MarkupEntry[] {
  return atOnce(markupEntrySteps(document));
}

/** Stops after each annotation. */
export function* markupEntrySteps(document: PDFDocument): Generator<void, MarkupEntry[]> {
  const found = yield* markupPlaces(document);
  // This program's markups keep their names, also where another program gave one of them to an annotation before.
  const ownNames = new Set(found.map(({ ownName }) => ownName));
  const taken = new Set<string>();
  const entries: MarkupEntry[] = [];
  for (const { place, ownName, page, ref, annotation, own } of found) {
    yield;
    const givenId = ownName || (annotation instanceof StandIn ? annotation.id : nameId(annotation)) || place;
    const isFree = (id: string) => !taken.has(id) && (id === ownName || !ownNames.has(id));
    let id = isFree(givenId) ? givenId : place;
    // An id of the same form may have been stamped before the pages changed.
    for (let copy = 2; !isFree(id); copy++) id = `${place}-${copy}`;
    taken.add(id);
    entries.push({ page, ref, annotation, id, givenId, own });
  }
  return entries;
}

interface MarkupPlace extends Omit<MarkupEntry, "id" | "givenId"> {
  readonly ownName: string | null;
  /** The id of an annotation that has no other. */
  readonly place: string;
}

function* markupPlaces(document: PDFDocument): Generator<void, MarkupPlace[]> {
  const places: MarkupPlace[] = [];
  const seen = new Set<PDFDict>();
  for (const [page, { node }] of document.getPages().entries()) {
    // A page can stand in the file twice; its annotations then belong to the first place.
    if (seen.has(node)) continue;
    seen.add(node);
    const listed = new Set<PDFObject>();
    for (const [index, stored] of pageAnnotations(node).entries()) {
      yield;
      const annotation = document.context.lookup(stored);
      if (listed.has(stored) || !(annotation instanceof PDFDict) || !isMarkupAnnotation(annotation)) continue;
      listed.add(stored);
      const ref = stored instanceof PDFRef ? stored : null;
      const own = annotation instanceof StandIn ? annotation.own : ownElement(annotation);
      const ownName = own && attributeOf(own, "name");
      places.push({ page, ref, annotation, own, ownName, place: placeId(page, ref, index) });
    }
  }
  return places;
}

/** The annotation's own name, unless XFDF would change it: the markup could then not be told from a new one. */
function nameId(annotation: PDFDict): string | null {
  const name = textIn(annotation, "NM");
  return name && !/[\p{Cc}\p{Cs}\ufffe\uffff]/u.test(name) ? name : null;
}

function placeId(page: number, ref: PDFRef | null, index: number): string {
  return `pdf-${page}-${ref ? ref.objectNumber : index}`;
}

function ownElement(annotation: PDFDict): XmlElement | null {
  const text = textIn(annotation, OWN_XFDF_KEY);
  return text === null ? null : xmlOrNull(text);
}

/** Without an id of its own, a markup is known by its place, which changes when pages are edited. */
export function lacksId({ annotation, id }: MarkupEntry): boolean {
  return !annotation.has(PDFName.of(OWN_XFDF_KEY)) && textIn(annotation, "NM") !== id;
}

/** Finds the markup that an annotation answers. */
export class ReplyTargets {
  readonly #places = new Map<PDFObject | undefined, MarkupEntry>();
  /** Pages can share an annotation, of which each has a markup of its own. */
  readonly #placesOnPages = new Map<number, Map<PDFObject | undefined, MarkupEntry>>();
  /** What stands at the end of the review notes that begin with an entry; null where they go in a circle. */
  readonly #subjects = new Map<MarkupEntry, MarkupEntry | null>();

  constructor(entries: readonly MarkupEntry[]) {
    for (const entry of entries.toReversed()) {
      const { ref, page } = entry;
      if (!ref) continue;
      const onPage = this.#placesOnPages.get(page) ?? new Map();
      this.#placesOnPages.set(page, onPage.set(ref, entry));
      this.#places.set(ref, entry);
    }
  }

  parentOf({ annotation, page }: MarkupEntry): MarkupEntry | null {
    const parent = annotation.get(PDFName.of("IRT"));
    return this.#placesOnPages.get(page)?.get(parent) ?? this.#places.get(parent) ?? null;
  }

  /** The first of the group that a markup belongs to; null for every other one. */
  headOf(member: MarkupEntry): MarkupEntry | null {
    return nameEntry(member.annotation, "RT") === "Group" ? this.parentOf(member) : null;
  }

  /** The markup whose review state a note tells; null for every other annotation. */
  reviewedBy(note: MarkupEntry): MarkupEntry | null {
    const subject = this.#subjectOf(note);
    return subject === note ? null : subject;
  }

  /** A further state of a markup answers the note of the state before it. */
  #subjectOf(note: MarkupEntry): MarkupEntry | null {
    const path = [note];
    let subject = this.#subjects.get(note);
    while (subject === undefined) {
      const entry = path[path.length - 1];
      this.#subjects.set(entry, null);
      const parent = isReviewNote(entry) ? this.parentOf(entry) : null;
      subject = parent ? this.#subjects.get(parent) : entry;
      if (parent) path.push(parent);
    }
    for (const entry of path) this.#subjects.set(entry, subject);
    return subject;
  }
}

function isReviewNote({ own, annotation }: MarkupEntry): boolean {
  const isState = !own && nameEntry(annotation, "Subtype") === "Text" && textOrNameIn(annotation, "State") !== null;
  return isState && (textOrNameIn(annotation, "StateModel") ?? "Review") === "Review";
}
