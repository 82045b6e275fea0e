import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { DYNAMIC_STAMP_KEY } from "../dataKeys";
import type { MarkupData } from "../markupRecord";
import { replaceControlCharacters } from "../reviewData";

export const DYNAMIC_STAMP_LIMITS = {
  lines: 8,
  /** Characters of one line, and of the texts below. */
  line: 120,
  template: 400,
  status: 40,
  value: 120,
  /** Entries of `values`. */
  values: 12,
} as const;

const FRAMES = ["single", "double", "dashed", "none"] as const;

// Types, not interfaces, fit into a markup's data.
export type FilledStamp = {
  readonly template: string;
  readonly status: string;
  /** The filled-in lines, as they are shown. */
  readonly lines: readonly string[];
  readonly frame: (typeof FRAMES)[number];
  /** What the fields of the template (name, date, page and so on) were filled with. */
  readonly values: { readonly [field: string]: string };
};

export function readDynamicStamp(data: MarkupData): FilledStamp | null {
  const stored = data[DYNAMIC_STAMP_KEY];
  if (!isPlainObject(stored)) return null;
  const template = readText(stored.template, DYNAMIC_STAMP_LIMITS.template, true);
  const status = readText(stored.status, DYNAMIC_STAMP_LIMITS.status);
  const lines = readLines(stored.lines);
  if (template === null || status === null || !lines) return null;
  const frame = FRAMES.find((name) => name === stored.frame) ?? "single";
  return { template, status, lines, frame, values: readValues(stored.values) };
}

/** A placed stamp with other values in its fields, and with another status where one is given. */
export function refilledStamp(
  stamp: FilledStamp,
  newValues: FilledStamp["values"],
  newStatus = stamp.status,
): FilledStamp {
  const values = { ...stamp.values, ...newValues };
  const status = cleanStampText(newStatus, DYNAMIC_STAMP_LIMITS.status) || stamp.status;
  return { ...stamp, status, values, lines: linesWithStatus(stamp.template, values, status) };
}

/** The data of a markup that comes to another page, counted from 0: a stamp that names its sheet names the new one. */
export function dataOnPage(data: MarkupData, page: PageIndex): MarkupData {
  const stamp = readDynamicStamp(data);
  if (!stamp || stamp.values.page === undefined) return data;
  return { ...data, [DYNAMIC_STAMP_KEY]: refilledStamp(stamp, { page: String(page + 1) }) };
}

export const STAMP_FIELD = /\{([a-z]+)\}/g;

/** The lines of a stamp with this status; at least the status itself. */
export function linesWithStatus(template: string, values: FilledStamp["values"], status: string): string[] {
  const lines = fillStampTemplate(template, { ...values, status })
    .split("\n")
    .map((line) => cleanStampText(line, DYNAMIC_STAMP_LIMITS.line))
    .filter((line) => line)
    .slice(0, DYNAMIC_STAMP_LIMITS.lines);
  return lines.length > 0 ? lines : [status];
}

/** Fills in the fields that have a value; any other braces stay as typed. */
function fillStampTemplate(template: string, values: FilledStamp["values"]): string {
  return template.replace(STAMP_FIELD, (typed, field: string) =>
    Object.hasOwn(values, field) ? cleanStampText(values[field], DYNAMIC_STAMP_LIMITS.line) : typed,
  );
}

/** The form that every text of a stamp has, typed or stored. */
export function cleanStampText(text: string, maxLength: number, keepLineBreaks = false): string {
  const plain = replaceControlCharacters(text, " ", keepLineBreaks ? "\n" : "");
  return plain.replace(/[<>]/g, "").trim().slice(0, maxLength);
}

/** Null for what is no text. */
function readText(value: unknown, maxLength: number, keepLineBreaks = false): string | null {
  return typeof value === "string" ? cleanStampText(value, maxLength, keepLineBreaks) : null;
}

function readLines(value: unknown): string[] | null {
  if (!Array.isArray(value)) return null;
  const shown: readonly unknown[] = value.slice(0, DYNAMIC_STAMP_LIMITS.lines);
  const lines = shown.map((line) => readText(line, DYNAMIC_STAMP_LIMITS.line)).filter((line) => line !== null);
  return lines.length > 0 && lines.length === shown.length ? lines : null;
}

function readValues(value: unknown): FilledStamp["values"] {
  if (!isPlainObject(value)) return {};
  const entries = Object.entries(value).slice(0, DYNAMIC_STAMP_LIMITS.values);
  return Object.fromEntries(
    entries.flatMap(([field, entry]) => {
      const text = readText(entry, DYNAMIC_STAMP_LIMITS.value);
      return text !== null && /^[a-z]{1,12}$/.test(field) ? [[field, text]] : [];
    }),
  );
}
