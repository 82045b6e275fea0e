/*
 * Turns the loosely shaped entries of a PDF action into one typed record that callers can switch
 * on. `fieldActionOf` chooses by subtype, looks entries up under several spellings and passes them
 * through small readers that replace unusable values with an empty text, an empty list, 0 or null.
 * Page destinations go through `gotoActionOf`, which can also be called by itself. Where an
 * essential value is missing, the result is an unknown action instead of an error.
 */
import type { PagePlace } from "@quorvel/core/links/linkRecord";
import { isPlainObject } from "@quorvel/core/plainObject";

const DESTINATION_KINDS = ["XYZ", "Fit", "FitH", "FitV", "FitR", "FitB", "FitBH", "FitBV"] as const;

/**
 * Derived from the list, so a kind added there also needs a case in `placeOf`, whose switch has no
 * default.
 */
export type DestinationKind = (typeof DESTINATION_KINDS)[number];

export interface GotoAction {
  readonly type: "goto";
  /** Counted from 0. */
  readonly page: number;
  /**
   * Also "Fit" when the destination names no kind or one that isn't in the list.
   */
  readonly fit: DestinationKind;
  /** Only for kinds that name a place on the page. */
  readonly at?: PagePlace;
}

export interface UnknownAction {
  readonly type: "unknown";
  readonly subtype: string;
}

/** What a form field or its widget does. */
export type FieldAction =
  | GotoAction
  | { readonly type: "uri"; readonly uri: string }
  | { readonly type: "named"; readonly name: string }
  | {
      readonly type: "submit-form";
      readonly url: string;
      /**
       * Trimmed, without blanks or repeats, in the order of their first appearance.
       */
      readonly fields: readonly string[];
      /** The flags of the PDF action, unsigned. */
      readonly flags: number;
    }
  | { readonly type: "reset-form"; readonly fields: readonly string[]; readonly exclude: boolean }
  | { readonly type: "hide"; readonly targets: readonly string[]; readonly hide: boolean }
  | { readonly type: "launch"; readonly file: string }
  | { readonly type: "javascript"; readonly script: string }
  | UnknownAction;

/** An action as it was read from a PDF; its entries may have any form. */
export interface RawAction {
  readonly subtype?: unknown;
  readonly data?: unknown;
}

type Entries = { readonly [key: string]: unknown };

export function fieldActionOf({ subtype, data }: RawAction): FieldAction {
  const entries = isPlainObject(data) ? data : {};
  switch (subtype) {
    case "GoTo":
      return gotoActionOf(entries);
    case "URI": {
      // The first entry with a value decides, whatever its type: a number under "URI" makes the
      // action unknown even if "url" holds a text.
      const uri = firstOf(entries, "URI", "uri", "url");
      return typeof uri === "string" ? { type: "uri", uri } : unknownAction(subtype);
    }
    case "Named": {
      const name = firstOf(entries, "N", "name", "action");
      return typeof name === "string" && name !== "" ? { type: "named", name } : unknownAction(subtype);
    }
    case "SubmitForm": {
      const url = fileText(firstOf(entries, "F", "url", "URL"));
      return { type: "submit-form", url, fields: fieldsOf(entries), flags: flagsOf(entries) };
    }
    case "ResetForm": {
      const { exclude } = entries;
      // A boolean of its own wins over the flags. Otherwise the lowest bit counts: flags of 3
      // exclude the listed fields, flags of 2 don't.
      const excludes = typeof exclude === "boolean" ? exclude : (flagsOf(entries) & 1) === 1;
      return { type: "reset-form", fields: fieldsOf(entries), exclude: excludes };
    }
    case "Hide": {
      const hide = firstOf(entries, "H", "hide");
      const targets = nameList(firstOf(entries, "T", "targets", "fields"));
      // Hiding is the default, so a missing entry hides; just false or the text "false" shows the
      // targets.
      return { type: "hide", targets, hide: hide !== false && hide !== "false" };
    }
    case "Launch":
      return { type: "launch", file: fileText(firstOf(entries, "F", "file", "Win")) };
    case "JavaScript": {
      const script = firstOf(entries, "JS", "script", "javascript");
      return { type: "javascript", script: typeof script === "string" ? script : "" };
    }
    default:
      return unknownAction(subtype);
  }
}

function unknownAction(subtype: unknown): UnknownAction {
  return { type: "unknown", subtype: typeof subtype === "string" ? subtype : "" };
}

/** The first of the entries that has a value. */
function firstOf(entries: Entries, ...keys: readonly string[]): unknown {
  // Empty texts, 0 and false count as values; a Hide action relies on this for an "H" of false.
  return keys.map((key) => entries[key]).find((value) => value !== undefined && value !== null);
}

/** A file specification is a text or a record of texts for different systems. */
function fileText(value: unknown): string {
  if (typeof value === "string") return value;
  if (!isPlainObject(value)) return "";
  // Unlike in `firstOf`, a value that is no text is passed over here and the next key is tried.
  const texts = ["UF", "F", "Unix", "DOS", "Mac", "url", "file"].map((key) => value[key]);
  return texts.find((text) => typeof text === "string") ?? "";
}

function fieldsOf(entries: Entries): string[] {
  return nameList(firstOf(entries, "Fields", "fields"));
}

function nameList(value: unknown): string[] {
  const items: readonly unknown[] =
    typeof value === "string" ? value.split(",") : Array.isArray(value) ? value : [value];
  // "a, b,,a" gives a and b. A missing value arrives as a list of one undefined, which is dropped
  // here and leaves an empty list.
  const names = items.map((item) => textOrName(item)?.trim()).filter((name) => name !== undefined && name !== "");
  return [...new Set(names)] as string[];
}

/** A text, or the `name` of a record that stands for a PDF name or a field. */
function textOrName(value: unknown): string | null {
  const text = isPlainObject(value) ? value.name : value;
  return typeof text === "string" ? text : null;
}

function flagsOf(entries: Entries): number {
  const value = firstOf(entries, "Flags", "flags");
  // The shift makes the flags unsigned 32-bit: -1 becomes 4294967295. Below, it also turns the NaN
  // of an unreadable text into 0.
  if (typeof value === "number") return value >>> 0;
  return typeof value === "string" ? Number.parseInt(value, 10) >>> 0 : 0;
}

/** Where a GoTo action leads; its entries may stand by themselves or in a destination list. */
export function gotoActionOf(data: unknown): GotoAction | UnknownAction {
  const entries = isPlainObject(data) ? data : {};
  const destination = firstOf(entries, "D", "dest");
  const [first, second, ...rest]: readonly unknown[] = Array.isArray(destination) ? destination : [];
  // An entry of its own goes before the list and may be a text, while a list's first item must be
  // a number.
  const page = numberOf(firstOf(entries, "page", "Page") ?? (typeof first === "number" ? first : null));
  // `currentLink` passes the result of `indexOf`, so a page that isn't in the document arrives as
  // -1 and ends here.
  if (page === null || page < 0 || !Number.isInteger(page)) return unknownAction("GoTo");
  const name = textOrName(firstOf(entries, "fit", "Fit") ?? second);
  const fit = DESTINATION_KINDS.find((kind) => kind === name) ?? "Fit";
  const args = entries.args ?? rest;
  // Unreadable arguments become null instead of being dropped, since their position tells what
  // they mean.
  const at = placeOf(fit, Array.isArray(args) ? args.map(numberOf) : []);
  return { type: "goto", page, fit, ...(at && { at }) };
}

/** Null for what is neither a finite number nor the text of one. */
function numberOf(value: unknown): number | null {
  // A blank text is left as it is and so refused; `Number` would make it 0, which is a valid page.
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : null;
}

function placeOf(fit: DestinationKind, args: readonly (number | null)[]): PagePlace | null {
  const [a = null, b = null, c = null, d = null] = args;
  switch (fit) {
    case "XYZ":
      return { x: a, y: b, zoom: c !== null && c > 0 ? c : null };
    case "FitH":
    case "FitBH":
      return { x: null, y: a, zoom: null };
    case "FitV":
    case "FitBV":
      return { x: a, y: null, zoom: null };
    case "FitR":
      // The arguments are left, bottom, right and top, in either order of the corners: 10, 20, 5,
      // 40 gives the upper left corner x 5, y 40.
      return { x: pick(Math.min, a, c), y: pick(Math.max, b, d), zoom: null };
    case "Fit":
    case "FitB":
      return null;
  }
}

function pick(choose: (a: number, b: number) => number, a: number | null, b: number | null): number | null {
  // With one side missing the other is taken, as `Math.min` would count null as 0.
  return a === null || b === null ? (a ?? b) : choose(a, b);
}
