import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";
import { nearestValue, type ObjectRef, withAncestors } from "./inheritance";
import { type ActionRecord, actionChain } from "./pdfActions";

/** What the renderer doesn't tell of a form field's widget. */
export interface FieldFacts {
  readonly hasActivation: boolean;
  /** The type of the first action, also of a script that isn't reported. */
  readonly activationSubtype: string | null;
  readonly activation: readonly ActionRecord[];
  /** By trigger key: K, F, V, C, U, D, E, X, Fo, Bl, PO, PC, PV, PI. */
  readonly additional: ReadonlyMap<string, readonly ActionRecord[]>;
  /** What the field of a list holds. Programs that fill it in may leave the places of former choices beside it. */
  readonly choices: readonly string[] | null;
  readonly hasChoicePlaces: boolean;
  /** The export values of a button field's widgets. */
  readonly buttonOptions: readonly string[] | null;
  /** The widget's place among its button field's widgets. */
  readonly kidIndex: number | null;
  readonly stateNames: readonly string[] | null;
  readonly stateValue: string | null;
  readonly stateDefault: string | null;
  readonly caption: string | null;
  readonly rolloverCaption: string | null;
  readonly downCaption: string | null;
  readonly hasValueEntry: boolean;
  /** The looks of the off and the on state are one object. */
  readonly sameOnOffLook: boolean;
}

const TRIGGER_KEYS = ["K", "F", "V", "C", "U", "D", "E", "X", "Fo", "Bl", "PO", "PC", "PV", "PI"];
const MAX_BUTTON_OPTIONS = 4096;
const MAX_CHOICES = 4096;
const MAX_KIDS = 65_536;
const MAX_STATES = 64;
const MAX_CAPTION_READ = 1024;
const MAX_CAPTION = 256;

/** Null when the widget isn't a dictionary. */
export function readWidgetFacts(reader: PdfObjects, ref: ObjectRef, reportsScripts: boolean): FieldFacts | null {
  const widget = reader.dict(reader.get(ref.num));
  if (!widget) return null;
  const isField = widget.entries.has("T") || widget.entries.has("FT");
  const field = (isField ? undefined : reader.dict(widget.entries.get("Parent"))) ?? widget;
  const nodes = [...withAncestors(reader, widget, ref)];
  const type = reader.name(nearestValue(nodes, "FT"));
  const isButton = type === "Btn";
  const activation = reader.dict(widget.entries.get("A"));
  const steps = activation ? actionChain(reader, widget.entries.get("A"), reportsScripts) : [];
  const looks = normalLooks(reader, widget);
  const captions = reader.dict(widget.entries.get("MK"))?.entries;
  return {
    hasActivation: activation !== undefined || widget.entries.has("Dest"),
    activationSubtype: steps[0]?.subtype ?? null,
    activation: steps.flatMap(({ action }) => action ?? []),
    additional: additionalActions(reader, [widget, field], reportsScripts),
    choices: type === "Ch" ? chosenTexts(reader, nearestValue(nodes, "V")) : null,
    hasChoicePlaces: widget.entries.has("I"),
    buttonOptions: isButton ? optionTexts(reader, nearestValue(nodes, "Opt")) : null,
    kidIndex: isButton && field !== widget ? kidIndex(reader, field, ref) : null,
    stateNames: looks ? [...looks.keys()].slice(0, MAX_STATES) : null,
    stateValue: reader.name(nearestValue(nodes, "V")) ?? null,
    stateDefault: reader.name(nearestValue(nodes, "DV")) ?? null,
    caption: cleanCaption(reader, captions?.get("CA")),
    rolloverCaption: cleanCaption(reader, captions?.get("RC")),
    downCaption: cleanCaption(reader, captions?.get("AC")),
    hasValueEntry: nodes.some(({ entries }) => entries.has("V")),
    sameOnOffLook: looks !== undefined && hasSameLooks(looks),
  };
}

function additionalActions(
  reader: PdfObjects,
  holders: readonly PdfDict[],
  reportsScripts: boolean,
): Map<string, ActionRecord[]> {
  const triggers = holders.map(({ entries }) => reader.dict(entries.get("AA"))).filter(isDictValue);
  const found = new Map<string, ActionRecord[]>();
  for (const key of TRIGGER_KEYS) {
    const steps = actionChain(reader, nearestValue(triggers, key), reportsScripts);
    const actions = steps.flatMap(({ action }) => action ?? []);
    if (actions.length > 0) found.set(key, actions);
  }
  return found;
}

function chosenTexts(reader: PdfObjects, value: PdfValue | undefined): string[] | null {
  const texts = (reader.array(value) ?? [value]).slice(0, MAX_CHOICES).map((one) => reader.text(one));
  return texts.every((text) => text !== null) ? texts : null;
}

/** An option is a text or a pair of an export value and the text shown. */
function optionTexts(reader: PdfObjects, value: PdfValue | undefined): string[] | null {
  const options = reader.array(value)?.slice(0, MAX_BUTTON_OPTIONS);
  return options?.map((option) => reader.text(reader.array(option)?.[0] ?? option) ?? "") ?? null;
}

function kidIndex(reader: PdfObjects, field: PdfDict, widget: ObjectRef): number | null {
  const kids = reader.array(field.entries.get("Kids"))?.slice(0, MAX_KIDS) ?? [];
  const index = kids.findIndex((kid) => isRefValue(kid) && kid.num === widget.num);
  return index < 0 ? null : index;
}

/** The normal appearances by state; a widget with a single appearance has no states. */
function normalLooks(reader: PdfObjects, widget: PdfDict): Map<string, PdfValue> | undefined {
  const normal = reader.dict(reader.dict(widget.entries.get("AP"))?.entries.get("N"));
  return normal && !normal.stream ? normal.entries : undefined;
}

function hasSameLooks(looks: ReadonlyMap<string, PdfValue>): boolean {
  const off = looks.get("Off");
  const on = [...looks].find(([state]) => state !== "Off")?.[1];
  return isRefValue(off) && isRefValue(on) && off.num === on.num && off.gen === on.gen;
}

/** One line without control characters and marks that turn the direction of the text around it. */
function cleanCaption(reader: PdfObjects, value: PdfValue | undefined): string | null {
  const text = reader.text(value)?.slice(0, MAX_CAPTION_READ) ?? "";
  const line = text.replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069\s]+/gu, " ").trim();
  return [...line].slice(0, MAX_CAPTION).join("") || null;
}
