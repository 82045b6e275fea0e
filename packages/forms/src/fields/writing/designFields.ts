/*
 * Adds, removes, copies, moves and alters the form fields of a PDF and gives back its new bytes.
 * An opened file keeps the parsed document and the latest bytes side by side. For a change, a
 * fresh designer edits the dictionaries in memory and notes the objects it touched in the set of
 * its field writer. Then the looks are drawn, new objects join that set, and the file is written
 * from the old bytes and the set. An edit that isn't noted there isn't handed on for writing,
 * which is why the helpers pair a dictionary with the reference of the object that holds it.
 */
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { userUnitOf } from "@quorvel/annotations/pdf/page-measures/rectilinear";
import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { hexText } from "@quorvel/core/hexText";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { embedStandardFonts } from "@quorvel/editing/pages/content/fonts/standardFonts";
import { renameInActions, SCRIPT_TRIGGERS } from "@quorvel/editing/pages/sequence/apply-plan/fieldActions";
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
import { reserveNumbers } from "../../digital/update/objectsUpdate";
import { looksSigned } from "../../digital/verification/looksSigned";
import {
  FIRST_OPTIONS,
  type FieldChange,
  type FieldCopy,
  type FormDesign,
  flagsOfKind,
  KIND_TYPES,
  type NewField,
  PRINTED,
  withFlags,
} from "../model/formDesign";
import {
  arrayNumbers,
  decodedText,
  type FileField,
  type FileWidget,
  fileFields,
  inherited,
  numberIn,
} from "./fileFields";
import { FieldWriter, writtenFile } from "./fillFields";

/** Changes the fields of a file's form. Like typed values, the changes are appended where that is possible. */
export async function designForm(
  bytes: Uint8Array,
  change: (design: FormDesign) => void,
  loadFont: FontFileLoader | null = null,
): Promise<Uint8Array> {
  return (await DesignedFile.open(bytes, loadFont)).change(change);
}

/** A file whose form is changed step by step: it is read only once. */
export class DesignedFile {
  private constructor(
    private readonly document: PDFDocument,
    /** With all changes so far. */
    public bytes: Uint8Array,
    private readonly loadFont: FontFileLoader | null,
  ) {}

  static async open(bytes: Uint8Array, loadFont: FontFileLoader | null): Promise<DesignedFile> {
    const document = await loadPdfAsIs(bytes);
    reserveNumbers(document, bytes);
    return new DesignedFile(document, bytes, loadFont);
  }

  /** One at a time. After a failure the file has to be opened again. */
  async change(change: (design: FormDesign) => void): Promise<Uint8Array> {
    // The designer looks up the fields once, when it is made. A field added during a change is
    // therefore found by its name only from the next change on.
    const designer = new FormDesigner(this.document, () => looksSigned(this.bytes));
    change(designer);
    await designer.finish(this.loadFont);
    // Needs the complete set, so it comes after `finish`. If a step before it throws, the bytes
    // are still the former ones while the document is already half changed, and the two no longer
    // belong together.
    this.bytes = await writtenFile(this.bytes, this.document, designer.changed);
    reserveNumbers(this.document, this.bytes); // an update has an object of its own, the table of the others
    return this.bytes;
  }
}

class FormDesigner implements FormDesign {
  readonly #writer: FieldWriter;
  readonly #fields: ReadonlyMap<string, readonly FileField[]>;
  readonly #firstNew: number;
  #hasNewFonts = false;

  constructor(
    private readonly document: PDFDocument,
    /** Big files take a moment to look through. */
    private readonly isSigned: () => boolean,
  ) {
    this.#writer = new FieldWriter(document);
    this.#fields = fileFields(document);
    // Taken before the caller's change runs: with 57 as the largest number, whatever gets 58 or
    // more counts as new in `finish`.
    this.#firstNew = document.context.largestObjectNumber + 1;
  }

  get changed(): ReadonlySet<PDFRef> {
    return this.#writer.changed;
  }

  /** Draws the new fields, and notes all new objects. */
  async finish(loadFont: FontFileLoader | null): Promise<void> {
    await this.#writer.drawLooks(loadFont);
    // Only a form that was made in this change lacks fonts of its own. Without a loader, or where
    // it finds nothing, the form keeps the plain font entries that `#form` wrote.
    if (this.#hasNewFonts && this.#writer.isForKeeping) {
      const regular = await loadFont?.("LiberationSans-400.ttf");
      if (regular) embedStandardFonts(this.document, { regular }); // for other programs that fill the form in
    }
    // Comes last, because drawing and embedding can register objects too. This sweep is why `add`
    // and `duplicate` needn't note the dictionaries that they register.
    for (const [ref] of this.document.context.enumerateIndirectObjects()) {
      if (ref.objectNumber >= this.#firstNew) this.#writer.changed.add(ref);
    }
  }

  /**
   * A name that is taken is an error, except for a radio button, which joins the group of that
   * name. Other kinds become one dictionary that is field and place at once; a radio group gets a
   * dictionary of its own, with its buttons as kids.
   */
  add(field: NewField): void {
    const { kind, name, page } = field;
    const [group] = this.#fields.get(name) ?? [];
    if (group) {
      if (kind !== "radio") throw new Error(`There is a field "${name}" already`);
      this.#addRadioButton(group, field);
      return;
    }
    const entries = {
      FT: KIND_TYPES[kind],
      T: textString(name),
      Ff: flagsOfKind(kind),
      ...(KIND_TYPES[kind] === "Ch" && { Opt: FIRST_OPTIONS.map(textString) }),
    };
    const { context } = this.document;
    if (kind === "radio") {
      // Starts without kids, and `#addRadioButton` then appends the first one just as it does for
      // a group that was there before.
      const dict = context.obj({ ...entries, Kids: [] });
      const owner = context.register(dict);
      this.#listField(owner);
      this.#addRadioButton({ name, dict, owner, widgets: [] }, field);
      return;
    }
    const dict = context.obj({ ...entries, ...this.#widgetEntries(field) });
    const owner = context.register(dict);
    this.#listField(owner);
    this.#listOnPage(owner, page);
    this.#fillEmpty({ name, dict, owner, widgets: [{ dict, owner, page }] });
  }

  /**
   * Sets a new or copied field to its empty state: "Off" for buttons, an empty text for text
   * fields and choices. The type is looked up with inheritance, as it needn't stand in the field
   * itself.
   */
  #fillEmpty(field: FileField): void {
    const type = inherited(this.document, field, "FT");
    if (type === PDFName.of("Sig")) {
      // Earlier signatures stay valid with another place to sign, but not with a picture that could cover something.
      if (!this.isSigned()) this.#writer.drawAnew(field);
    } else this.#writer.fill(field, { value: type === PDFName.of("Btn") ? "Off" : "", display: "" });
  }

  /**
   * Cuts the links to a field: from the pages, from its parent or the form, and from the
   * calculation order. Names that the form doesn't have are passed over, and a parent that loses
   * its last kid stays.
   */
  remove(names: readonly string[]): void {
    const fields = names.flatMap((name) => this.#fields.get(name) ?? []);
    for (const { owner, dict, widgets } of fields) {
      for (const widget of widgets) this.#takeOffPage(widget);
      const parent = dict.lookup(PDFName.of("Parent"));
      // `lookup` gives the parent's dictionary, `get` the reference to it. Both are needed: one to
      // edit, the other to note the edited object.
      const parentRef = dict.get(PDFName.of("Parent"));
      const { form, formRef } = this.#form();
      if (parent instanceof PDFDict && parentRef instanceof PDFRef) {
        this.#replaceList(parent, parentRef, "Kids", (kid) => kid !== owner);
      } else this.#replaceList(form, formRef, "Fields", (field) => field !== owner);
      this.#replaceList(form, formRef, "CO", (field) => field !== owner);
    }
  }

  /**
   * Copies the first place of a field, so a field with several places gets a copy with one. Where
   * the page of that place isn't known, there is no copy.
   */
  duplicate(copies: ReadonlyMap<string, FieldCopy>): void {
    const { context } = this.document;
    for (const [name, { name: newName, rect }] of copies) {
      const widget = this.#fields.get(name)?.[0]?.widgets[0];
      if (!widget || widget.page === null) continue;
      const copy = widget.dict.clone(context);
      const owner = context.register(copy);
      // The copy stands directly in the form, without the parent, so what it would have inherited
      // has to be written into it. Without its own FT, for example, it would have no type.
      for (const key of ["FT", "Ff", "Opt", "DA", "Q", "MaxLen"]) {
        const value = inherited(this.document, widget, key);
        if (value) copy.set(PDFName.of(key), value);
      }
      // Without its V the copy starts empty instead of repeating what the original holds.
      for (const key of ["Parent", "V"]) copy.delete(PDFName.of(key));
      copy.set(PDFName.of("T"), textString(newName));
      copy.set(PDFName.of("Rect"), context.obj([rect.x1, rect.y1, rect.x2, rect.y2]));
      this.#listField(owner);
      if (valueAt({ dict: copy, owner }, ["AA", "C"]).value) this.#listField(owner, "CO"); // others work out only these
      this.#listOnPage(owner, widget.page);
      this.#fillEmpty({ name: newName, dict: copy, owner, widgets: [{ dict: copy, owner, page: widget.page }] });
    }
  }

  /**
   * The boxes are counted through the places of the field in order, and null leaves a place where
   * it is: with `[null, box]`, only the second of two radio buttons moves.
   */
  place(name: string, rects: readonly (Rect | null)[]): void {
    let place = 0;
    for (const field of this.#fields.get(name) ?? []) {
      let isResized = false;
      for (const widget of field.widgets) {
        // Counts on before the check for null, or a place that is skipped would shift the boxes of
        // those after it.
        const rect = rects[place++];
        if (!rect) continue;
        const before = rectOf(widget);
        isResized ||= !isSameSize(before, rect);
        this.#set(widget, "Rect", this.document.context.obj([rect.x1, rect.y1, rect.x2, rect.y2]));
      }
      if (isResized) this.#writer.drawAnew(field); // readers would stretch the letters of the former picture
    }
  }

  setHidden(name: string, isHidden: boolean): void {
    for (const field of this.#fields.get(name) ?? []) this.#writer.setHidden(field, isHidden);
  }

  /**
   * Only what is given changes. A new name or tooltip leaves the picture alone, while flags and
   * options can alter the look, so the field is drawn once after both are set.
   */
  change(name: string, { name: newName = name, tooltip, flags, options }: FieldChange): void {
    for (const field of this.#fields.get(name) ?? []) {
      if (newName !== name) this.#rename(field, newName);
      // Some readers look for it where the field is seen.
      if (tooltip !== undefined) for (const one of [field, ...field.widgets]) this.#set(one, "TU", textString(tooltip));
      if (flags) {
        // The flags may come from a parent. The result is written to the field itself, so that its
        // siblings keep theirs.
        const bits = numberIn(inherited(this.document, field, "Ff")) ?? 0;
        this.#set(field, "Ff", this.document.context.obj(withFlags(bits, flags)));
      }
      if (options) {
        this.#set(field, "Opt", this.#optionList(field, options));
        field.dict.delete(PDFName.of("I")); // the places of the former choices
      }
      if (options || flags) this.#writer.drawAnew(field);
    }
  }

  /**
   * An option can be a pair of a stored value and a shown text. One whose shown text is still in
   * the list is kept whole: from the pair "de", "Germany", the texts "Germany" and "France" give
   * the same pair and a plain "France".
   */
  #optionList(field: FileField, texts: readonly string[]): PDFArray {
    const before = inherited(this.document, field, "Opt");
    const known = before instanceof PDFArray ? before.asArray().flatMap((_, index) => before.lookup(index) ?? []) : [];
    const textOf = (option: PDFObject) => decodedText(option instanceof PDFArray ? option.lookup(1) : option);
    return this.document.context.obj(
      texts.map((text) => known.find((option) => textOf(option) === text) ?? textString(text)),
    );
  }

  #rename(field: FileField, newName: string): void {
    // Compares whole names, and comes before the first edit of the field.
    if (this.#fields.has(newName)) throw new Error(`There is a field "${newName}" already`);
    // T holds only the last part of a name: for "address.town" it is "town". The part before the
    // dot comes from the parents, which aren't touched.
    this.#set(field, "T", textString(newName.slice(newName.lastIndexOf(".") + 1)));
    this.#renameInActions(field.name, newName);
  }

  /** Totals and the locks of signatures go on with the field under its new name. */
  #renameInActions(name: string, newName: string): void {
    const fields = [...this.#fields.values()].flat();
    const renamed = renameInActions(
      fields.map(({ dict }) => dict),
      new Map([[name, newName]]),
    );
    // The renaming edits dictionaries in place, and these can lie in objects of their own. This
    // walk finds the object that holds each one at the listed keys, on the field or on its places,
    // and notes it.
    for (const holder of fields.flatMap((field) => [field, ...field.widgets])) {
      for (const path of [...SCRIPT_TRIGGERS.map((trigger) => ["AA", trigger]), ["A"], ["Lock"]]) {
        const { value, owner } = valueAt(holder, path);
        if (value instanceof PDFDict && renamed.has(value)) this.#writer.changed.add(owner);
      }
    }
  }

  #addRadioButton(group: FileField, button: NewField): void {
    const { context } = this.document;
    const { page } = button;
    const dict = context.obj({ ...this.#widgetEntries(button), Parent: group.owner });
    const owner = context.register(dict);
    const kids = group.dict.lookup(PDFName.of("Kids"));
    const before = kids instanceof PDFArray ? kids.asArray() : [];
    // A new array takes the place of the old one, so noting the group is enough, even where the
    // former array was an object of its own.
    this.#set(group, "Kids", context.obj([...before, owner]));
    this.#listOnPage(owner, page);
    // The state of a button is named after its position: the third in a group gets "3".
    this.#writer.drawToggle({ dict, owner, page }, String(before.length + 1), true);
  }

  /**
   * What a new place starts with. Signature fields get no border, colours or text style. The
   * characters "l" and "4" are the dot and the check mark in ZapfDingbats.
   */
  #widgetEntries({ kind, page, rect: { x1, y1, x2, y2 }, turn = this.#turnOf(page) }: NewField) {
    const isToggle = kind === "checkbox" || kind === "radio";
    const { node, ref } = this.document.getPage(page);
    // A page can scale its units. With a user unit of 2 the border is 0.5 wide, which is one point
    // on paper; with 1, the default width already fits.
    const userUnit = userUnitOf(node);
    return {
      ...{ Type: "Annot", Subtype: "Widget", F: PRINTED, Rect: [x1, y1, x2, y2] },
      P: ref,
      ...(kind !== "signature" && {
        ...(userUnit !== 1 && { BS: { W: 1 / userUnit } }),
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

  /**
   * The owner is the object of the file that holds the dictionary, which can be a larger one: for
   * a form that stands inside the catalog it is the catalog.
   */
  #set({ dict, owner }: Pick<FileField, "dict" | "owner">, key: string, value: PDFObject): void {
    dict.set(PDFName.of(key), value);
    this.#writer.changed.add(owner);
  }

  /**
   * Appends to the list, or begins it where the form has none.
   */
  #listField(field: PDFRef, key: "Fields" | "CO" = "Fields"): void {
    const { form, formRef } = this.#form();
    const fields = form.lookup(PDFName.of(key));
    const before = fields instanceof PDFArray ? fields.asArray() : [];
    this.#set({ dict: form, owner: formRef }, key, this.document.context.obj([...before, field]));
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
    // Annots can hold a reference or the dictionary itself, so both are compared.
    this.#replaceList(node, ref, "Annots", (entry) => entry !== owner && entry !== dict);
  }

  /**
   * Entries are compared by identity and unresolved, so the tests have to expect references. Where
   * there is no such list, nothing is changed or noted.
   */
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
    // A form without a reference of its own is part of the catalog, so its changes are noted
    // there.
    if (found instanceof PDFDict) return { form: found, formRef: entry instanceof PDFRef ? entry : root };
    const font = (BaseFont: string, more = {}) =>
      context.register(context.obj({ Type: "Font", Subtype: "Type1", BaseFont, ...more }));
    this.#hasNewFonts = true;
    // The names have to be those that the text styles use: "/Helv" for text, "/ZaDb" for check
    // boxes and radio buttons.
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
  // The last reference on the way is the holder. If a field in object 12 refers to its AA in
  // object 20, and C stands directly in that, the owner is 20; if C is itself a reference to 21,
  // it is 21. A missing key gives undefined.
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

/**
 * Compares width and height, not position. Rounding doesn't count: 0.004 more in both directions
 * makes 0.008, which is still the same size.
 */
function isSameSize(one: Rect, other: Rect): boolean {
  const difference = Math.abs(rectWidth(one) - rectWidth(other)) + Math.abs(rectHeight(one) - rectHeight(other));
  return difference < 0.01;
}

function rectOf({ dict }: FileWidget): Rect {
  // Missing numbers count as 0, so a place without a box has no size, and giving it a real one
  // counts as resizing.
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = arrayNumbers(dict.lookup(PDFName.of("Rect")));
  return { x1, y1, x2, y2 };
}
