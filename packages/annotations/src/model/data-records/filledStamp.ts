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
