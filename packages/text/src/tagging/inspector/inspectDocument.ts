/*
 * Collects what a document tells about its objects: private piece data of the file and its pages,
 * then the elements of its structure tree with their properties, attributes, texts, place and
 * layer. The tree is walked in full first, which shows which pages hold marked content. Only those
 * pages are then read, and each element is described with the boxes and layers found there. One
 * budget of entries is shared by all of it, so what is read early can use up the room of what
 * comes later.
 */
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { boxEntry } from "@quorvel/editing/pages/content/pictures/appearancePlacement";
import { arrayEntry, textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { isContentId } from "../auto-tag/tagBlock";
import { layerOf, type ReadingLimits } from "../pageContent";
import { markedContentOf, storedKids, united } from "../structureTree";
import { EntryBudget, entryValueText, shortText } from "./entryTexts";
import type { InspectedEntry, InspectedObject, InspectionResult, PieceInfoRecord } from "./inspectedObjects";

/** How far each page is read, so that a huge drawing holds nobody up. */
const PAGE_LIMITS: ReadingLimits = { maxBytes: 33_554_432, maxTime: 1500, maxOps: 4_000_000 };
const MAX_PAGES = 400;
const MAX_VISITS = 50_000;
const MAX_DEPTH = 64;
const MAX_KIDS = 4096;
const MAX_OBJECTS = 5000;
const MAX_PIECES = 64;
const MAX_PROPERTIES = 256;
const MAX_ATTRIBUTE_OBJECTS = 32;
const MAX_ATTRIBUTE_ITEMS = 64;
const MAX_CLASSES = 16;
const MAX_ROLES = 8;

/** An element of the structure tree with what is its own. */
interface Element {
  /**
   * The number of the visit that found it: unique within one inspection, but with gaps, since
   * numbers and references to content are visits as well.
   */
  readonly id: number;
  readonly dict: PDFDict;
  readonly type: string;
  /**
   * Its own page or the one inherited from above; the ids below are meant for this page.
   */
  readonly page: PageIndex | null;
  readonly ids: number[];
  /** Where its links, fields and the like lie. */
  box: Rect | null;
  readonly kids: Element[];
}

type PageContents = ReadonlyMap<PageIndex, ReturnType<typeof markedContentOf>["contents"]>;

/** Reads what the objects of a document tell about themselves. Never fails: what can't be read is left out, and told. */
export function inspectDocument(document: PDFDocument, limits = PAGE_LIMITS): InspectionResult {
  // Made outside the try, so the lists filled before a failure can still be returned.
  const inspector = new Inspector(document, limits);
  try {
    inspector.run();
  } catch {
    inspector.isTruncated = true; // a damaged file: what was found until here still holds
  }
  const { objects, pieceInfo, isTruncated, budget } = inspector;
  return { objects, pieceInfo, truncated: isTruncated || budget.isSpent };
}

class Inspector {
  readonly objects: InspectedObject[] = [];
  readonly pieceInfo: PieceInfoRecord[] = [];
  readonly budget = new EntryBudget();
  isTruncated = false;
  #visits = 0;
  readonly #seen = new Set<PDFRef>();
  readonly #elements: Element[] = [];
  readonly #pages: ReadonlyMap<PDFRef, PageIndex>;

  constructor(
    private readonly document: PDFDocument,
    private readonly limits: ReadingLimits,
  ) {
    // Elements name their page by reference; this turns the reference into an index.
    this.#pages = new Map(document.getPages().map(({ ref }, index) => [ref, index]));
  }

  run(): void {
    const { catalog } = this.document;
    this.#readPieces("document", catalog);
    const pages = this.document.getPages().slice(0, MAX_PAGES);
    for (const [index, { node }] of pages.entries()) this.#readPieces(index, node);
    const root = dictEntry(catalog, "StructTreeRoot");
    if (!root) return;
    // All elements must be known before pages are read, because their ids decide which pages are
    // needed, and a box takes in those of the kids.
    for (const kid of this.#kidsOf(root)) this.#visit(kid, 1, null, null);
    const contents = this.#readPages();
    for (const element of this.#elements) {
      const object = this.#inspect(element, root, contents);
      if (!object) continue;
      // Tested only when another object is ready to be added, so a file with exactly 5000 isn't
      // called truncated.
      if (this.objects.length >= MAX_OBJECTS) {
        this.isTruncated = true;
        return;
      }
      this.objects.push(object);
    }
  }

  #readPieces(where: PieceInfoRecord["where"], holder: PDFDict): void {
    const pieces = dictEntry(holder, "PieceInfo");
    for (const key of pieces?.keys() ?? []) {
      const piece = pieces!.lookup(key);
      if (!(piece instanceof PDFDict)) continue;
      if (this.pieceInfo.length >= MAX_PIECES) {
        this.isTruncated = true;
        return;
      }
      this.pieceInfo.push({ where, owner: shortText(key.decodeText()), entries: this.budget.flatten(piece) });
    }
  }

  #kidsOf(element: PDFDict): readonly PDFObject[] {
    const kids = storedKids(element);
    if (kids.length > MAX_KIDS) this.isTruncated = true;
    return kids.slice(0, MAX_KIDS);
  }

  #visit(stored: PDFObject, depth: number, page: PageIndex | null, parent: Element | null): void {
    if (++this.#visits > MAX_VISITS || depth > MAX_DEPTH) {
      this.isTruncated = true;
      return;
    }
    // Only an object with a reference can be reached twice or contain itself. The first place
    // where it is met keeps it.
    if (stored instanceof PDFRef) {
      if (this.#seen.has(stored)) return;
      this.#seen.add(stored);
    }
    const value = this.document.context.lookup(stored);
    // A bare number among the kids is the id of content on the parent's page.
    if (value instanceof PDFNumber) this.#addId(parent, value.asNumber());
    if (!(value instanceof PDFDict)) return;
    const own = value.get(PDFName.of("Pg"));
    // A page reference that leads to no known page counts as none, and the inherited page holds.
    const ownPage = (own instanceof PDFRef ? this.#pages.get(own) : undefined) ?? page;
    const type = nameEntry(value, "Type");
    if (type === "MCR") {
      // Ids are unique only within one content stream, so those on another page or in a form would
      // be mistaken for content of this page. With the parent on page 2, a reference to id 5 on
      // page 3 is left out.
      if (ownPage === parent?.page && !value.has(PDFName.of("Stm"))) this.#addId(parent, numberEntry(value, "MCID"));
      return;
    }
    if (type === "OBJR") {
      const object = dictEntry(value, "Obj");
      // Annotations aren't marked content; their rectangle is all that places them, so it goes
      // straight into the parent's box.
      const box = object && boxEntry(object, "Rect");
      if (parent && box) parent.box = united(parent.box, box);
      return;
    }
    const name = nameEntry(value, "S");
    let element = parent;
    // A dictionary without S makes no element, and its kids go to the nearest element above it.
    if (name !== null) {
      element = { id: this.#visits, dict: value, type: name, page: ownPage, ids: [], box: null, kids: [] };
      // Added before its kids are visited, so the list has parents ahead of their children, in the
      // order of the tree.
      this.#elements.push(element);
      parent?.kids.push(element);
    }
    for (const kid of this.#kidsOf(value)) this.#visit(kid, depth + 1, ownPage, element);
  }

  #addId(element: Element | null, id: number | null): void {
    if (element && isContentId(id) && element.ids.length < MAX_KIDS) element.ids.push(id);
  }

  /** Of the pages that hold content of some element. */
  #readPages(): PageContents {
    const pages = new Set<PageIndex>();
    // An element without ids needs nothing from its page, so pages that only such elements name
    // aren't read.
    for (const { page, ids } of this.#elements) if (page !== null && ids.length > 0) pages.add(page);
    if (pages.size > MAX_PAGES) this.isTruncated = true;
    const read = [...pages].slice(0, MAX_PAGES).map((page) => {
      const { contents, isPartial } = markedContentOf(this.document, page, this.limits);
      if (isPartial) this.isTruncated = true;
      return [page, contents] as const;
    });
    return new Map(read);
  }

  /** Null for an element that tells nothing. */
  #inspect(element: Element, root: PDFDict, contents: PageContents): InspectedObject | null {
    const { id, dict, type, page } = element;
    const { properties, attributes } = this.#attributesOf(dict, root);
    const [alt, actualText] = [textEntry(dict, "Alt"), textEntry(dict, "ActualText")];
    // Elements that merely give structure are dropped here, but their content still counts in the
    // boxes of those above them.
    if (properties.length === 0 && attributes.length === 0 && alt === null && actualText === null) return null;
    // The title comes first, then a property called "name" in any case, then null.
    const named = properties.find(({ name }) => name.toLowerCase() === "name")?.value;
    const title = textEntry(dict, "T")?.trim();
    const box = boxOf(element, contents);
    return {
      id,
      type: shortText(type),
      role: roleOf(type, dictEntry(root, "RoleMap")),
      name: title ? shortText(title) : (named ?? null),
      alt: alt && shortText(alt),
      actualText: actualText && shortText(actualText),
      page: page ?? -1,
      box: box && { x0: box.x1, y0: box.y1, x1: box.x2, y1: box.y2 },
      properties,
      attributes,
      layer: this.#layerOf(element, contents),
    };
  }

  #attributesOf(element: PDFDict, root: PDFDict): Pick<InspectedObject, "properties" | "attributes"> {
    const properties: InspectedEntry[] = [];
    const attributes: { owner: string; entries: InspectedEntry[] }[] = [];
    const classes = dictEntry(root, "ClassMap");
    // Classes are names for attribute objects kept once at the root, so an element's classes are
    // replaced by what the class map holds for them.
    const named = itemsOf(element, "C", MAX_CLASSES).flatMap((name) => {
      return classes && name instanceof PDFName ? itemsOf(classes, name.decodeText(), MAX_ATTRIBUTE_ITEMS) : [];
    });
    // Revision numbers may stand between attribute objects and are filtered out. The element's own
    // objects come before those of its classes, so the limit cuts the classes first.
    const objects = [...itemsOf(element, "A", MAX_ATTRIBUTE_ITEMS), ...named].filter((item) => item instanceof PDFDict);
    for (const object of objects.slice(0, MAX_ATTRIBUTE_OBJECTS)) {
      const owner = nameEntry(object, "O") ?? "";
      // User properties are shown as names with values. Other attributes are grouped under their
      // owner, whose key is left out of the entries because it is told already.
      if (owner === "UserProperties") this.#addProperties(object, properties);
      else attributes.push({ owner: shortText(owner), entries: this.budget.flatten(object, new Set(["O"])) });
    }
    return { properties, attributes };
  }

  #addProperties(object: PDFDict, properties: InspectedEntry[]): void {
    const list = arrayEntry(object, "P");
    for (let index = 0; list && index < list.size() && properties.length < MAX_PROPERTIES; index++) {
      const property = list.lookup(index);
      // A property with H set to true is marked as hidden.
      if (!(property instanceof PDFDict) || entryOf(property, "H")?.toString() === "true") continue;
      // F is the value formatted for people and wins over the raw one: with V 2.5 and F "2.5 m",
      // the latter is shown.
      const shown = entryOf(property, "F") ?? entryOf(property, "V");
      this.budget.add(properties, textEntry(property, "N") ?? "", entryValueText(shown));
    }
  }

  #layerOf({ page, ids }: Element, contents: PageContents): InspectedObject["layer"] {
    if (page === null) return null;
    // The first id whose content lies in a layer that can be found decides for the whole element.
    for (const id of ids) {
      const name = contents.get(page)?.get(id)?.layer;
      const layer = name ? layerOf(this.document, page, name) : null;
      if (!layer) continue;
      const usage = dictEntry(layer, "Usage");
      return { name: shortText(textEntry(layer, "Name") ?? ""), usage: usage ? this.budget.flatten(usage) : [] };
    }
    return null;
  }
}

/** Round the element's own content and that of its kids on the same page. */
function boxOf(element: Element, contents: PageContents): Rect | null {
  const { page, ids, kids } = element;
  let { box } = element;
  const own = page === null ? undefined : contents.get(page);
  for (const id of ids) box = united(box, own?.get(id)?.box ?? null);
  // Boxes of different pages have no common coordinates, so a kid on another page is passed over
  // together with all below it.
  for (const kid of kids) if (kid.page === page) box = united(box, boxOf(kid, contents));
  return box;
}

/** The standard type that a document's own one stands for. */
function roleOf(type: string, roles: PDFDict | null): string | null {
  // Roles may lead to one another, so names met before end the search: if A stands for B and B for
  // A, the role of A is B. A chain from A to B to H1 gives H1.
  const seen = new Set([type]);
  let role = type;
  for (let step = 0; roles && step < MAX_ROLES; step++) {
    const next = nameEntry(roles, role);
    if (next === null || seen.has(next)) break;
    seen.add(next);
    role = next;
  }
  return role === type ? null : shortText(role);
}

/** The items of a list, or the one that stands in its place. */
function itemsOf(dict: PDFDict, key: string, most: number): PDFObject[] {
  const value = entryOf(dict, key);
  // PDF allows a single item without a list round it; an absent entry gives an empty list.
  if (!(value instanceof PDFArray)) return value ? [value] : [];
  const items = Array.from({ length: Math.min(value.size(), most) }, (_, index) => value.lookup(index));
  return items.filter((item) => item !== undefined);
}
