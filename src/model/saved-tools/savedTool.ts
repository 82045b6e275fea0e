import type { CountShape } from "@quorvel/annotations/model/data-records/countStyle";
import { PRECISION_CHOICES } from "@quorvel/annotations/model/reviewData";
import { isPlainObject } from "@quorvel/core/plainObject";
import { isLabelUnitChoice, type LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import {
  type NumberingCounter,
  type NumberingSettings,
  readCounter,
  readNumbering,
} from "../count-numbering/numbering";
import { type Refusal, refuse } from "../refusal";
import { type ControlsSymbol, controlsSymbols } from "../tool-registry/controlsSymbols";
import { countShapes } from "../tool-registry/styleChoices";
import { isToolKind, type ToolKind } from "../tool-registry/toolRegistry";
import { definedMembers, readChoice, readNumber, readText, readTrimmed } from "./readMembers";
import { readSavedInputs, type SavedInputs } from "./savedInputs";
import { readLinkTarget, type SavedToolLink } from "./toolLinks";
import { cleanScaleText, MAX_SIZE_FACTOR, MIN_SIZE_FACTOR } from "./toolScales";
import { readToolStyle, type ToolStyle } from "./toolStyle";

/** A tool of the tool chest. It stands in people's storage and tool files as it is. */
export interface SavedTool {
  readonly id: string;
  readonly name: string;
  /** The name of its tool set. */
  readonly set: string;
  readonly tool: ToolKind;
  readonly subject: string;
  readonly layer: string;
  readonly style: ToolStyle;
  /** Whether it places its shape, or only draws with its style and settings. */
  readonly mode?: "drawing" | "properties";
  /** The markups that it places, as XFDF. */
  readonly shape?: string;
  readonly sequence?: NumberingSettings;
  /** Only beside a `sequence`. */
  readonly counter?: NumberingCounter;
  /** The scale that it measures with, as text. */
  readonly scale?: string;
  /** The size of its copies; 1 when absent. */
  readonly sizeScale?: number;
  readonly link?: SavedToolLink;
  readonly symbol?: ControlsSymbol;
  readonly columns?: readonly PresetColumn[];
  readonly countShape?: CountShape;
  readonly countCode?: string;
  readonly measure?: MeasureChoice;
  /** Of a tool without a shape, which tells them itself. */
  readonly inputs?: SavedInputs;
}

/** A value that new markups get in a column of the markup list. */
export interface PresetColumn {
  readonly name: string;
  readonly value?: string;
  /** The kind of column that is made where it is missing; text when absent. */
  readonly type?: PresetColumnKind;
}

const presetColumnKinds = ["number", "checkmark", "date"] as const;
export type PresetColumnKind = (typeof presetColumnKinds)[number];

export interface MeasureChoice {
  readonly units: LabelUnitChoice;
  /** Decimal places, a step below 1, or a fraction's denominator. */
  readonly precision: number;
  /** Set when a person or a saved tool chose the units. */
  readonly unitsChosen?: boolean;
}

export const MAX_TOOL_NAME = 80;
const MAX_SET_NAME = 60;
const MAX_SUBJECT = 120;
const MAX_LAYER = 60;
const MAX_SHAPE = 1_300_000;
const MAX_COLUMNS = 12;
const MAX_COLUMN_NAME = 80;
const MAX_COLUMN_VALUE = 200;
const MAX_SHOWN_KIND = 60;

let createdIds = 0;

export function newSavedToolId(): string {
  createdIds += 1;
  const random = Math.floor(Math.random() * 36 ** 5);
  return ["ts", Date.now().toString(36), createdIds.toString(36), random.toString(36).padStart(5, "0")].join("-");
}

/**
 * Cleans the record of one tool. A tool without a name, a known kind or a colour is refused; the reason tells it
 * by its place in the list, which counts from 0.
 */
export function readSavedTool(
  record: unknown,
  index: number,
): { readonly ok: true; readonly tool: SavedTool } | Refusal {
  const place = `Tool ${index + 1}`;
  if (!isPlainObject(record)) return refuse(`${place} is not an object.`);
  const name = readTrimmed(record.name, MAX_TOOL_NAME);
  if (!name) return refuse(`${place} has no name.`);
  const label = `${place} "${name}"`;
  const { tool } = record;
  if (!isToolKind(tool)) {
    return refuse(`${label} uses an unknown tool "${readText(tool, MAX_SHOWN_KIND) ?? ""}".`);
  }
  if (!isPlainObject(record.style)) return refuse(`${label} has no style.`);
  const style = readToolStyle(record.style);
  if (!style) return refuse(`${label} has a colour that is not #rrggbb.`);

  const sequence = readNumbering(record.sequence) ?? undefined;
  const saved = definedMembers<SavedTool>({
    id: (typeof record.id === "string" && record.id) || newSavedToolId(),
    name,
    set: readTrimmed(record.set, MAX_SET_NAME) ?? "My tools",
    tool,
    subject: readText(record.subject, MAX_SUBJECT) ?? "",
    layer: readTrimmed(record.layer, MAX_LAYER) ?? "Markups",
    style,
    mode: readChoice(record.mode, ["drawing", "properties"] as const),
    shape: readShape(record.shape),
    sequence,
    counter: sequence && (readCounter(record.counter) ?? undefined),
    scale: cleanScaleText(record.scale),
    sizeScale: readSizeScale(record.sizeScale),
    link: readLinkTarget(record.link) ?? undefined,
    symbol: readChoice(record.symbol, controlsSymbols),
    columns: readColumns(record.columns),
    countShape: readChoice(record.countShape, countShapes),
    countCode: readCountCode(record.countCode),
    measure: readMeasure(record.measure),
    inputs: readSavedInputs(record.inputs),
  });
  return { ok: true, tool: saved };
}

function readShape(value: unknown): string | undefined {
  return typeof value === "string" && value.length <= MAX_SHAPE && value.includes("<xfdf") ? value : undefined;
}

function readSizeScale(value: unknown): number | undefined {
  if (typeof value !== "number" || value <= 0) return undefined;
  const factor = readNumber(value, MIN_SIZE_FACTOR, MAX_SIZE_FACTOR);
  return factor === 1 ? undefined : factor;
}

function readColumns(value: unknown): PresetColumn[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const columns = new Map<string, PresetColumn>();
  for (const entry of value) {
    const name = isPlainObject(entry) && readTrimmed(entry.name, MAX_COLUMN_NAME);
    if (!name || columns.has(name.toLowerCase())) continue;
    const value = readText(entry.value, MAX_COLUMN_VALUE);
    columns.set(name.toLowerCase(), definedMembers({ name, value, type: readChoice(entry.type, presetColumnKinds) }));
    if (columns.size === MAX_COLUMNS) break;
  }
  return columns.size > 0 ? [...columns.values()] : undefined;
}

function readCountCode(value: unknown): string | undefined {
  return typeof value === "string" && /^[\p{L}\p{N}]{1,3}$/u.test(value) ? value : undefined;
}

function readMeasure(value: unknown): MeasureChoice | undefined {
  if (!isPlainObject(value)) return undefined;
  const { units, precision } = value;
  return {
    units: isLabelUnitChoice(units) ? units : "both",
    precision: readPrecisionNumber(precision),
    unitsChosen: true,
  };
}

/** What a drawing's file tells of its units; null when it can't be read. */
export function readDrawingUnits(value: unknown): MeasureChoice | null {
  if (!isPlainObject(value) || !isLabelUnitChoice(value.units)) return null;
  const { units, precision, unitsChosen } = value;
  return { units, precision: readPrecisionNumber(precision), unitsChosen: unitsChosen === true };
}

function readPrecisionNumber(value: unknown): number {
  if (typeof value === "number" && PRECISION_CHOICES.includes(value)) return value;
  return Math.round(readNumber(value, 0, 64) ?? 2);
}
