/*
 * Turns the renderer's record of one form widget into the description that the viewer works with,
 * filling in from the file's own objects what that record lacks. `describeWidget` reads those
 * facts once and hands them to the helpers that work out values, options, states and appearance
 * slots. Without a reader of objects the same path runs on the renderer's data alone.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { parseRefId } from "@quorvel/pdf/files/page-readers/inheritance";
import { type FieldFacts, readWidgetFacts } from "@quorvel/pdf/files/page-readers/widgetFacts";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { AppearanceSlots } from "../../widget-looks/icon-looks/appearanceSlots";
import { canDrawIcons, needAppearancesSet } from "../../widget-looks/icon-looks/iconValues";
import { readWidgetLook } from "../../widget-looks/icon-looks/readWidgetLook";
import type { WidgetLook } from "../../widget-looks/widgetLook";
import type { AnnotationData } from "../renderer/rendererLibrary";
import { buttonFaceOf, entryFaceOf, toggleFaceOf } from "./faces";
import { isPushButton } from "./pageObjects";
import { widgetActions } from "./widgetActions";
import type { WidgetDocument } from "./widgetDocument";
import type { FieldType, PageWidget, WidgetOption, WidgetValue } from "./widgetRecords";

const FIELD_TYPES: readonly FieldType[] = ["Tx", "Btn", "Ch", "Sig"];
const OFF = "Off";
const MAX_TOOLTIP = 200;
const NOWHERE: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

export async function describeWidget(
  document: WidgetDocument,
  page: number,
  objects: PdfObjects | null,
  widget: AnnotationData,
): Promise<PageWidget> {
  // With no reader, or an id that gives no reference, `facts` and `looks` stay null, and each use
  // below has to allow for that.
  const ref = objects && parseRefId(widget.id);
  const facts = ref && readWidgetFacts(objects, ref, document.reportScripts);
  const looks = ref && readWidgetLook(objects, ref);
  const { fieldName = "", annotationFlags = 0, fieldFlags = 0, alternativeText } = widget;
  const fieldType = FIELD_TYPES.find((type) => type === widget.fieldType) ?? null;
  // A missing rectangle compares as undefined >= 4, which is false, so it ends up at `NOWHERE`
  // like one that is too short.
  const rect = widget.rect?.length >= 4 ? rectFromArray(widget.rect) : NOWHERE;
  const isPush = isPushButton(widget);
  const isToggle = fieldType === "Btn" && !isPush;
  const canDerive = isPush && document.file.derivation !== null;
  const slots = appearanceSlots(widget, fieldType, objects, looks, canDerive);
  const fontSize = widget.defaultAppearanceData?.fontSize ?? 0;
  const maxLength = widget.maxLen ?? 0;
  // What the file says is chosen goes before the renderer's value. The two are compared as strings
  // below, which makes a list of one equal to plain text: String(["a"]) is "a".
  const chosen = chosenValues(widget, facts);
  // The renderer reads the place of the choice: programs that write it draw the picture, too.
  const isVouchedFor = facts?.hasChoicePlaces === true && String(widgetValue(widget.fieldValue)) === String(chosen);
  // Later spreads win, so `toggleStates` has to stay below `value`, `defaultValue` and `options`,
  // which it may replace. Spreading false adds nothing, which leaves a property out altogether.
  // The tooltip is cut by code points, so that no surrogate pair is split.
  return {
    id: widget.id || `${page}:${fieldName}:${rect.x1},${rect.y1}`,
    page,
    fieldName,
    fieldType,
    rect,
    fieldFlags,
    annotationFlags,
    value: chosen ?? widgetValue(widget.fieldValue),
    defaultValue: widgetValue(widget.defaultFieldValue),
    options: (widget.options ?? []).map(optionOf),
    appearanceStates: [],
    ...(isToggle && toggleStates(widget, facts)),
    maxLength: maxLength > 0 ? maxLength : null,
    alignment: widget.textAlignment === 1 || widget.textAlignment === 2 ? widget.textAlignment : 0,
    fontSize: fontSize > 0 ? fontSize : null,
    rotation: writtenRotation(widget.rotation),
    ...(alternativeText && { tooltip: [...alternativeText].slice(0, MAX_TOOLTIP).join("") }),
    actions: await widgetActions(document, widget, facts),
    ...(fieldType === "Tx" && slots.normal && { shownText: (widget.textContent ?? []).join("\n") }),
    ...(widget.combo && slots.normal && !isVouchedFor && { shownText: "" }),
    ...(Object.keys(slots).length > 0 && { appearance: slots }),
    ...(isPush && { buttonFace: buttonFaceOf(widget, facts, slots.normal === true) }),
    ...(isToggle && { toggleFace: toggleFaceOf(widget, facts) }),
    ...((fieldType === "Tx" || fieldType === "Ch") && { entryFace: entryFaceOf(widget) }),
  };
}

/**
 * Lists keep just their strings, while a lone number or boolean becomes text. Anything else counts
 * as no value.
 */
function widgetValue(value: unknown): WidgetValue {
  if (Array.isArray(value)) return value.filter((member) => typeof member === "string");
  if (typeof value === "string") return value;
  return typeof value === "number" || typeof value === "boolean" ? String(value) : null;
}

/** Some programs write the text that people see in place of the value. */
function chosenValues({ options = [] }: AnnotationData, facts: FieldFacts | null): string[] | null {
  // A match by value goes before one by display text. With the option { value: "1", display: "One"
  // }, the text "One" gives "1"; text that fits no option is kept as it is.
  const known = options.map(optionOf);
  const optionFor = (text: string) =>
    known.find(({ value }) => value === text) ?? known.find(({ display }) => display === text);
  // Null means that the file names no choices and lets the caller fall back on the renderer's
  // value. An empty list is kept, as nothing being chosen.
  return facts?.choices?.map((text) => optionFor(text)?.value ?? text) ?? null;
}

/**
 * Either text stands in for the other when one is missing.
 */
function optionOf({ exportValue, displayValue }: NonNullable<AnnotationData["options"]>[number]): WidgetOption {
  return { value: exportValue ?? displayValue ?? "", display: displayValue ?? exportValue ?? "" };
}

/** A check box or radio button whose field lists export values is known by them, and by the names of its states. */
function toggleStates(widget: AnnotationData, facts: FieldFacts | null): Partial<PageWidget> {
  // Without both lists the renderer's one name for the "on" state has to do, which is in a
  // different property for radio buttons than for check boxes.
  if (!facts?.buttonOptions || !facts.stateNames) {
    const on = widget.radioButton ? widget.buttonValue : widget.exportValue;
    return { appearanceStates: typeof on === "string" && on !== OFF ? [OFF, on] : [OFF] };
  }
  const { buttonOptions, kidIndex, stateNames, stateValue, stateDefault } = facts;
  const on = stateNames.find((name) => name !== OFF);
  // A widget that is no kid can only own a lone option; with several, the index -1 finds nothing
  // and the export value is left out. For the options "a" and "b", `kidIndex` 1 gives "b".
  const exportValue =
    buttonOptions.length === 1 && kidIndex === null ? buttonOptions[0] : buttonOptions[kidIndex ?? -1];
  return {
    appearanceStates: on === undefined ? [OFF] : [OFF, on],
    options: buttonOptions.map((text) => ({ value: text, display: text })),
    ...(exportValue !== undefined && { exportValue }),
    value: stateValue ?? OFF,
    defaultValue: stateDefault ?? OFF,
  };
}

function appearanceSlots(
  { hasAppearance }: AnnotationData,
  fieldType: FieldType | null,
  objects: PdfObjects | null,
  looks: WidgetLook | null,
  canDerive: boolean,
): AppearanceSlots {
  // When the form asks for new appearances, the stored picture of a text or choice field may not
  // fit its value, so it gets no normal slot. Buttons keep theirs.
  const isStale = (fieldType === "Tx" || fieldType === "Ch") && objects !== null && needAppearancesSet(objects);
  // If the file's looks couldn't be read, the renderer's word is enough; otherwise both must
  // report an appearance.
  const hasNormal = hasAppearance === true && (looks?.hasAppearance ?? true) && fieldType !== null && !isStale;
  const normal = hasNormal && ({ normal: true } as const);
  if (!canDerive || !looks || !objects) return { ...normal };
  const hasIcons = canDrawIcons(objects);
  // A rollover or down look with a stream of its own counts in any case, one that has just an icon
  // only where icons can be drawn.
  return {
    ...normal,
    ...((looks.rollover || (looks.rolloverIcon && hasIcons)) && { rollover: true }),
    ...((looks.down || (looks.downIcon && hasIcons)) && { down: true }),
    ...(looks.icon && hasIcons && { icon: true }),
  };
}
