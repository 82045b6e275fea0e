/*
 * Loads a PDF, measures its indirect objects and assigns each to one category, then turns the sums
 * into rows that add up to the file's size. Measuring comes first, because only measured objects
 * can be claimed. Claims then walks from the pages and the catalog through whatever they refer to,
 * and the first user to reach an object keeps it. Sizes and owners meet in auditRows, which scales
 * the estimated dictionary sizes to the room the streams leave and books the remainder as
 * overhead.
 */
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFCatalog,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFPageLeaf,
  PDFPageTree,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { inheritedEntry } from "../../frame/dictionaryEntries";
import { loadPdf, refuseLargeInput } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";

/** What the bytes of a file are spent on, as people are told it. */
const AUDIT_LABELS = {
  fonts: "Fonts",
  images: "Images",
  content: "Page content and drawing resources",
  colour: "Colour spaces and profiles",
  forms: "Form fields",
  comments: "Comments and links",
  bookmarks: "Bookmarks",
  destinations: "Named destinations",
  attachments: "Attached files",
  tags: "Tags (structure tree)",
  layers: "Layers",
  thumbnails: "Page thumbnails",
  metadata: "Document information and XMP",
  pages: "Page tree",
  other: "Other objects",
  overhead: "File header, cross reference and trailer",
} as const;

export type AuditCategory = keyof typeof AUDIT_LABELS;

export interface AuditRow {
  readonly category: AuditCategory;
  readonly label: string;
  readonly bytes: number;
  readonly objects: number;
  /** Of the whole file, from 0 to 1. */
  readonly share: number;
}

export interface SpaceAudit {
  readonly fileBytes: number;
  readonly pages: number;
  readonly objects: number;
  /** The largest first. */
  readonly rows: readonly AuditRow[];
}

/** Shares the bytes of a file out over what they are spent on. */
export async function auditSpace(bytes: Uint8Array): Promise<SpaceAudit> {
  // Comes before loading, so that an oversized input is turned away without being parsed.
  refuseLargeInput(bytes);
  const document = await loadPdf(bytes);
  const sizes = measureObjects(document);
  const claims = new Claims(document, sizes);
  // Has to run before the rows are made: without owners, categoryOf would know only "pages" and
  // "other".
  claims.claimAll();
  return {
    fileBytes: bytes.length,
    pages: document.getPageCount(),
    objects: sizes.size,
    rows: auditRows(bytes.length, sizes, claims),
  };
}

/** In bytes. */
interface ObjectSize {
  readonly stream: number;
  /** As it would be written by itself: object streams pack it smaller. */
  readonly dictionary: number;
}

function measureObjects({ context }: PDFDocument): Map<PDFRef, ObjectSize> {
  const sizes = new Map<PDFRef, ObjectSize>();
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    const type = object instanceof PDFStream ? nameEntry(object.dict, "Type") : null;
    // These hold other objects or their positions. Their bytes stay in the room left beside the
    // measured streams, which is shared among dictionaries or ends as overhead.
    if (type === "XRef" || type === "ObjStm") continue;
    const stream = object instanceof PDFStream ? object.getContentsSize() : 0;
    // The lines around an object count towards it: for object 12 0 they take 17 characters, so a
    // body of 100 bytes is measured as 117.
    const frame = `${ref.objectNumber} ${ref.generationNumber} obj\n\nendobj\n`.length;
    sizes.set(ref, { stream, dictionary: Math.max(0, object.sizeInBytes() + frame - stream) });
  }
  return sizes;
}

function auditRows(fileBytes: number, sizes: ReadonlyMap<PDFRef, ObjectSize>, claims: Claims): AuditRow[] {
  const total = (part: keyof ObjectSize) => [...sizes.values()].reduce((sum, size) => sum + size[part], 0);
  const [streams, dictionaries] = [total("stream"), total("dictionary")];
  const room = Math.max(0, fileBytes - streams);
  // Stream sizes are kept and only dictionaries shrink. In a file of 10,000 bytes with 7,000 in
  // streams, dictionaries measured at 6,000 have 3,000 left, so each counts half. If they measured
  // 2,000, the ratio would be 1 and 1,000 bytes would become overhead.
  const ratio = dictionaries > room ? room / dictionaries : 1;
  const spent = new Map<AuditCategory, { bytes: number; objects: number }>();
  let overhead = fileBytes;
  for (const [ref, size] of sizes) {
    const category = claims.categoryOf(ref);
    const sum = spent.get(category) ?? { bytes: 0, objects: 0 };
    const bytes = Math.round(size.stream + size.dictionary * ratio);
    spent.set(category, { bytes: sum.bytes + bytes, objects: sum.objects + 1 });
    overhead -= bytes;
  }
  if (overhead >= 0) spent.set("overhead", { bytes: overhead, objects: 0 });
  else {
    // Rounding can hand out too much: two objects of 3 bytes at a ratio of 0.5 get 2 each where
    // there is room for 3. The largest sum bears the difference, changed in place in the map. It
    // exists, since overhead falls below zero only after an object was counted.
    const largest = [...spent.values()].reduce((most, sum) => (sum.bytes > most.bytes ? sum : most));
    largest.bytes += overhead;
  }
  const categories = Object.keys(AUDIT_LABELS) as AuditCategory[];
  // Starting from the label table gives rows of equal size a fixed order, because the sort is
  // stable.
  return categories
    .map((category) => {
      const { bytes, objects } = spent.get(category) ?? { bytes: 0, objects: 0 };
      const share = fileBytes > 0 ? bytes / fileBytes : 0;
      return { category, label: AUDIT_LABELS[category], bytes, objects, share };
    })
    .filter(({ bytes }) => bytes > 0)
    .sort((a, b) => b.bytes - a.bytes);
}

/** These lead back, or to what is counted elsewhere. */
const PASSED_OVER: readonly PDFName[] = [
  "Parent",
  "Prev",
  "P",
  "Pg",
  "Popup",
  "Dest",
  "A",
  "AA",
  "StructParent",
  "Last",
  "Resources",
].map((key) => PDFName.of(key));

const FONT_TYPES = ["Type1", "TrueType", "Type0"];
/**
 * Deeper nesting is left unwalked without an error, whereas exceeding the next limit, which counts
 * distinct dictionaries over the whole document, ends the audit.
 */
const MAX_RESOURCE_DEPTH = 12;
const MAX_RESOURCES = 200_000;

/** Gives each object to what uses it first. */
class Claims {
  /**
   * An entry is never overwritten, so the order of the claims decides who pays for a shared
   * object.
   */
  readonly #owners = new Map<PDFRef, AuditCategory>();
  /**
   * Resources shared by many pages are walked once, and a form that leads back to its own
   * resources comes to an end.
   */
  readonly #resources = new Set<PDFDict>();

  constructor(
    private readonly document: PDFDocument,
    private readonly sizes: ReadonlyMap<PDFRef, ObjectSize>,
  ) {}

  /**
   * Whatever nothing claimed falls back on its kind: the page tree and the catalog count as
   * "pages", the rest as "other".
   */
  categoryOf(ref: PDFRef): AuditCategory {
    const owner = this.#owners.get(ref);
    if (owner) return owner;
    const object = this.document.context.lookup(ref);
    return isPageTree(object) || object instanceof PDFCatalog ? "pages" : "other";
  }

  /**
   * Pages go first, so that what they show is counted by its kind. A structure tree may refer to
   * annotations, for instance, and would take them as "tags" if it were claimed earlier.
   */
  claimAll(): void {
    const { catalog, context } = this.document;
    for (const { node } of this.document.getPages()) this.#claimPage(node);
    const names = dictEntry(catalog, "Names");
    this.#claimEntry(catalog, "Outlines", "bookmarks");
    this.#claimEntry(names, "EmbeddedFiles", "attachments");
    this.#claimEntry(names, "Dests", "destinations");
    this.#claimEntry(catalog, "Dests", "destinations");
    this.#claimEntry(catalog, "AcroForm", "forms");
    this.#claimEntry(catalog, "StructTreeRoot", "tags");
    this.#claimEntry(catalog, "OCProperties", "layers");
    this.#claimEntry(catalog, "Metadata", "metadata");
    // The document information hangs on the trailer, not on the catalog, so it is claimed
    // directly.
    this.#claim(context.trailerInfo.Info, "metadata");
    this.#claimEntry(catalog, "OutputIntents", "colour");
    this.#claimEntry(catalog, "PageLabels", "pages");
  }

  #claimPage(page: PDFPageLeaf): void {
    this.#claimEntry(page, "Contents", "content");
    // Resources may be inherited from a node above the page. They need their own walk, since
    // #claim passes over that key and would give everything one category.
    this.#claimResources(inheritedEntry(page, "Resources"));
    const annotations = page.lookup(PDFName.of("Annots"));
    for (const entry of annotations instanceof PDFArray ? annotations.asArray() : []) {
      const annotation = page.context.lookup(entry);
      if (!(annotation instanceof PDFDict)) continue;
      // The entry is claimed, not the annotation it resolves to, because only a reference can have
      // an owner.
      this.#claim(entry, nameEntry(annotation, "Subtype") === "Widget" ? "forms" : "comments");
      // A picture within a stamp's look counts as an image this way, and not as a comment.
      for (const look of normalLooks(annotation)) this.#claimResources(entryOf(look.dict, "Resources"));
    }
    this.#claimEntry(page, "Thumb", "thumbnails");
    this.#claimEntry(page, "Metadata", "metadata");
  }

  #claimResources(resources: PDFObject | undefined, depth = 0): void {
    if (!(resources instanceof PDFDict) || depth > MAX_RESOURCE_DEPTH || this.#resources.has(resources)) return;
    if (this.#resources.size >= MAX_RESOURCES) {
      throw new PagesError("unreadable", "The PDF's resources are too tangled to audit.");
    }
    this.#resources.add(resources);
    this.#claimEntry(resources, "Font", "fonts");
    // Claimed before the pictures: a profile shared by a named colour space and an image goes to
    // "colour", one used by the image alone to "images".
    this.#claimEntry(resources, "ColorSpace", "colour");
    for (const drawn of dictEntry(resources, "XObject")?.values() ?? []) {
      const object = resources.context.lookup(drawn);
      if (!(object instanceof PDFStream)) continue;
      const isPicture = nameEntry(object.dict, "Subtype") === "Image";
      this.#claim(drawn, isPicture ? "images" : "content");
      // A form drawn on the page brings its own resources, which are sorted by kind one level
      // deeper.
      if (!isPicture) this.#claimResources(entryOf(object.dict, "Resources"), depth + 1);
    }
    for (const key of ["ExtGState", "Pattern", "Shading"]) this.#claimEntry(resources, key, "content");
    this.#claimEntry(resources, "Properties", "layers");
  }

  #claimEntry(dict: PDFDict | null, key: string, category: AuditCategory): void {
    this.#claim(dict?.get(PDFName.of(key)), category);
  }

  /**
   * Walks everything reachable from a value with a list instead of recursion, so a long chain of
   * bookmarks can't exhaust the call stack. An absent entry claims nothing.
   */
  #claim(value: PDFObject | undefined, category: AuditCategory): void {
    const { context } = this.document;
    const seen = new Set<PDFObject>();
    const pending: [PDFObject | undefined, AuditCategory][] = [[value, category]];
    for (let next = pending.pop(); next; next = pending.pop()) {
      const [part, user] = next;
      const object = context.lookup(part);
      if (!object || seen.has(object)) continue;
      seen.add(object);
      // A font within form data changes the category for all that is reached through it, so its
      // descriptor and font file count as "fonts" too.
      const owner = user === "forms" && isFont(object) ? "fonts" : user;
      if (part instanceof PDFRef) {
        // Stops the walk as well as the claim. A link to a page would otherwise pull that page's
        // contents into the category of whatever refers to it.
        if (!this.sizes.has(part) || this.#owners.has(part) || isPageTree(object)) continue;
        this.#owners.set(part, owner);
      }
      for (const inner of followedParts(object)) pending.push([inner, owner]);
    }
  }
}

function followedParts(object: PDFObject): PDFObject[] {
  if (object instanceof PDFArray) return object.asArray();
  const dict = object instanceof PDFStream ? object.dict : object;
  if (!(dict instanceof PDFDict)) return [];
  // The keys are compared by identity, which works because PDFName.of gives the same object for
  // the same name.
  return dict.entries().flatMap(([key, value]) => (PASSED_OVER.includes(key) ? [] : [value]));
}

function isPageTree(object: PDFObject | undefined): boolean {
  return object instanceof PDFPageLeaf || object instanceof PDFPageTree;
}

function isFont(object: PDFObject): boolean {
  return object instanceof PDFDict && FONT_TYPES.includes(nameEntry(object, "Subtype") ?? "");
}

/** How an annotation looks when nobody touches it, in each of its states. */
function normalLooks(annotation: PDFDict): PDFStream[] {
  const looks = dictEntry(annotation, "AP");
  const normal = looks && entryOf(looks, "N");
  // The normal look is either one stream or a dictionary with a stream per state, as for a
  // checkbox that is on or off. Anything else is filtered out.
  const states =
    normal instanceof PDFDict ? normal.values().map((state) => annotation.context.lookup(state)) : [normal];
  return states.filter((state) => state instanceof PDFStream);
}
