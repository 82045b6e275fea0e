import { newId } from "@quorvel/annotations/model/markupRecord";
import type { PageGeometry, PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { transformVector } from "@quorvel/core/geometry/matrix";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { moveRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { renameInScript } from "@quorvel/editing/pages/sequence/apply-plan/renameInScript";
import type { FieldType, PageWidget, WidgetActions } from "@quorvel/viewer/document/widgets/widgetRecords";
import { type FieldFlag, fieldFlagBits } from "../fieldFlags";
import { type FieldKind, fieldOf, OFF } from "./formField";

/** Kinds of fields that people draw. */
export type DrawnKind = Exclude<FieldKind, "button">;

export interface NewField {
  readonly kind: DrawnKind;
  /** A radio button joins the group that has this name already. */
  readonly name: string;
  readonly page: PageIndex;
  readonly rect: Rect;
  /** How far what stands in it is turned on the page; without one as far as the page. */
  readonly turn?: PageRotation;
}

export interface FieldCopy {
  readonly name: string;
  readonly rect: Rect;
}

/** What is absent stays. */
export interface FieldChange {
  /** The full one, see `newFieldName`. */
  readonly name?: string;
  readonly tooltip?: string;
  readonly flags?: Readonly<Partial<Record<FieldFlag, boolean>>>;
  /** The texts that people see. Choices that were there keep the values that stand for them. */
  readonly options?: readonly string[];
}

/** How a form is designed. People see it at once, and the file gets the same changes behind that. */
export interface FormDesign {
  add(field: NewField): void;
  remove(names: readonly string[]): void;
  /** The copies, by the names of the fields, are fields of their own with the same look and choices. */
  duplicate(copies: ReadonlyMap<string, FieldCopy>): void;
  /** Gives the places of a field other boxes, in the order in which the form has them. */
  place(name: string, rects: readonly (Rect | null)[]): void;
  /** Takes a field off the sheet, or brings it back. */
  setHidden(name: string, isHidden: boolean): void;
  change(name: string, change: FieldChange): void;
}

export const KIND_NAMES: Readonly<Record<DrawnKind, string>> = {
  text: "Text",
  checkbox: "Check box",
  radio: "Choice",
  dropdown: "Dropdown",
  list: "List",
  signature: "Signature",
};
export const KIND_TYPES: Readonly<Record<DrawnKind, FieldType>> = {
  ...{ text: "Tx", checkbox: "Btn", radio: "Btn", dropdown: "Ch", list: "Ch", signature: "Sig" },
};
const KIND_FLAGS: Readonly<Partial<Record<DrawnKind, readonly FieldFlag[]>>> = {
  radio: ["radio", "noToggleToOff"],
  dropdown: ["combo"],
};
export const FIRST_OPTIONS = ["Option 1", "Option 2"];
/** Flags of an annotation. */
export const PRINTED = 4;
export const HIDDEN = 2;
/** In points of paper. */
const COPY_STEP = 12;

export function flagsOfKind(kind: DrawnKind): number {
  return fieldFlagBits(KIND_FLAGS[kind] ?? []);
}

export function withFlags(bits: number, flags: NonNullable<FieldChange["flags"]>): number {
  return Object.entries(flags).reduce((all, [flag, isSet]) => {
    const bit = fieldFlagBits([flag]);
    return isSet ? all | bit : all & ~bit;
  }, bits);
}

/** Where the copy of a field goes: a little right of and below it. */
export function boxOfCopy(rect: Rect, { toPage }: ReaderSpace): Rect {
  const { x, y } = transformVector(toPage, { x: COPY_STEP, y: -COPY_STEP });
  return moveRect(rect, x, y);
}

export function freeFieldName(stem: string, taken: ReadonlySet<string>): string {
  let number = 1;
  while (taken.has(`${stem} ${number}`)) number++;
  return `${stem} ${number}`;
}

/** The full name that a field gets from what a person types. Throws a sentence where it can't have that. */
export function newFieldName(name: string, wanted: string, fields: ReadonlySet<string>, former: ReadonlySet<string>) {
  const group = name.slice(0, name.lastIndexOf(".") + 1);
  const own = wanted.startsWith(group) ? wanted.slice(group.length) : wanted;
  const newName = group + own;
  if (newName === name) return name;
  if (!own.trim()) throw new Error("A field needs a name");
  if (own.includes(".")) throw new Error("The name of a field can't have a dot");
  if (fields.has(newName)) throw new Error(`There is a field "${newName}" already`);
  if (former.has(newName)) throw new Error(`Another field was called "${newName}" before: choose a new name`);
  return newName;
}

/** By the names that fields had before a change those that they have after it. */
export function newFieldNames(
  before: readonly PageWidget[],
  after: readonly PageWidget[],
): ReadonlyMap<string, string> {
  const names = new Map(before.map(({ id, fieldName }) => [id, fieldName]));
  return new Map(
    after.flatMap(({ id, fieldName }) => {
      const former = names.get(id);
      return former === undefined || former === fieldName ? [] : [[former, fieldName] as const];
    }),
  );
}

/** The places of a form while it is designed. Each change makes new records, so that the former ones can come back. */
export class DesignedWidgets implements FormDesign {
  widgets: readonly PageWidget[];

  constructor(
    widgets: readonly PageWidget[],
    private readonly pageAt: (page: PageIndex) => Pick<PageGeometry, "rotation" | "userUnit">,
  ) {
    this.widgets = widgets;
  }

  add({ kind, name, page, rect, turn = this.pageAt(page).rotation }: NewField): void {
    const group = this.widgets.filter(({ fieldName }) => fieldName === name);
    const isToggle = KIND_TYPES[kind] === "Btn";
    const on = kind === "radio" ? String(group.length + 1) : "Yes";
    const face = {
      background: "#ffffff",
      border: "#000000",
      text: "#000000",
      borderWidth: 1 / this.pageAt(page).userUnit,
    };
    const made: PageWidget = {
      ...{ id: newWidgetId(), page, rect, fieldName: name, fieldType: KIND_TYPES[kind] },
      ...{ fieldFlags: flagsOfKind(kind), annotationFlags: PRINTED, rotation: turn },
      ...{
        value: isToggle ? OFF : null,
        defaultValue: null,
        maxLength: null,
        alignment: 0,
        fontSize: null,
        actions: {},
      },
      options: KIND_TYPES[kind] === "Ch" ? optionsOf(FIRST_OPTIONS) : [],
      appearanceStates: isToggle ? [OFF, on] : [],
      ...(isToggle && { toggleFace: { ...face, caption: null, valueEntry: false, sameLooks: false } }),
      ...((kind === "text" || KIND_TYPES[kind] === "Ch") && { entryFace: { ...face, font: "Helv" } }),
    };
    this.widgets = [...this.widgets, made];
  }

  remove(names: readonly string[]): void {
    this.widgets = this.widgets.filter(({ fieldName }) => !names.includes(fieldName));
  }

  duplicate(copies: ReadonlyMap<string, FieldCopy>): void {
    const made = Array.from(copies, ([name, copy]): PageWidget | null => {
      const widget = this.widgets.find(({ fieldName }) => fieldName === name);
      if (!widget) return null;
      const value = widget.fieldType === "Btn" ? OFF : null;
      return { ...widget, id: newWidgetId(), fieldName: copy.name, rect: copy.rect, value };
    });
    this.widgets = [...this.widgets, ...made.filter((widget) => widget !== null)];
  }

  place(name: string, rects: readonly (Rect | null)[]): void {
    let place = 0;
    this.#each(name, (widget) => ({ ...widget, rect: rects[place++] ?? widget.rect }));
  }

  setHidden(name: string, isHidden: boolean): void {
    this.#each(name, (widget) => {
      const { annotationFlags: flags } = widget;
      return { ...widget, annotationFlags: isHidden ? flags | HIDDEN : flags & ~HIDDEN };
    });
  }

  change(name: string, { name: newName = name, tooltip, flags, options }: FieldChange): void {
    this.#each(name, (widget) => ({
      ...widget,
      fieldName: newName,
      ...(tooltip !== undefined && { tooltip }),
      ...(flags && { fieldFlags: withFlags(widget.fieldFlags, flags) }),
      ...(options && { options: optionsOf(options, widget.options) }),
    }));
    if (newName === name) return;
    this.widgets = this.widgets.map((widget) => {
      const actions = renamedActions(widget.actions, name, newName);
      return actions === widget.actions ? widget : { ...widget, actions };
    });
  }

  #each(name: string, change: (widget: PageWidget) => PageWidget): void {
    this.widgets = this.widgets.map((widget) => (widget.fieldName === name ? change(widget) : widget));
  }
}

/** Whether a field can be copied: the buttons of a group belong together. */
export function canDuplicate(widget: PageWidget): boolean {
  return fieldOf(widget)?.type !== "radio";
}

function newWidgetId(): string {
  return `new-${newId()}`;
}

function optionsOf(texts: readonly string[], known: PageWidget["options"] = []): PageWidget["options"] {
  return texts.map((text) => known.find(({ display }) => display === text) ?? { value: text, display: text });
}

/** Totals go on adding up the field, and buttons go on clearing and hiding it. */
function renamedActions(actions: WidgetActions, name: string, newName: string): WidgetActions {
  const names = new Map([[name, newName]]);
  const entries = Object.entries(actions).map(([trigger, list]) => {
    const renamed = list.map((action) => {
      const { JS, Fields, T } = action.data;
      const script = (trigger === "C" || trigger === "V") && JS ? renameInScript(JS, names) : JS;
      const [fields, hidden] = [Fields, T].map((named) => named?.map((one) => names.get(one) ?? one));
      const isSame = script === JS && String(fields) === String(Fields) && String(hidden) === String(T);
      if (isSame) return action;
      return { ...action, data: { ...action.data, JS: script, Fields: fields, T: hidden } };
    });
    return [trigger, renamed.some((action, index) => action !== list[index]) ? renamed : list] as const;
  });
  const isSame = entries.every(([trigger, list]) => list === actions[trigger as keyof WidgetActions]);
  return isSame ? actions : Object.fromEntries(entries);
}
