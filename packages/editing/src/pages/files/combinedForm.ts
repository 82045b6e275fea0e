/*
 * Builds one form from the forms of several files whose pages have been copied into one document.
 * Each `add` takes over what the file's form shares, then climbs from the widgets on the copied
 * pages to their topmost fields and renames those whose name an earlier file took. Fields are
 * found only through widgets on pages. `write` comes after the last `add` and sets the gathered
 * form in the catalog.
 */
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, dictEntry, entryOf, nameEntry, type ObjectCopier, textEntry, textString } from "../frame";

/**
 * Bounds the climb, so that parents that form a loop still come to an end.
 */
const MAX_ANCESTORS = 32;

/** What a form has for all of its fields. */
const SHARED = { resources: PDFName.of("DR"), appearance: PDFName.of("DA") };

/** The form of several files that become one. Fields of the same name would share their values, so they get new ones. */
export class CombinedForm {
  readonly renamed: [name: string, former: string][] = [];
  readonly #fields: PDFRef[] = [];
  readonly #names = new Set<string>();
  #resources: PDFDict | null = null;
  #appearance: PDFObject | undefined;
  #needsAppearances = false;

  constructor(private readonly document: PDFDocument) {}

  /** `pages` are the copies of the file's pages. */
  add(file: PDFDocument, copier: ObjectCopier, pages: readonly PDFPageLeaf[]): void {
    const form = dictEntry(file.catalog, "AcroForm");
    if (form) this.#addShared(form, copier);
    const newNames = new Map<string, string>();
    // A field with three widgets is found three times; the set keeps it once.
    for (const ref of new Set(pages.flatMap((page) => this.#topFields(page)))) {
      this.#fields.push(ref);
      const field = this.document.context.lookup(ref, PDFDict);
      const name = textEntry(field, "T");
      if (name === null) continue;
      // Fields of one file that share a name go on sharing it.
      const newName = newNames.get(name) ?? this.#freeName(name);
      newNames.set(name, newName);
      if (newName !== name) field.set(PDFName.of("T"), textString(newName));
    }
  }

  #addShared(form: PDFDict, copier: ObjectCopier): void {
    const resources = dictEntry(form, "DR");
    // One file that asks for this is enough to set it for the whole form.
    if (String(entryOf(form, "NeedAppearances")) === "true") this.#needsAppearances = true;
    // The first form with resources is the base. After it, later forms add only fonts, and their
    // default appearance is not taken.
    if (!this.#resources) {
      const appearance = form.get(SHARED.appearance);
      if (appearance) this.#appearance = copier.copy(appearance);
      const copy = resources && copier.copy(resources);
      // One of its own: fonts of other files are added to it.
      if (copy instanceof PDFDict) this.#resources = copy.clone();
      return;
    }
    const fonts = resources && dictEntry(resources, "Font");
    const known = (dictEntry(this.#resources, "Font") ?? this.document.context.obj({})).clone();
    // A font name that is already known keeps its first font.
    for (const [name, font] of fonts?.entries() ?? []) if (!known.has(name)) known.set(name, copier.copy(font));
    this.#resources.set(PDFName.of("Font"), known);
  }

  #topFields(page: PDFPageLeaf): PDFRef[] {
    const annotations = arrayEntry(page, "Annots")?.asArray() ?? [];
    return annotations.flatMap((entry) => {
      // `ref` and `field` move up together. A widget written directly in the page's list has no
      // reference, so it counts only if a parent has one.
      let [ref, field] = [entry, this.document.context.lookup(entry)];
      if (!(field instanceof PDFDict) || nameEntry(field, "Subtype") !== "Widget") return [];
      for (let level = 0; level < MAX_ANCESTORS && field instanceof PDFDict; level++) {
        const parent = field.get(PDFName.of("Parent"));
        if (!(parent instanceof PDFRef)) break;
        [ref, field] = [parent, this.document.context.lookup(parent)];
      }
      return ref instanceof PDFRef && field instanceof PDFDict ? [ref] : [];
    });
  }

  #freeName(former: string): string {
    let name = former;
    // "Name" in three files becomes "Name", "Name_2" and "Name_3"; numbers already taken are
    // passed over.
    for (let number = 2; this.#names.has(name); number++) name = `${former}_${number}`;
    this.#names.add(name);
    if (name !== former) this.renamed.push([name, former]);
    return name;
  }

  write(): void {
    // Without fields the catalog gets no form, even if resources were gathered.
    if (this.#fields.length === 0) return;
    const { catalog, context } = this.document;
    const form = context.obj({ Fields: this.#fields, NeedAppearances: this.#needsAppearances || undefined });
    if (this.#resources) form.set(SHARED.resources, this.#resources);
    if (this.#appearance) form.set(SHARED.appearance, this.#appearance);
    catalog.set(PDFName.of("AcroForm"), context.register(form));
  }
}
