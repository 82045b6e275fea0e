import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { isPlainDict, objectsUnder } from "./revisionValues";

const MAX_PAGE_DEPTH = 64;
const MAX_PAGES = 100_000;

/** Types of objects that a page's look is never part of, though it may refer to them. */
const STRUCTURE_TYPES = new Set(["Page", "Pages", "Annot", "Catalog", "Sig"]);
const BACK_REFERENCES = new Set(["P", "Parent", "Annots"]);
/** What the catalog has for the form, the signatures and for finding one's way. All else belongs to what is shown. */
const NOT_SHOWN = new Set(["AcroForm", "Perms", "DSS", "Metadata", "StructTreeRoot", "Outlines"]);
/** By these an action names the fields and annotations that it works on. */
const ACTION_TARGETS = new Set(["T", "Fields", "AN", "Annotation", "TA"]);

/** How far the resources of a picture reach. */
const withinLooks = (objects: PdfObjects) => ({
  object: (target: PdfValue | undefined) =>
    !isDictValue(target) || !STRUCTURE_TYPES.has(objects.name(target.entries.get("Type")) ?? ""),
  entry: (key: string) => !BACK_REFERENCES.has(key),
});

/** The pictures behind these count as using a resource without a search: a hostile form has any number of them. */
const MAX_SEARCHED_LOOKS = 5000;

/** Pictures of annotations, and the resources that they name. */
interface Looks {
  readonly objects: Set<number>;
  readonly resources: (PdfValue | undefined)[];
}

/** What the objects of one revision are there for, by their numbers. */
export class ObjectRoles {
  readonly root: PdfDict | null;
  readonly rootNumber: number | null;
  /**
   * The pages and all that they show, without their annotations; all else that the catalog leads to, such as layers; and the
   * rules of signatures.
   */
  readonly shown: ReadonlySet<number>;
  readonly formNumber: number | null;
  /** A form of its own kind, which some viewers show in place of the pages. */
  readonly xfa: PdfValue | undefined;
  /** The fields of the form and their widgets. */
  readonly fields = new Set<number>();
  /** The store of validation data. */
  readonly validation = new Set<number>();
  /** How markups look. */
  readonly markupLooks: ReadonlySet<number>;
  /** How form fields look. */
  readonly fieldLooks: ReadonlySet<number>;
  /** The widget that each picture of a field belongs to. */
  readonly widgetOfLook = new Map<number, PdfDict>();
  /** All that the catalog leads to, except where it does so for a field's value, validation data or a description. */
  readonly inUse: ReadonlySet<number>;
  /** The document's description. */
  readonly description: number | null;
  /** The largest unit that one of the pages counts in, in points. */
  largestUnit = 1;

  readonly #widgets: PdfValue[] = [];

  constructor(private readonly objects: PdfObjects) {
    const root = objects.trailer?.entries.get("Root");
    const catalog = isRefValue(root) ? objects.resolve(root) : undefined;
    this.rootNumber = isRefValue(root) ? root.num : null;
    this.root = isPlainDict(catalog) ? catalog : null;
    const entries = this.root?.entries;
    const form = entries?.get("AcroForm");
    this.formNumber = isRefValue(form) ? form.num : null;
    this.xfa = objects.dict(form)?.entries.get("XFA");
    this.#findValidation();
    const looks = this.#findLooks(entries?.get("Pages"));
    this.markupLooks = this.#withResources(looks.markup);
    this.fieldLooks = this.#withResources(looks.field);
    const rules = this.#findFields(objects.array(objects.dict(form)?.entries.get("Fields")) ?? []);
    const parts = [...(entries ?? [])].flatMap(([key, value]) => (NOT_SHOWN.has(key) ? [] : [value]));
    const shown = objectsUnder(objects, parts, {
      entry: (key, dict) =>
        !(key === "Annots" && objects.name(dict.entries.get("Type")) === "Page") &&
        !(ACTION_TARGETS.has(key) && dict.entries.has("S")) &&
        key !== "SE",
    });
    this.shown = new Set([...shown, ...rules]);
    const info = objects.trailer?.entries.get("Info");
    this.description = isRefValue(info) ? info.num : null;
    this.inUse = objectsUnder(objects, [root], {
      entry: (key, dict) =>
        key !== "V" && key !== "Metadata" && !(dict === this.root && (key === "DSS" || key === "Perms")),
    });
  }

  /** The widgets that a picture or a resource is used to show, or may be. */
  widgetsShowing(resource: number): PdfDict[] {
    const known = this.widgetOfLook.get(resource);
    if (known) return [known];
    const widgets = new Set<PdfDict>();
    let left = MAX_SEARCHED_LOOKS;
    for (const [look, widget] of this.widgetOfLook) {
      if (widgets.has(widget)) continue;
      const resources = this.objects.dict(this.objects.get(look))?.entries.get("Resources");
      if (left-- <= 0 || objectsUnder(this.objects, [resources], withinLooks(this.objects)).has(resource)) {
        widgets.add(widget);
      }
    }
    return [...widgets];
  }

  /** Lists the fields under these, and gives the objects that tell what signatures lock and allow. */
  #findFields(list: readonly PdfValue[]): ReadonlySet<number> {
    const { objects } = this;
    const seen = new Set<PdfDict>();
    const rules: (PdfValue | undefined)[] = [];
    const pending = [...list, ...this.#widgets];
    while (pending.length > 0) {
      const value = pending.pop();
      const field = objects.dict(value);
      if (isRefValue(value)) this.fields.add(value.num);
      if (!field || seen.has(field)) continue;
      seen.add(field);
      const signature = objects.resolve(field.entries.get("V"));
      if (isPlainDict(signature)) rules.push(field.entries.get("Lock"), signature.entries.get("Reference"));
      const parent = field.entries.get("Parent");
      for (const kid of objects.array(field.entries.get("Kids")) ?? []) pending.push(kid);
      if (parent !== undefined) pending.push(parent);
    }
    return objectsUnder(objects, rules, { entry: (key) => key !== "Data" });
  }

  /** A value that is a plain dictionary, and the number of its object. */
  #plainDict(value: PdfValue | undefined, found: Set<number>): PdfDict | undefined {
    const dict = this.objects.resolve(value);
    if (!isPlainDict(dict)) return undefined;
    if (isRefValue(value)) found.add(value.num);
    return dict;
  }

  #findValidation(): void {
    const store = this.#plainDict(this.root?.entries.get("DSS"), this.validation);
    if (!store) return;
    for (const key of ["Certs", "CRLs", "OCSPs"]) this.#findData(store.entries.get(key));
    const records = this.#plainDict(store.entries.get("VRI"), this.validation);
    for (const value of records?.entries.values() ?? []) {
      const record = this.#plainDict(value, this.validation);
      for (const key of ["Cert", "CRL", "OCSP"]) this.#findData(record?.entries.get(key));
      const stamp = record?.entries.get("TS");
      if (isRefValue(stamp)) this.#findData([stamp]);
    }
  }

  #findData(value: PdfValue | undefined): void {
    const items = this.objects.array(value);
    if (items && isRefValue(value)) this.validation.add(value.num);
    for (const item of items ?? []) if (isRefValue(item) && this.#isData(item)) this.validation.add(item.num);
  }

  /** A stream that is nothing else either. */
  #isData(value: PdfValue): boolean {
    const stream = this.objects.resolve(value);
    const keys = ["Type", "Subtype", "ByteRange"];
    return isDictValue(stream) && stream.stream !== undefined && !keys.some((key) => stream.entries.has(key));
  }

  #findLooks(pages: PdfValue | undefined): { readonly markup: Looks; readonly field: Looks } {
    const markup: Looks = { objects: new Set(), resources: [] };
    const field: Looks = { objects: new Set(), resources: [] };
    for (const page of this.#pages(pages)) {
      this.largestUnit = Math.max(this.largestUnit, this.objects.number(page.entries.get("UserUnit")) ?? 1);
      for (const item of this.objects.array(page.entries.get("Annots")) ?? []) {
        const annotation = this.objects.dict(item);
        if (!annotation) continue;
        const isField = this.objects.name(annotation.entries.get("Subtype")) === "Widget";
        if (isField) this.#widgets.push(item);
        this.#findLook(annotation, isField ? field : markup, isField);
      }
    }
    const form = this.objects.resolve(this.root?.entries.get("AcroForm"));
    const defaults = isPlainDict(form) ? form.entries.get("DR") : undefined;
    if (isPlainDict(this.objects.resolve(defaults))) field.resources.push(defaults);
    return { markup, field };
  }

  #pages(value: PdfValue | undefined): PdfDict[] {
    const found: PdfDict[] = [];
    const walked = new Set<number>();
    const walk = (node: PdfValue | undefined, depth: number) => {
      if (depth > MAX_PAGE_DEPTH || found.length >= MAX_PAGES) return;
      if (isRefValue(node)) {
        if (walked.has(node.num)) return;
        walked.add(node.num);
      }
      const dict = this.objects.resolve(node);
      if (!isPlainDict(dict)) return;
      if (this.objects.name(dict.entries.get("Type")) === "Page") found.push(dict);
      else for (const kid of this.objects.array(dict.entries.get("Kids")) ?? []) walk(kid, depth + 1);
    };
    walk(value, 0);
    return found;
  }

  #findLook(annotation: PdfDict, found: Looks, isField: boolean): void {
    const own = new Set<number>();
    const looks = this.#plainDict(annotation.entries.get("AP"), own);
    const pictures: (PdfValue | undefined)[] = [];
    for (const key of ["N", "R", "D"]) {
      const look = looks?.entries.get(key);
      const states = this.objects.resolve(look);
      if (!isPlainDict(states)) {
        pictures.push(look);
      } else if ([...states.entries.values()].every((state) => this.#isForm(state))) {
        if (isRefValue(look)) own.add(look.num);
        pictures.push(...states.entries.values());
      }
    }
    const character = this.#plainDict(annotation.entries.get("MK"), own);
    for (const key of ["I", "RI", "IX"]) pictures.push(character?.entries.get(key));
    for (const picture of pictures) {
      if (!this.#isForm(picture)) continue;
      found.resources.push(this.objects.dict(picture)?.entries.get("Resources"));
      if (isRefValue(picture)) own.add(picture.num);
    }
    for (const num of own) {
      found.objects.add(num);
      if (isField) this.widgetOfLook.set(num, annotation);
    }
  }

  #isForm(value: PdfValue | undefined): boolean {
    const stream = this.objects.resolve(value);
    if (!isDictValue(stream) || !stream.stream) return false;
    const type = this.objects.name(stream.entries.get("Type"));
    return this.objects.name(stream.entries.get("Subtype")) === "Form" && (type === undefined || type === "XObject");
  }

  /** One walk for all of them: a hostile file could have every picture share one long list. */
  #withResources({ objects: found, resources }: Looks): ReadonlySet<number> {
    return new Set([...found, ...objectsUnder(this.objects, resources, withinLooks(this.objects))]);
  }
}
