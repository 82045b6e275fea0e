import type {
  PageWidget,
  WidgetActions,
  WidgetOption,
  WidgetValue,
} from "@quorvel/viewer/document/widgets/widgetRecords";
import { type FieldFlag, hasFieldFlag } from "../fieldFlags";

export type FieldKind = "text" | "checkbox" | "radio" | "dropdown" | "list" | "button" | "signature";

/** Of check boxes and radio buttons the name of the state that is on, or "Off". */
export type FieldValue = WidgetValue;

/** A field of a form with all the places that show it. */
export interface FormField {
  /** The full name: those of the groups that it is in, and its own, joined by dots. */
  readonly name: string;
  readonly type: FieldKind;
  readonly value: FieldValue;
  /** What the file has, and what a reset puts back. */
  readonly stored: FieldValue;
  readonly initial: FieldValue;
  readonly flags: number;
  readonly options: readonly WidgetOption[];
  readonly maxLength: number | null;
  readonly widgets: readonly PageWidget[];
  readonly actions: WidgetActions;
}

export const OFF = "Off";
/** The state that is on where the file names none. */
const USUAL_ON = "Yes";

export function isToggle({ type }: Pick<FormField, "type">): boolean {
  return type === "checkbox" || type === "radio";
}

export function hasFlag({ flags }: Pick<FormField, "flags">, flag: FieldFlag): boolean {
  return hasFieldFlag(flags, flag);
}

/** Whether it is there to be clicked: it holds nothing that people type or choose. */
export function isPressed({ type }: Pick<FormField, "type">): boolean {
  return type === "button" || type === "signature";
}

/** Whether people may change it. */
export function isFillable(field: Pick<FormField, "flags" | "type">): boolean {
  return !isPressed(field) && !hasFlag(field, "readOnly");
}

/** The name of the state in which a check box or radio button is on. */
export function onStateOf({ appearanceStates }: Pick<PageWidget, "appearanceStates">): string {
  return appearanceStates.find((state) => state !== OFF) ?? USUAL_ON;
}

/** Null for a widget that belongs to no field that we know. */
export function fieldOf(widget: PageWidget): FormField | null {
  const type = kindOf(widget);
  if (!type) return null;
  const { fieldName: name, fieldFlags: flags, value, defaultValue, options, maxLength, actions } = widget;
  const initial = { value, stored: value, initial: defaultValue };
  return { name, type, ...initial, flags, options, maxLength, widgets: [widget], actions };
}

/** The field with one more place, which may know what the others don't. */
export function withWidget(field: FormField, widget: PageWidget): FormField {
  if (field.widgets.some(({ id }) => id === widget.id)) {
    return { ...field, widgets: field.widgets.map((known) => (known.id === widget.id ? widget : known)) };
  }
  const { value } = widget;
  const isOn = isToggle(field) && field.stored === field.value && value !== null && value !== OFF;
  return {
    ...field,
    ...(isOn && { value, stored: value }),
    widgets: [...field.widgets, widget],
    actions: { ...widget.actions, ...field.actions },
  };
}

function kindOf({ fieldType, fieldFlags }: PageWidget): FieldKind | null {
  switch (fieldType) {
    case "Tx":
      return "text";
    case "Ch":
      return hasFieldFlag(fieldFlags, "combo") ? "dropdown" : "list";
    case "Sig":
      return "signature";
    case "Btn":
      if (hasFieldFlag(fieldFlags, "pushbutton")) return "button";
      return hasFieldFlag(fieldFlags, "radio") ? "radio" : "checkbox";
    default:
      return null;
  }
}

export function isSameValue(field: Pick<FormField, "type">, a: FieldValue, b: FieldValue): boolean {
  const [first, second] = [a, b].map((value) => chosenOf({ type: field.type, value }));
  return first.length === second.length && first.every((text, index) => text === second[index]);
}

/** The chosen or typed values; none for an empty one. */
export function listOf(value: FieldValue): readonly string[] {
  if (value === null || value === "") return [];
  return typeof value === "string" ? [value] : value;
}

/** As `listOf`, and none for a check box or radio button that is off. In other fields "Off" is a text like any other. */
export function chosenOf({ type, value }: Pick<FormField, "type" | "value">): readonly string[] {
  return isToggle({ type }) && value === OFF ? [] : listOf(value);
}
