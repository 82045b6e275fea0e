import { Emitter } from "@quorvel/core/events/emitter";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import { hasUnknownFormat, numberOf, valueFormat, withDecimalPoint } from "./displayFormat";
import { newFieldNames } from "./formDesign";
import {
  chosenOf,
  type FieldValue,
  type FormField,
  fieldOf,
  isFillable,
  isPressed,
  isSameValue,
  isToggle,
  listOf,
  OFF,
  onStateOf,
  withWidget,
} from "./formField";

/** What a form is read from: an open drawing, or the pages of one that are there already. */
export type PageAccess = Pick<PdfDocument, "pageCount" | "widgets" | "calculationOrder"> &
  Partial<Pick<PdfDocument, "fieldPages">>;

/** Asked before a field's action does something beyond the drawing; false refuses it, and the person was told. */
export interface FormActionPolicy {
  submitForm(): boolean;
  launch(): boolean;
}

/** Works out a field's value from those of others; null when there is no number. */
export type FieldCalculator = (fieldValue: (name: string) => unknown) => number | null;

interface FormEvents {
  /** The form was designed. By their former names, those that fields have now. */
  designed: ReadonlyMap<string, string>;
  /** The name of a field whose value or places changed. */
  "field-changed": string;
  /** A person has filled in a field, letter by letter. Comes after the changes that it brought. */
  "filled-in": { readonly name: string; readonly before: FieldValue };
}

/** Where pages that were read at first stand now; null for one that is gone. */
export type CurrentPage = (page: number) => number | null;

/** Bits of an annotation's flags: hidden, and not on the screen. */
export const NOT_SHOWN = 2 | 32;

/** Sums of decimals end in stray digits beyond these. */
const DIGITS = 12;

/** The form of a drawing: its fields, with what was typed since the file was read. */
export class FormModel {
  readonly events = new Emitter<FormEvents>({
    onListenerError: (error) => console.error("A listener of the form failed:", error),
  });
  readonly #fields = new Map<string, FormField>();
  /** Those of a page stand together, in its order. */
  readonly #widgets = new Map<string, PageWidget>();
  /** As the document has them that was opened, with its pictures of them. */
  readonly #read = new Map<string, PageWidget>();
  #isDesigned = false;
  readonly #calculators = new Map<string, FieldCalculator>();
  /** By the names of fields those that are all empty while it is hidden. */
  readonly #hiding = new Map<string, readonly string[]>();
  /** Whether such a field is hidden, since it last changed. */
  #hidden = new Map<string, boolean>();
  /** What people typed or chose, and what was calculated from it. */
  #changed = new Set<string>();
  #order: readonly string[] = [];
  /** Why a field keeps what it holds, whoever would change it; null where it doesn't. Told by whoever knows the signatures. */
  lockOf: (name: string) => string | null = () => null;

  private constructor(readonly policy: FormActionPolicy) {}

  static async fromPageAccess(
    document: PageAccess,
    { policy }: { readonly policy: FormActionPolicy },
  ): Promise<FormModel> {
    const model = new FormModel(policy);
    const pages = document.fieldPages
      ? ((await document.fieldPages()) ?? [])
      : Array.from({ length: document.pageCount }, (_, page) => page);
    for (const page of pages) model.addWidgets(await document.widgets(page));
    model.#order = await document.calculationOrder().catch(() => []);
    return model;
  }

  /** In the order of the pages. */
  get fields(): readonly FormField[] {
    return [...this.#fields.values()];
  }

  /** The places that people fill in, sign or press, in the order in which the pages have them. */
  get tabOrder(): readonly PageWidget[] {
    const isReached = ({ fieldName, annotationFlags }: PageWidget) => {
      const field = this.#fields.get(fieldName);
      return field !== undefined && (isFillable(field) || isPressed(field)) && (annotationFlags & NOT_SHOWN) === 0;
    };
    return [...this.#widgets.values()].filter(isReached).sort((a, b) => a.page - b.page);
  }

  field(name: string): FormField | null {
    return this.#fields.get(name) ?? null;
  }

  /** All places, those of a page in its order. */
  get widgets(): readonly PageWidget[] {
    return [...this.#widgets.values()];
  }

  /** Takes in what a page shows: fields that the form itself doesn't list, and places that have moved. */
  addWidgets(widgets: readonly PageWidget[]): void {
    for (const widget of widgets) {
      if (this.#isDesigned && this.#read.has(widget.id)) continue; // it may have been changed since, or deleted
      this.#read.set(widget.id, widget);
      this.#add(widget);
    }
  }

  /** The form has other places from now on. What fields hold stays with them, whatever they are called. */
  redesign(widgets: readonly PageWidget[]): void {
    this.#isDesigned = true;
    const didFit = this.oldTotals.length === 0;
    const renamed = newFieldNames(this.widgets, widgets);
    const before = new Map(this.fields.flatMap((field) => field.widgets.map(({ id }) => [id, field] as const)));
    const gone = this.fields.filter((field) => field.widgets.length === 0);
    this.#fields.clear();
    this.#widgets.clear();
    for (const field of gone) this.#fields.set(field.name, field);
    for (const widget of widgets) this.#add(widget);
    for (const field of this.fields) {
      const former = field.widgets.map(({ id }) => before.get(id)).find(Boolean);
      if (!former) continue;
      const { value, stored, initial } = former;
      this.#fields.set(field.name, { ...field, value, stored, initial });
    }
    const nameNow = (name: string) => renamed.get(name) ?? name;
    this.#order = this.#order.map(nameNow);
    this.#changed = new Set([...this.#changed].map(nameNow));
    this.#hidden = new Map(Array.from(this.#hidden, ([name, isHidden]) => [nameNow(name), isHidden]));
    for (const rules of [this.#calculators, this.#hiding]) rules.clear(); // they name the fields as they were called
    this.events.emit("designed", renamed); // which brings the calculators back
    if (didFit && this.oldTotals.length > 0) this.calculateTotals(); // fields that they add up have come or gone
  }

  /** Whether the picture of a place still is the right one that came with the document. */
  hasPicture(id: string): boolean {
    const [read, now] = [this.#read.get(id), this.#widgets.get(id)];
    if (!read || !now || ((read.annotationFlags | now.annotationFlags) & NOT_SHOWN) !== 0) return false;
    const { rect, options, fieldFlags } = read;
    const isSameBox = (["x1", "y1", "x2", "y2"] as const).every((side) => rect[side] === now.rect[side]);
    const isSameLook = options === now.options && fieldFlags === now.fieldFlags;
    return !this.#isDesigned || (isSameBox && (isSameLook || !now.entryFace));
  }

  /** Whether the opened document shows a field there that was taken away since, or changed. */
  isPictureLeft(id: string): boolean {
    return this.#read.has(id) && !this.hasPicture(id);
  }

  #add(widget: PageWidget): void {
    const known = this.#fields.get(widget.fieldName);
    const field = known ? withWidget(known, widget) : fieldOf(widget);
    if (!field) return;
    this.#fields.set(field.name, field);
    this.#widgets.set(widget.id, widget);
  }

  /** Pages were moved, added or removed. */
  movePages(placeOf: CurrentPage): void {
    for (const [id, widget] of this.#widgets) {
      const page = placeOf(widget.page);
      if (page === null) this.#widgets.delete(id);
      else this.#widgets.set(id, { ...widget, page });
    }
    for (const [name, field] of this.#fields) {
      this.#fields.set(name, { ...field, widgets: field.widgets.flatMap(({ id }) => this.#widgets.get(id) ?? []) });
    }
  }

  /** Places of pages that are there again. */
  putBack(widgets: readonly PageWidget[]): void {
    for (const widget of widgets) if (!this.#widgets.has(widget.id)) this.#add(widget);
  }

  /** As the field shows it: a number with its separators, the text of a choice. Null for a field that there isn't. */
  displayValue(name: string): string | null {
    const field = this.#fields.get(name);
    if (!field) return null;
    const texts = chosenOf(field).map((value) =>
      isToggle(field)
        ? (field.widgets.find((widget) => onStateOf(widget) === value)?.exportValue ?? value)
        : (field.options.find((option) => option.value === value)?.display ?? value),
    );
    return field.type === "text" ? valueFormat(field).show(texts.join("")) : texts.join(", ");
  }

  /** What the number fields show, each text with the same number as `withDecimalPoint` writes it. */
  get shownNumbers(): ReadonlyMap<string, string> {
    const numbers = new Map<string, string>();
    for (const field of this.fields) {
      const shown = field.type === "text" && this.displayValue(field.name);
      const number = shown && withDecimalPoint(field, shown);
      if (!shown || !number) continue;
      // "1,135" in two fields can be two numbers: nobody can tell which is meant.
      numbers.set(shown, (numbers.get(shown) ?? number) === number ? number : "");
    }
    return numbers;
  }

  /** The value of a text field or dropdown as people change it. */
  typedText(name: string): string {
    const field = this.#fields.get(name);
    if (field?.type === "dropdown") return this.displayValue(name) ?? "";
    return field ? valueFormat(field).toTyped(listOf(field.value).join("")) : "";
  }

  /** What a text stands for that somebody types into such a field. */
  typedValue(name: string, text: string): FieldValue {
    const field = this.#fields.get(name);
    if (field?.type === "dropdown") return field.options.find(({ display }) => display === text)?.value ?? text;
    return field ? valueFormat(field).toValue(text) : null;
  }

  /** What a text field takes, where it holds something else: a sentence for the person who types. */
  faultOf(name: string): string | null {
    const field = this.#fields.get(name);
    return field?.type === "text" ? valueFormat(field).fault(listOf(field.value).join("")) : null;
  }

  /** What all fields hold, as far as we know how they show it. */
  get answers(): ReadonlyMap<string, { readonly value: FieldValue; readonly display: string }> {
    const known = this.fields.filter((field) => !isPressed(field) && !hasUnknownFormat(field));
    return new Map(known.map(({ name, value }) => [name, { value, display: this.displayValue(name) ?? "" }]));
  }

  /** What a person types into a text field or dropdown, letter by letter. */
  typeText(name: string, text: string): boolean {
    return this.setValue(name, this.typedValue(name, text));
  }

  /** False where nothing changes, and where people can't change it. */
  setValue(name: string, value: FieldValue): boolean {
    const field = this.#fields.get(name);
    if (!field || !isFillable(field) || this.lockOf(name) || isSameValue(field, field.value, value)) return false;
    this.#put(field, value);
    this.calculate();
    this.events.emit("filled-in", { name, before: field.value });
    return true;
  }

  /** A click on a check box or radio button. */
  toggle(name: string, widgetId: string): boolean {
    const field = this.#fields.get(name);
    const widget = field?.widgets.find(({ id }) => id === widgetId);
    if (!field || !widget || !isToggle(field)) return false;
    const on = onStateOf(widget);
    const isOn = field.value === on;
    return this.setValue(name, isOn && field.type === "checkbox" ? OFF : on);
  }

  setCalculator(name: string, calculator: FieldCalculator): void {
    this.#calculators.set(name, calculator);
  }

  /** The field is hidden while these are all empty. */
  setHiding(name: string, empty: readonly string[]): void {
    this.#hiding.set(name, empty);
  }

  /** Whether it is shown once others are filled in. */
  canAppear(name: string): boolean {
    return this.#hiding.has(name);
  }

  /** Whether a field was hidden or shown by what others hold; null where the file still tells. */
  hiddenNow(name: string): boolean | null {
    return this.#hidden.get(name) ?? null;
  }

  /** Whether nobody sees a field at this place. */
  isHidden({ fieldName, annotationFlags }: Pick<PageWidget, "fieldName" | "annotationFlags">): boolean {
    return this.hiddenNow(fieldName) ?? (annotationFlags & NOT_SHOWN) !== 0;
  }

  /** The fields whose scripts we don't understand: they keep their values whatever is typed. */
  get uncalculated(): readonly string[] {
    return this.fields.filter(({ name, actions }) => actions.C && !this.#calculators.has(name)).map(({ name }) => name);
  }

  /** Works all fields out, once something was typed: to open a drawing must change nothing in it. */
  calculate(): void {
    if (this.#changed.size === 0) return;
    this.calculateTotals();
    this.#hideAndShow();
  }

  #hideAndShow(): void {
    for (const [name, others] of this.#hiding) {
      const isHidden = others.every((other) => listOf(this.#fields.get(other)?.value ?? null).length === 0);
      const places = this.#fields.get(name)?.widgets ?? [];
      const wasHidden =
        this.#hidden.get(name) ?? places.every(({ annotationFlags }) => (annotationFlags & NOT_SHOWN) !== 0);
      if (isHidden === wasHidden || this.lockOf(name)) continue;
      this.#hidden.set(name, isHidden);
      this.events.emit("field-changed", name);
    }
  }

  /** Totals that don't fit the numbers that they are made of: another program has changed those. */
  get oldTotals(): readonly string[] {
    const unclear = new Set<string>();
    return this.#totals.flatMap((field) => {
      const value = this.#newTotal(field, unclear);
      return value && chosenOf(field).length > 0 && valueFormat(field).show(value) !== this.displayValue(field.name)
        ? [field.name]
        : [];
    });
  }

  /** Also where nobody has typed anything yet. */
  calculateTotals(): void {
    const unclear = new Set<string>();
    for (const { name } of this.#totals) {
      if (this.lockOf(name)) continue;
      const field = this.#fields.get(name)!;
      const value = this.#newTotal(field, unclear);
      if (value !== null) this.#put(field, value);
    }
  }

  get #totals(): readonly FormField[] {
    const inOrder = this.#order.filter((name) => this.#calculators.has(name));
    return [...new Set([...inOrder, ...this.#calculators.keys()])].flatMap((name) => this.#fields.get(name) ?? []);
  }

  /**
   * Null where the field holds it already. `unclear` are the totals before it that can't be worked out, as something that they
   * are made of is no number: it is told when this is another.
   */
  #newTotal(field: FormField, unclear: Set<string>): string | null {
    const read = new Set<string>();
    const calculated = this.#calculators.get(field.name)?.((other) => {
      read.add(other);
      return this.#valueForTotals(other);
    });
    if (calculated === undefined) return null;
    const isUnclear = [...read].some((other) => this.faultOf(other) || unclear.has(other));
    if (isUnclear) unclear.add(field.name);
    const result = isUnclear ? null : calculated;
    // A total that can't be worked out any more must not go on standing there.
    const value = result === null ? "" : String(Number(result.toPrecision(DIGITS)));
    const isSame =
      isSameValue(field, field.value, value) ||
      (value !== "" && numberOf(listOf(field.value).join("")) === Number(value));
    return isSame ? null : value;
  }

  /** A number as calculators read it, where the field holds one. */
  #valueForTotals(name: string): FieldValue {
    const field = this.#fields.get(name);
    const value = field?.value ?? null;
    return field?.type === "text" && typeof value === "string" && numberOf(value) === null
      ? valueFormat(field).toValue(value)
      : value;
  }

  /** Puts back what was typed before. Fields that aren't there any more are left out. */
  restore(values: Iterable<readonly [name: string, value: FieldValue]>): void {
    for (const [name, value] of values) {
      const field = this.#fields.get(name);
      if (field && !isSameValue(field, field.value, value)) this.#put(field, value);
    }
    if (this.#changed.size > 0) this.#hideAndShow();
  }

  /** Gives fields what the form starts with; all of them without a list. Tells of those that are locked, and keep theirs. */
  reset(names: readonly string[] = [...this.#fields.keys()]): readonly string[] {
    const changing = names.flatMap((name) => {
      const field = this.#fields.get(name);
      return field && isFillable(field) && !isSameValue(field, field.value, field.initial) ? [field] : [];
    });
    const [locked, free] = [true, false].map((isLocked) =>
      changing.filter(({ name }) => (this.lockOf(name) !== null) === isLocked),
    );
    for (const field of free) this.#put(field, field.initial);
    this.calculate();
    return locked.map(({ name }) => name);
  }

  #put(field: FormField, value: FieldValue): void {
    this.#changed.add(field.name);
    this.#fields.set(field.name, { ...field, value });
    this.events.emit("field-changed", field.name);
  }
}
