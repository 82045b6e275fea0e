/*
 * Puts blank pages and pages copied out of other files into a drawing whose changes are gathered
 * in `EditedObjects`. `add` stores the page objects of one insert at once, but merely collects the
 * bookmarks, layers, fields and fonts that come with them. `join` then merges these into the
 * catalog, so it has to run once, after the last `add`. Copies are numbered from `objects.next`,
 * which is moved on only after the copying, so inserts have to be added one after the other. `at`
 * hands out the new pages by their place in the order.
 */
import { OWN_XFDF_KEY } from "@quorvel/annotations/pdf/ownKeys";
import { isMarkupSubtype } from "@quorvel/annotations/pdf/reading/markupSubtypes";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { rectFromArray, transformRect } from "@quorvel/core/geometry/rect";
import { copyPages } from "@quorvel/pdf/files/page-copy/copyPages";
import { openMemorySource, type PageCopySource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { type LabelEntries, labelOfPage, readPageLabels } from "@quorvel/pdf/files/page-copy/pageLabels";
import { type PageLeaf, pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import { pdfStringText, pdfTextString } from "@quorvel/pdf/files/page-copy/textStrings";
import { spanValue } from "@quorvel/pdf/files/page-extract/minimalPdf";
import {
  dictValue,
  isDictValue as isDict,
  isNameValue,
  isRefValue as isRef,
  nameValue,
  type PdfDict,
  type PdfRef,
  type PdfValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import {
  type BroughtBookmarks,
  bookmarksApart,
  bringBookmarks,
  linkBroughtBookmarks,
} from "../../bookmarks/outlineObjects";
import { copiedLayers, joinedLayers } from "../copiedLayers";
import { withOwnLinks } from "../ownLinks";
import type { AppendedPages, BlankPages, PageInsert } from "./appendEdit";
import type { EditedObjects } from "./editedObjects";

const MAX_BLANK_PAGES = 1000;
const MAX_FIELD_NAMES = 20_000;
/** Totals and buttons name the fields that they work with. */
const NAMES_FIELDS = /\/(?:JavaScript|ResetForm|SubmitForm|Hide)\b/;

/**
 * The page's object names the page tree as its parent, but nothing in this class adds it to the
 * tree's Kids.
 */
interface InsertedPage {
  readonly ref: PdfRef;
  /** The old page whose place it takes. */
  readonly carries: number | null;
  /** What it is called in the file that it is from. */
  readonly label: LabelEntries | null;
}

/** Pages that are put into a drawing, with what comes along with them. */
export class InsertedPages {
  /**
   * By `at` of the insert. Inserts for the same place follow each other in the order in which they
   * were added.
   */
  readonly #pages = new Map<number, InsertedPage[]>();
  readonly #bookmarks: BroughtBookmarks[] = [];
  readonly #layers: { readonly copied: PdfDict; readonly title: PdfValue | null }[] = [];
  readonly #fields: PdfRef[] = [];
  /** Those that are calculated, in their order. */
  readonly #calculated: PdfRef[] = [];
  /** What the forms of the sources give to all their fields; the first one counts. */
  readonly #formEntries = new Map<string, PdfValue>();
  readonly #fonts = new Map<string, PdfValue>();
  /**
   * Null until first needed. Afterwards it has the names of the drawing's fields and is replaced
   * with each copy that is taken.
   */
  #fieldNames: Set<string> | null = null;
  /** What fields get from the drawing's form, and from those of the sources. */
  #forms: FormLook[] | null = null;

  /**
   * `catalog` is changed in place by `join`. `kept` has the indexes in `oldPages` of the pages
   * that stay.
   */
  constructor(
    private readonly objects: EditedObjects,
    private readonly catalog: Map<string, PdfValue>,
    private readonly oldPages: readonly PageLeaf[],
    private readonly kept: ReadonlySet<number>,
    private readonly tree: PdfRef,
  ) {}

  /** Those that stand before a place of the order. */
  at(place: number): readonly InsertedPage[] {
    return this.#pages.get(place) ?? [];
  }

  /** False when the pages can't be brought like this. */
  async add(insert: PageInsert): Promise<boolean> {
    const pages = insert.kind === "blank" ? this.#blankPages(insert) : await this.#copiedPages(insert);
    if (pages) this.#pages.set(insert.at, [...this.at(insert.at), ...pages]);
    // False is settled before anything is put into `objects`, so a refused insert leaves no
    // objects behind there.
    return pages !== null;
  }

  #blankPages({ width, height, count }: BlankPages): InsertedPage[] | null {
    // Written as a negated whole so that NaN is refused too: every comparison with it is false.
    if (!(width > 0 && height > 0 && Number.isInteger(count) && count >= 1 && count <= MAX_BLANK_PAGES)) return null;
    const entries: [string, PdfValue][] = [
      ["Type", nameValue("Page")],
      ["Parent", this.tree],
      ["MediaBox", [0, 0, width, height]],
      ["Resources", dictValue(new Map())],
    ];
    return Array.from({ length: count }, () => {
      return { ref: this.objects.add(dictValue(new Map(entries))), carries: null, label: null };
    });
  }

  /** `areNamed`: the source's fields have got names that are free here. */
  async #copiedPages(insert: AppendedPages, areNamed = false): Promise<InsertedPage[] | null> {
    const { bytes, pages, carries, title, there = new Map<number, number>() } = insert;
    const { objects } = this;
    const opened = openMemorySource(bytes);
    const root = opened?.pdf.trailer?.entries.get("Root");
    const catalog = opened && isRef(root) ? (await opened.source.get(root.num))?.value : null;
    const tree = isDict(catalog) ? catalog.entries.get("Pages") : null;
    if (!opened || !isRef(root) || !isDict(catalog) || !isRef(tree) || pages.length === 0) return null;
    const { leaves } = await pageTreeLeaves(opened.source, tree);
    const source = await withOwnLinks(opened.source, catalog, leaves);
    // A copy of the set, because this attempt may still be dropped. It becomes `#fieldNames` only
    // when the pages are taken, so a second attempt starts from the names as they were.
    const usedNames = new Set(await this.#usedNames());
    const copy = await copyPages(source, root.num, pages, objects.next, this.tree.num, {
      fields: { usedNames, joinForm: true },
      there: new Map(
        Array.from(there, ([page, place]) => {
          // Links may lead to an old page only while it stays. For one that goes there is
          // undefined, so no reference to a removed page is handed over.
          const own = this.kept.has(place) ? this.oldPages[place] : undefined;
          return [page, own && refValue(own.num, own.gen)] as const;
        }),
      ),
    });
    if (!copy) return null;
    // Scripts and buttons name fields in their own text, which would still have the old names
    // after the renaming. So the source itself gets free names first and is copied again; the
    // first copy is dropped. `areNamed` keeps this from happening twice.
    if (copy.fieldsRenamed > 0 && !areNamed && copy.objects.some(({ text }) => NAMES_FIELDS.test(text))) {
      const { withFreeFieldNames } = await import("@quorvel/editing/pages/sequence/apply-plan/joinedForm");
      return this.#copiedPages({ ...insert, bytes: await withFreeFieldNames(bytes, await this.#usedNames()) }, true);
    }
    // One form has one set of defaults for all its fields. If the source's doesn't fit, its bytes
    // are changed and copied anew, going through this check again. Null from the change is passed
    // on and makes `add` answer false.
    if (copy.fieldTops.length > 0 && !(await this.#canJoinForm(source, catalog))) {
      const fitting = await this.#withFittingForm(bytes);
      return fitting && this.#copiedPages({ ...insert, bytes: fitting }, areNamed);
    }
    // From here on the copy is taken: nothing below returns null any more.
    this.#fieldNames = usedNames;
    objects.addCopies(copy.objects);
    objects.next = copy.next;

    // `leafNums` runs parallel to `pages`, not to the source's order. With pages [4, 2] and
    // leafNums [120, 121], the object of page 4 is mapped to 120 and that of page 2 to 121.
    const numbers = new Map(pages.map((page, index) => [leaves[page].num, copy.leafNums[index]]));
    const firstPage = copy.leafNums[0];
    const brought = await bringBookmarks(source, catalog, { pages: numbers, title, firstPage, next: objects.next });
    // The bookmarks have used up numbers after those of the pages. Without this step the next new
    // object would get one of them again.
    objects.next = brought.next;
    this.#bookmarks.push(...(title === null ? bookmarksApart(brought) : [brought]));
    const layers = await copiedLayers(source, catalog, copy.numbers);
    if (layers) this.#layers.push({ copied: layers, title: title === null ? null : pdfTextString(title) });
    this.#fields.push(...copy.fieldTops.map((num) => refValue(num)));
    this.#calculated.push(...copy.calculated);
    // An earlier source wins for each key, and in `#joinFields` the drawing's own entry wins over
    // both.
    for (const [key, value] of copy.acro) if (!this.#formEntries.has(key)) this.#formEntries.set(key, value);
    // Fonts are gathered one by one as well, since the line above keeps DR of the first source
    // alone and the fonts of later ones would be lost.
    const resources = copy.acro.get("DR");
    const fonts = isDict(resources) ? resources.entries.get("Font") : undefined;
    for (const [name, font] of isDict(fonts) ? fonts.entries : [])
      if (!this.#fonts.has(name)) this.#fonts.set(name, font);

    const texts = new Map(copy.objects.map(({ num, text }) => [num, text]));
    for (const [index, carried] of carries.entries()) {
      const num = copy.leafNums[index];
      // A page that stays in the drawing keeps its annotations, even if a new page names it.
      if (carried !== null && !this.kept.has(carried)) {
        await this.#takeOver(carried, num, { text: texts.get(num) ?? "", way: insert.ways?.get(carried)?.way });
      }
    }
    const labels = (await readPageLabels(source, catalog)) ?? [];
    return copy.leafNums.map((num, index) => {
      return { ref: refValue(num), carries: carries[index] ?? null, label: labelOfPage(labels, pages[index]) };
    });
  }

  /** What people have put on a replaced page lies on the new one. */
  async #takeOver(
    carried: number,
    num: number,
    { text, way }: { readonly text: string; readonly way: Matrix | undefined },
  ): Promise<void> {
    const { objects } = this;
    // The copied page is there only as the text of its object, so it is read back into a value
    // before its Annots can grow.
    const page = spanValue({ gen: 0, wrapped: true, bytes: new TextEncoder().encode(text) });
    const list = await resolveValue(objects, this.oldPages[carried]?.dict.entries.get("Annots"));
    if (!isDict(page) || !Array.isArray(list)) return;
    const taken: PdfValue[] = [];
    for (const entry of list) {
      const annotation = await objects.entriesOf(entry);
      // An annotation written straight into the list has no number under which it could be changed
      // and listed again, so it is passed over, like those that aren't from people.
      if (!isRef(entry) || !annotation || !isOfPeople(annotation)) continue;
      // P names the page that an annotation lies on, and would still lead to the one that goes.
      annotation.set("P", refValue(num));
      // Markups are written to their new places with the next save. Pinned files aren't among them.
      const isPinned = way && subtypeOf(annotation) === "FileAttachment";
      const rect = isPinned ? movedRect(await resolveValue(objects, annotation.get("Rect")), way) : null;
      // Where Rect can't be read as four numbers, the old entry is left as it is.
      if (rect) annotation.set("Rect", rect);
      objects.put({ ...entry, value: dictValue(annotation) });
      taken.push(entry);
    }
    const own = await resolveValue(objects, page.entries.get("Annots"));
    const annotations = [...(Array.isArray(own) ? own : []), ...taken];
    // Stored under the number of the copied page. `write` leaves out a copy whose number was
    // changed, so this value takes its place and the page isn't written twice.
    objects.put({ num, gen: 0, value: dictValue(new Map(page.entries).set("Annots", annotations)) });
  }

  /** False when fields would look different from now on. */
  async #canJoinForm(source: PageCopySource, catalog: PdfDict): Promise<boolean> {
    const own = dictValue(this.catalog);
    // Starts with the drawing's form, if it has one, and grows with each source that fits. While
    // the list is empty any form fits, and the first one sets the measure for those after it.
    this.#forms ??= own.entries.has("AcroForm") ? [await formLookOf(this.objects, own)] : [];
    const form = await formLookOf(source, catalog);
    const canJoin = this.#forms.every((other) => canShareForm(other, form));
    if (canJoin) this.#forms.push(form);
    return canJoin;
  }

  /** Null when the fields that are there can't keep their looks: then the whole file has to be changed. */
  async #withFittingForm(bytes: Uint8Array): Promise<Uint8Array | null> {
    const forms = this.#forms ?? [];
    // NeedAppearances holds for a whole form, so a source can't be fitted to a form that has it
    // set without touching the fields already there.
    if (forms.some(({ needsAppearances }) => needsAppearances)) return null;
    const { withFormToShare } = await import("@quorvel/editing/pages/sequence/apply-plan/joinedForm");
    return withFormToShare(bytes, new Set(forms.flatMap(({ fonts }) => [...fonts.keys()])));
  }

  /** Those of the drawing's own fields at first. */
  async #usedNames(): Promise<Set<string>> {
    if (this.#fieldNames) return this.#fieldNames;
    this.#fieldNames = new Set();
    const form = await this.objects.entriesOf(this.catalog.get("AcroForm"));
    const fields = await resolveValue(this.objects, form?.get("Fields"));
    for (const field of Array.isArray(fields) ? fields.slice(0, MAX_FIELD_NAMES) : []) {
      // Only the entries of Fields itself are looked at, not their children. A field without a
      // readable T adds no name.
      const name = pdfStringText((await this.objects.entriesOf(field))?.get("T"));
      if (name !== null) this.#fieldNames.add(name);
    }
    return this.#fieldNames;
  }

  /** Puts bookmarks, layers and fields of the new pages beside those of the drawing. */
  async join(): Promise<void> {
    const { objects, catalog } = this;
    for (const brought of this.#bookmarks) {
      // Put back before the next round, which reads the drawing through `objects` and so finds the
      // bookmarks that were just linked.
      objects.put(...(await linkBroughtBookmarks(objects, catalog, brought, objects.newRef)));
    }
    for (const { copied, title } of this.#layers) await this.#joinLayers(copied, title);
    await this.#joinFields();
  }

  async #joinLayers(copied: PdfDict, title: PdfValue | null): Promise<void> {
    const { objects, catalog } = this;
    const own = await objects.entriesOf(catalog.get("OCProperties"));
    const defaults = await objects.entriesOf(own?.get("D"));
    // Lists can be objects of their own.
    for (const entries of [own, defaults]) {
      // `joinedLayers` takes a list behind a reference for an empty one, and the drawing's own
      // layers would vanish from it. So such lists are put in place first. Setting a key that
      // exists is harmless while a Map is being walked.
      for (const [key, value] of entries ?? []) {
        const found = isRef(value) ? await resolveValue(objects, value) : undefined;
        if (Array.isArray(found)) entries!.set(key, found);
      }
    }
    const joined = joinedLayers(own && dictValue(own), defaults && dictValue(defaults), copied, title);
    objects.setWithin(catalog, "OCProperties", joined);
  }

  async #joinFields(): Promise<void> {
    const { objects, catalog } = this;
    // Without brought fields the form stays untouched, and none is made for a drawing that has
    // none.
    if (this.#fields.length === 0) return;
    const form = (await objects.entriesOf(catalog.get("AcroForm"))) ?? new Map<string, PdfValue>();
    for (const [key, brought] of [["Fields", this.#fields] as const, ["CO", this.#calculated] as const]) {
      const before = await resolveValue(objects, form.get(key));
      // An empty list is skipped, so a form gets no CO when nothing is calculated.
      if (brought.length > 0) objects.setWithin(form, key, [...(Array.isArray(before) ? before : []), ...brought]);
    }
    // Has to come before the fonts are joined: a DR that the drawing lacks arrives here, and
    // `#joinFonts` adds to it.
    for (const [key, value] of this.#formEntries) if (!form.has(key)) form.set(key, value);
    await this.#joinFonts(form);
    objects.setWithin(catalog, "AcroForm", dictValue(form));
  }

  async #joinFonts(form: Map<string, PdfValue>): Promise<void> {
    const { objects } = this;
    if (this.#fonts.size === 0) return;
    const resources = (await objects.entriesOf(form.get("DR"))) ?? new Map<string, PdfValue>();
    const own = (await objects.entriesOf(resources.get("Font"))) ?? new Map<string, PdfValue>();
    // The drawing's fonts are spread last and win where a name is used on both sides, so its own
    // fields keep their font.
    objects.setWithin(resources, "Font", dictValue(new Map([...this.#fonts, ...own])));
    // From the inside out: Font has to be in `resources` before these go into the form, as the
    // form goes into the catalog only after this method.
    objects.setWithin(form, "DR", dictValue(resources));
  }
}

/** Null for what is no rectangle. */
function movedRect(rect: PdfValue | undefined, way: Matrix): number[] | null {
  // Rect comes from the file and may be anything; `rectFromArray` gets nothing but four numbers.
  if (!Array.isArray(rect) || rect.length !== 4 || !rect.every((edge) => typeof edge === "number")) return null;
  const { x1, y1, x2, y2 } = transformRect(way, rectFromArray(rect));
  return [x1, y1, x2, y2];
}

function subtypeOf(annotation: ReadonlyMap<string, PdfValue>): string | null {
  const subtype = annotation.get("Subtype");
  return isNameValue(subtype) ? subtype.name : null;
}

function isOfPeople(annotation: ReadonlyMap<string, PdfValue>): boolean {
  const name = subtypeOf(annotation);
  // The last test lets an annotation of any subtype come along if it has this key.
  return isMarkupSubtype(name) || name === "Popup" || name === "FileAttachment" || annotation.has(OWN_XFDF_KEY);
}

/** What the fields of a form get from it when a reader draws them. */
interface FormLook {
  readonly needsAppearances: boolean;
  /** The fonts' own names, by those that the fields use. */
  readonly fonts: ReadonlyMap<string, string | null>;
}

async function formLookOf(source: PageCopySource, catalog: PdfDict): Promise<FormLook> {
  // Each step may be a reference, so each is resolved. What is missing or no dictionary gives
  // null, and a catalog without a form ends up with no fonts and `needsAppearances` false.
  const dictOf = async (holder: PdfDict | null, key: string) => {
    const value = await resolveValue(source, holder?.entries.get(key));
    return isDict(value) ? value : null;
  };
  const form = await dictOf(catalog, "AcroForm");
  const listed = await dictOf(await dictOf(form, "DR"), "Font");
  const fonts = new Map<string, string | null>();
  for (const name of listed?.entries.keys() ?? []) {
    const face: PdfValue | undefined = (await dictOf(listed, name))?.entries.get("BaseFont");
    fonts.set(name, isNameValue(face) ? face.name : null);
  }
  return { needsAppearances: (await resolveValue(source, form?.entries.get("NeedAppearances"))) === true, fonts };
}

/** Whether fields of both can be in one form and look as they did. */
function canShareForm(one: FormLook, other: FormLook): boolean {
  // A name that only one form uses is no conflict. If both have "F1", once for Helvetica and once
  // for Courier, the fields can't share a form, since "F1" could mean just one of them.
  const isSameFont = ([name, font]: [string, string | null]) => !one.fonts.has(name) || one.fonts.get(name) === font;
  return one.needsAppearances === other.needsAppearances && [...other.fonts].every(isSameFont);
}
