/*
 * Reads action dictionaries into plain records that hold text, numbers and names instead of PDF
 * values. A chain is followed through the Next entries, each dictionary is read by its type, and
 * helpers for texts, field names, file specifications and destinations fill in the data. Limits on
 * text length, list length and steps bound what a document can make it produce. Entries that can't
 * be read are left out or replaced by null or a default, depending on the type.
 */
import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isNameValue, isRefValue, isStringValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import { type ObjectRef, withAncestors } from "./inheritance";

/** An action by its type (the S entry); `data` holds only what that type has. */
export interface ActionRecord {
  readonly subtype: string;
  readonly data: ActionData;
}

export interface ActionData {
  /**
   * Cut to 65,536 characters like the other texts here; a longer address arrives shortened, not
   * rejected.
   */
  readonly URI?: string;
  readonly newWindow?: false;
  readonly D?: DestinationValue | null;
  /** The text of a file specification. */
  readonly F?: string | null;
  readonly NewWindow?: boolean;
  readonly N?: string;
  /** Full names of form fields. */
  readonly Fields?: readonly string[];
  /** As an unsigned 32-bit number. */
  readonly Flags?: number;
  /** Full names of the fields to hide or show. */
  readonly T?: readonly string[];
  readonly H?: boolean;
  readonly Win?: LaunchParameters;
  readonly JS?: string;
}

export interface LaunchParameters {
  readonly F?: string;
  readonly D?: string;
  readonly O?: string;
  readonly P?: string;
}

/** A named destination by its name or its text, or a page, a fit and up to four numbers. */
export type DestinationValue = DestinationName | string | readonly DestinationMember[];
export type DestinationMember = ObjectRef | DestinationName | number | null;
export interface DestinationName {
  readonly name: string;
}

/** One step of a chain of actions; scripts that aren't reported leave a step without an action. */
export interface ActionStep {
  readonly action: ActionRecord | null;
  readonly subtype: string | null;
}

const MAX_TEXT = 65_536;
/** The most of a script's stream that is decoded; a longer one gives none. */
const MAX_SCRIPT_BYTES = 1_048_576;
const MAX_FIELD_NAMES = 1024;
const MAX_CHAIN_ACTIONS = 32;
const MAX_NEXT_ENTRIES = 32;
/**
 * Counts every value taken from the stack, including repeats and values that are no dictionary, so
 * it is larger than the limit on actions.
 */
const MAX_CHAIN_STEPS = 128;
const MAX_DESTINATION_NUMBERS = 4;
const FILE_KEYS = ["UF", "F", "Unix", "DOS", "Mac"];
const LAUNCH_KEYS = ["F", "D", "O", "P"] as const;

/** Null for an action without a type, and for a script unless `reportsScripts`. */
export function readAction(reader: PdfObjects, action: PdfDict, reportsScripts: boolean): ActionRecord | null {
  const subtype = reader.name(action.entries.get("S"));
  if (subtype === undefined || (subtype === "JavaScript" && !reportsScripts)) return null;
  return { subtype, data: actionData(reader, subtype, action) };
}

/** The actions that `first` and the Next entries start, in the order in which they run. */
export function actionChain(reader: PdfObjects, first: PdfValue | undefined, reportsScripts: boolean): ActionStep[] {
  const steps: ActionStep[] = [];
  const seen = new Set<number>();
  const waiting = [first];
  // The loop ends at whichever limit comes first, and the steps found so far are still returned.
  for (let taken = 0; waiting.length > 0 && taken < MAX_CHAIN_STEPS && steps.length < MAX_CHAIN_ACTIONS; taken++) {
    const value = waiting.pop();
    if (isRefValue(value)) {
      // Only references can lead back to an earlier action, so tracking their numbers is enough to
      // end a loop. An action that two others refer to is listed once, at its first place.
      if (seen.has(value.num)) continue;
      seen.add(value.num);
    }
    const action = reader.dict(value);
    if (!action) continue;
    const subtype = reader.name(action.entries.get("S")) ?? null;
    steps.push({ action: readAction(reader, action, reportsScripts), subtype });
    const next = action.entries.get("Next");
    // Reversed because the stack gives back the last entry first. If A has Next [B, C] and B has
    // Next D, the order is A, B, D, C: what B starts comes before C. A Next that isn't an array is
    // pushed as it is, and a missing one is dropped on the next turn.
    waiting.push(...(reader.array(next)?.slice(0, MAX_NEXT_ENTRIES).reverse() ?? [next]));
  }
  return steps;
}

function actionData(reader: PdfObjects, subtype: string, { entries }: PdfDict): ActionData {
  const entry = (key: string) => entries.get(key);
  // Only a real boolean true counts, directly or through a reference; a missing entry is false.
  const isTrue = (key: string) => reader.resolve(entry(key)) === true;
  switch (subtype) {
    case "URI": {
      const address = keptText(reader, entry("URI"));
      return address === undefined ? {} : { URI: address, newWindow: false };
    }
    case "GoTo":
      return { D: destinationOf(reader, entry("D")) };
    case "GoToR":
    case "GoToE":
      return {
        F: fileText(reader, entry("F")) ?? null,
        D: destinationOf(reader, entry("D")),
        NewWindow: isTrue("NewWindow"),
      };
    case "Named": {
      const name = reader.name(entry("N"));
      return name === undefined ? {} : { N: name };
    }
    case "SubmitForm":
      return {
        F: fileText(reader, entry("F")) ?? null,
        Fields: fieldNames(reader, entry("Fields")),
        Flags: flagsOf(reader, entry("Flags")),
      };
    case "ResetForm":
      return { Fields: fieldNames(reader, entry("Fields")), Flags: flagsOf(reader, entry("Flags")) };
    case "Hide":
      // Hiding is the default: H is false only when the entry says so.
      return { T: fieldNames(reader, entry("T")), H: reader.resolve(entry("H")) !== false };
    case "Launch": {
      const parameters = launchParameters(reader, reader.dict(entry("Win")));
      // The action's own file comes first, then the one among the Windows parameters, then null.
      const file = fileText(reader, entry("F")) ?? parameters?.F ?? null;
      return { F: file, NewWindow: isTrue("NewWindow"), ...(parameters && { Win: parameters }) };
    }
    case "JavaScript": {
      const script = scriptText(reader, entry("JS"));
      return script === undefined ? {} : { JS: script };
    }
    default:
      return {};
  }
}

function keptText(reader: PdfObjects, value: PdfValue | undefined): string | undefined {
  return reader.text(value)?.slice(0, MAX_TEXT);
}

function scriptText(reader: PdfObjects, value: PdfValue | undefined): string | undefined {
  const text = keptText(reader, value);
  // A script is either a string or a stream. An empty string is a text too, so the stream is tried
  // only when there is none.
  if (text !== undefined) return text;
  const data = reader.streamData(value, MAX_SCRIPT_BYTES);
  // Latin-1 has one byte per character, so cutting the bytes first gives at most 65,536 characters
  // without converting the rest.
  return data ? latin1Text(data.subarray(0, MAX_TEXT)) : undefined;
}

function fileText(reader: PdfObjects, value: PdfValue | undefined): string | undefined {
  const entries = reader.dict(value)?.entries;
  // A file specification is a dictionary with several spellings of the name, tried in the order of
  // the keys, or else a plain string.
  const candidates = entries ? FILE_KEYS.map((key) => entries.get(key)) : [value];
  return candidates.map((candidate) => keptText(reader, candidate)).find((text) => text !== undefined);
}

function launchParameters(reader: PdfObjects, windows: PdfDict | undefined): LaunchParameters | undefined {
  const texts = LAUNCH_KEYS.map((key) => [key, keptText(reader, windows?.entries.get(key))] as const);
  const present = texts.filter(([, text]) => text !== undefined);
  // Without a single readable text the result is undefined, so that the caller leaves out Win
  // altogether.
  return present.length > 0 ? Object.fromEntries(present) : undefined;
}

function flagsOf(reader: PdfObjects, value: PdfValue | undefined): number {
  const flags = reader.number(value);
  // The shift turns a signed value into its unsigned 32-bit form: -1 becomes 4294967295. A missing
  // or fractional number gives 0.
  return Number.isInteger(flags) ? flags! >>> 0 : 0;
}

function fieldNames(reader: PdfObjects, value: PdfValue | undefined): string[] {
  // A single field may stand without an array. If the entry is missing, the list holds one
  // undefined member, whose empty name is filtered out below.
  const fields = reader.array(value) ?? [value];
  const names = fields.slice(0, MAX_FIELD_NAMES).map((field) => fieldName(reader, field));
  // Kids that add no name of their own share their parent's full name, so duplicates are dropped;
  // the first one keeps its place.
  return [...new Set(names)].filter((name) => name !== "");
}

/** A field is named by its full name or referred to. */
function fieldName(reader: PdfObjects, value: PdfValue | undefined): string {
  const field = reader.dict(value);
  if (!field) return keptText(reader, value) ?? "";
  const names: string[] = [];
  // Passing the field's own reference ends the climb if a Parent entry leads back to it.
  for (const { entries } of withAncestors(reader, field, isRefValue(value) ? value : undefined)) {
    const name = keptText(reader, entries.get("T"));
    // Ancestors come after the field, so each name goes in front: "city" below "address" gives
    // "address.city". Nodes without a T entry add nothing.
    if (name !== undefined) names.unshift(name);
  }
  return names.join(".").slice(0, MAX_TEXT);
}

function destinationOf(reader: PdfObjects, value: PdfValue | undefined): DestinationValue | null {
  const destination = reader.resolve(value);
  if (isNameValue(destination)) return { name: destination.name.slice(0, MAX_TEXT) };
  if (isStringValue(destination)) return keptText(reader, destination) ?? null;
  if (!Array.isArray(destination)) return null;
  // [12 0 R /XYZ 0 792 null] becomes object 12, the name XYZ, then 0, 792 and null. Unreadable
  // members turn into null instead of being dropped, because the meaning of a number depends on
  // its place.
  const [page, fit, ...numbers] = destination;
  const fitName = reader.name(fit);
  return [
    isRefValue(page) ? { num: page.num, gen: page.gen } : (reader.number(page) ?? null),
    fitName === undefined ? null : { name: fitName },
    ...numbers.slice(0, MAX_DESTINATION_NUMBERS).map((number) => reader.number(number) ?? null),
  ];
}
