import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { turnPoint, writtenRotation } from "@quorvel/core/geometry/page";
import { moveRect } from "@quorvel/core/geometry/rect";
import { hexText } from "@quorvel/core/hexText";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { renameInActions } from "@quorvel/editing/pages/sequence/apply-plan/fieldActions";
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRef,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { reserveNumbers } from "../../digital/signing/update/objectsUpdate";
import { type FieldFlag, fieldFlagBits } from "../fieldFlags";
import type { FieldKind } from "../model/formField";
import { arrayNumbers, type FileField, type FileWidget, fileFields, inherited, numberIn } from "./fileFields";
import { FieldWriter, writtenFile } from "./fillFields";

/** Kinds of fields that people draw. */
export type DrawnKind = Exclude<FieldKind, "button">;

export interface NewField {
  readonly kind: DrawnKind;
  readonly page: PageIndex;
  readonly rect: Rect;
  /** Names that are taken beside those in the file. */
  readonly taken?: Iterable<string>;
  /** A group of radio buttons that the new one joins. */
  readonly group?: string;
}

/** What is absent stays. */
export interface FieldChange {
  readonly name?: string;
  readonly tooltip?: string;
  readonly flags?: Readonly<Partial<Record<FieldFlag, boolean>>>;
  readonly options?: readonly string[];
}

const NAMES: Readonly<Record<DrawnKind, string>> = {
  text: "Text",
  checkbox: "Check box",
  radio: "Choice",
  dropdown: "Dropdown",
  list: "List",
  signature: "Signature",
};
const TYPES: Readonly<Record<DrawnKind, string>> = {
  ...{ text: "Tx", checkbox: "Btn", radio: "Btn", dropdown: "Ch", list: "Ch", signature: "Sig" },
};
const FLAGS: Readonly<Partial<Record<DrawnKind, readonly FieldFlag[]>>> = {
  radio: ["radio", "noToggleToOff"],
  dropdown: ["combo"],
};
const FIRST_OPTIONS = ["Option 1", "Option 2"];
const PRINTED = 4;
const HIDDEN = 2;
const COPY_STEP = 12;

/** Changes the fields of a file's form. Like typed values, the changes are appended where that is possible. */
export async function designForm(bytes: Uint8Array, change: (designer: FormDesigner) => void): Promise<Uint8Array> {
  const document = await loadPdfAsIs(bytes);
  reserveNumbers(document, bytes);
  const designer = new FormDesigner(document);
  change(designer);
  await designer.finish();
  return writtenFile(bytes, document, designer.changed);
}

export class FormDesigner {
  readonly #writer: FieldWriter;
  readonly #fields: ReadonlyMap<string, readonly FileField[]>;
  readonly #names: Set<string>;
  readonly #firstNew: number;

  constructor(private readonly document: PDFDocument) {
    this.#writer = new FieldWriter(document);
    this.#fields = fileFields(document);
    this.#names = new Set(this.#fields.keys());
    this.#firstNew = document.context.largestObjectNumber + 1;
  }

  get changed(): ReadonlySet<PDFRef> {
    return this.#writer.changed;
  }

  /** Draws the new fields, and notes all new objects. */
  async finish(): Promise<void> {
    await this.#writer.drawLooks(null);
    for (const [ref] of this.document.context.enumerateIndirectObjects()) {
      if (ref.objectNumber >= this.#firstNew) this.#writer.changed.add(ref);
    }
  }

  /** Gives the name of the new field. */
  add({ kind, page, rect, taken = [], group }: NewField): string {
    const joined = group === undefined ? undefined : this.#fields.get(group)?.[0];
    if (kind === "radio" && joined) {
      this.#addRadioButton(joined, page, rect);
      return joined.name;
    }
    const name = this.#freeName(NAMES[kind], new Set([...this.#names, ...taken]));
    const entries = {
      FT: TYPES[kind],
      T: textString(name),
      Ff: fieldFlagBits(FLAGS[kind] ?? []),
      ...(TYPES[kind] === "Ch" && { Opt: FIRST_OPTIONS.map(textString) }),
    };
    const { context } = this.document;
    if (kind === "radio") {
      const dict = context.obj({ ...entries, Kids: [] });
      const owner = context.register(dict);
      this.#listField(owner);
      this.#addRadioButton({ name, dict, owner, widgets: [] }, page, rect);
      return name;
    }
    const dict = context.obj({ ...entries, ...this.#widgetEntries(kind, page, rect) });
    const owner = context.register(dict);
    this.#listField(owner);
    this.#listOnPage(owner, page);
    const field: FileField = { name, dict, owner, widgets: [{ dict, owner, page }] };
    if (kind !== "signature") this.#writer.fill(field, { value: kind === "checkbox" ? "Off" : "", display: "" });
    return name;
  }

  remove(names: readonly string[]): void {
    const fields = names.flatMap((name) => this.#fields.get(name) ?? []);
    for (const { owner, dict, widgets } of fields) {
      for (const widget of widgets) this.#takeOffPage(widget);
      const parent = dict.lookup(PDFName.of("Parent"));
      const parentRef = dict.get(PDFName.of("Parent"));
      if (parent instanceof PDFDict && parentRef instanceof PDFRef) {
        this.#replaceList(parent, parentRef, "Kids", (kid) => kid !== owner);
      } else {
        const { form, formRef } = this.#form();
        this.#replaceList(form, formRef, "Fields", (field) => field !== owner);
        this.#replaceList(form, formRef, "CO", (field) => field !== owner);
      }
    }
  }

  /** The copies are fields of their own, a little beside, with the same look and choices. */
  duplicate(names: readonly string[], taken: Iterable<string> = []): string[] {
    const { context } = this.document;
    const all = new Set([...this.#names, ...taken]);
    return names.flatMap((name) => {
      const field = this.#fields.get(name)?.[0];
      const widget = field?.widgets[0];
      if (!field || !widget || widget.page === null || field.dict !== widget.dict) return [];
      const copy = field.dict.clone(context);
      const free = this.#freeName(name.replace(/^.*\./, "").replace(/ \d+$/, ""), all);
      all.add(free);
      const owner = context.register(copy);
      copy.delete(PDFName.of("Parent"));
      for (const key of ["FT", "Ff", "Opt", "DA", "Q", "MaxLen"]) {
        const value = inherited(this.document, field, key);
        if (value) copy.set(PDFName.of(key), value);
      }
      copy.delete(PDFName.of("V"));
      copy.set(PDFName.of("T"), textString(free));
      const beside = turnPoint({ x: COPY_STEP, y: -COPY_STEP }, this.#turnOf(widget.page));
      const rect = moveRect(rectOf(widget), beside.x, beside.y);
      copy.set(PDFName.of("Rect"), context.obj([rect.x1, rect.y1, rect.x2, rect.y2]));
      this.#listField(owner);
      this.#listOnPage(owner, widget.page);
      const made: FileField = { name: free, dict: copy, owner, widgets: [{ dict: copy, owner, page: widget.page }] };
      if (inherited(this.document, made, "FT") !== PDFName.of("Sig")) {
        this.#writer.fill(made, {
          value: inherited(this.document, made, "FT") === PDFName.of("Btn") ? "Off" : "",
          display: "",
        });
      }
      return [free];
    });
  }

  /** Gives the places of a field other boxes, in the order in which the form has them. */
  place(name: string, rects: readonly (Rect | null)[]): void {
    const widgets = (this.#fields.get(name) ?? []).flatMap((field) => field.widgets);
    for (const [index, widget] of widgets.entries()) {
      const rect = rects[index];
      if (!rect) continue;
      this.#set(widget, "Rect", this.document.context.obj([rect.x1, rect.y1, rect.x2, rect.y2]));
    }
  }

  /** Takes a field off the sheet, or brings it back. */
  setHidden(name: string, isHidden: boolean): void {
    const widgets = (this.#fields.get(name) ?? []).flatMap((field) => field.widgets);
    for (const widget of widgets) {
      const flags = numberIn(widget.dict.lookup(PDFName.of("F"))) ?? 0;
      this.#set(widget, "F", this.document.context.obj(isHidden ? flags | HIDDEN : flags & ~HIDDEN));
    }
  }

  /**
   * Gives the full name that the field has from now on. Throws a sentence where it can't have the one that is wanted, which
   * may be taken beside those in the file.
   */
  change(name: string, { name: wanted, tooltip, flags, options }: FieldChange, taken: Iterable<string> = []): string {
    let newName = name;
    for (const field of this.#fields.get(name) ?? []) {
      if (wanted !== undefined && wanted !== name) newName = this.#rename(field, wanted, new Set(taken));
      if (tooltip !== undefined) this.#set(field, "TU", textString(tooltip));
      if (flags) {
        let bits = numberIn(inherited(this.document, field, "Ff")) ?? 0;
        for (const [flag, isSet] of Object.entries(flags)) {
          const bit = fieldFlagBits([flag]);
          bits = isSet ? bits | bit : bits & ~bit;
        }
        this.#set(field, "Ff", this.document.context.obj(bits));
      }
      if (options) this.#set(field, "Opt", this.document.context.obj(options.map(textString)));
    }
    return newName;
  }

  #rename(field: FileField, wanted: string, taken: ReadonlySet<string>): string {
    const group = field.name.includes(".") ? field.name.slice(0, field.name.lastIndexOf(".") + 1) : "";
    const own = wanted.startsWith(group) ? wanted.slice(group.length) : wanted;
    if (!own.trim()) throw new Error("A field needs a name");
    if (own.includes(".")) throw new Error("The name of a field can't have a dot");
    if (this.#names.has(group + own)) throw new Error(`There is a field "${group + own}" already`);
    if (taken.has(group + own)) throw new Error(`Another field was called "${group + own}" before: choose a new name`);
    this.#set(field, "T", textString(own));
    this.#renameInActions(field.name, group + own);
    return group + own;
  }

  /** Totals go on with the field under its new name. */
  #renameInActions(name: string, newName: string): void {
    const fields = [...this.#fields.values()].flat();
    const renamed = renameInActions(
      fields.map(({ dict }) => dict),
      new Map([[name, newName]]),
    );
    for (const holder of fields.flatMap((field) => [field, ...field.widgets])) {
      for (const path of [["AA", "C"], ["A"]]) {
        const { value, owner } = valueAt(holder, path);
        if (value instanceof PDFDict && renamed.has(value)) this.#writer.changed.add(owner);
      }
    }
  }

  #addRadioButton(group: FileField, page: PageIndex, rect: Rect): void {
    const { context } = this.document;
    const dict = context.obj({ ...this.#widgetEntries("radio", page, rect), Parent: group.owner });
    const owner = context.register(dict);
    const kids = group.dict.lookup(PDFName.of("Kids"));
    const before = kids instanceof PDFArray ? kids.asArray() : [];
    this.#set(group, "Kids", context.obj([...before, owner]));
    this.#listOnPage(owner, page);
    this.#writer.drawToggle({ dict, owner, page }, String(before.length + 1), true);
  }

  #widgetEntries(kind: DrawnKind, page: PageIndex, { x1, y1, x2, y2 }: Rect) {
    const isToggle = kind === "checkbox" || kind === "radio";
    const turn = this.#turnOf(page);
    return {
      ...{ Type: "Annot", Subtype: "Widget", F: PRINTED, Rect: [x1, y1, x2, y2] },
      P: this.document.getPage(page).ref,
      ...(kind !== "signature" && {
        DA: plainString(isToggle ? "/ZaDb 0 Tf 0 g" : "/Helv 0 Tf 0 g"),
        MK: {
          BC: [0],
          BG: [1],
          ...(turn > 0 && { R: turn }),
          ...(isToggle && { CA: plainString(kind === "radio" ? "l" : "4") }),
        },
      }),
      ...(isToggle && { AS: "Off" }),
    };
  }

  /** As far as the page, so that the reader sees what stands in a field upright. */
  #turnOf(page: PageIndex): PageRotation {
    return writtenRotation(this.document.getPage(page).getRotation().angle);
  }

  #set({ dict, owner }: Pick<FileField, "dict" | "owner">, key: string, value: PDFObject): void {
    dict.set(PDFName.of(key), value);
    this.#writer.changed.add(owner);
  }

  #freeName(stem: string, taken: ReadonlySet<string>): string {
    let number = 1;
    while (taken.has(`${stem} ${number}`)) number++;
    this.#names.add(`${stem} ${number}`);
    return `${stem} ${number}`;
  }

  #listField(field: PDFRef): void {
    const { form, formRef } = this.#form();
    const fields = form.lookup(PDFName.of("Fields"));
    const before = fields instanceof PDFArray ? fields.asArray() : [];
    this.#set({ dict: form, owner: formRef }, "Fields", this.document.context.obj([...before, field]));
  }

  #listOnPage(widget: PDFRef, page: PageIndex): void {
    const { node, ref } = this.document.getPage(page);
    const annotations = node.lookup(PDFName.of("Annots"));
    const before = annotations instanceof PDFArray ? annotations.asArray() : [];
    this.#set({ dict: node, owner: ref }, "Annots", this.document.context.obj([...before, widget]));
  }

  #takeOffPage({ page, owner, dict }: FileWidget): void {
    if (page === null) return;
    const { node, ref } = this.document.getPage(page);
    this.#replaceList(node, ref, "Annots", (entry) => entry !== owner && entry !== dict);
  }

  #replaceList(dict: PDFDict, owner: PDFRef, key: string, isKept: (entry: PDFObject) => boolean): void {
    const list = dict.lookup(PDFName.of(key));
    if (list instanceof PDFArray)
      this.#set({ dict, owner }, key, this.document.context.obj(list.asArray().filter(isKept)));
  }

  /** The form of the file, which is made where there is none. */
  #form(): { readonly form: PDFDict; readonly formRef: PDFRef } {
    const { catalog, context } = this.document;
    const found = catalog.lookup(PDFName.of("AcroForm"));
    const entry = catalog.get(PDFName.of("AcroForm"));
    const root = context.trailerInfo.Root as PDFRef;
    if (found instanceof PDFDict) return { form: found, formRef: entry instanceof PDFRef ? entry : root };
    const font = (BaseFont: string, more = {}) =>
      context.register(context.obj({ Type: "Font", Subtype: "Type1", BaseFont, ...more }));
    const fonts = { Helv: font("Helvetica", { Encoding: "WinAnsiEncoding" }), ZaDb: font("ZapfDingbats") };
    const form = context.obj({ Fields: [], DR: { Font: fonts }, DA: plainString("/Helv 0 Tf 0 g") });
    const formRef = context.register(form);
    this.#set({ dict: catalog, owner: root }, "AcroForm", formRef);
    return { form, formRef };
  }
}

/** Readers take these as they are, letter by letter. */
function plainString(text: string): PDFHexString {
  return PDFHexString.of(hexText(latin1Bytes(text)));
}

/** What stands under a row of keys, and the object of the file that holds it. */
function valueAt({ dict, owner }: Pick<FileField, "dict" | "owner">, path: readonly string[]) {
  let value: PDFObject | undefined = dict;
  let holder = owner;
  for (const key of path.map((name) => PDFName.of(name))) {
    if (!(value instanceof PDFDict)) break;
    const entry = value.get(key);
    if (entry instanceof PDFRef) holder = entry;
    value = value.lookup(key);
  }
  return { value, owner: holder };
}

function rectOf({ dict }: FileWidget): Rect {
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = arrayNumbers(dict.lookup(PDFName.of("Rect")));
  return { x1, y1, x2, y2 };
}
