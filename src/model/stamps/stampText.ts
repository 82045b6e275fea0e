import {
  cleanStampText,
  DYNAMIC_STAMP_LIMITS,
  type FilledStamp,
} from "@quorvel/annotations/model/data-records/filledStamp";

/** The fields that a stamp's template may hold in braces. */
export const STAMP_FIELDS = ["status", "name", "date", "time", "datetime", "page"] as const;

export const MAX_STAMP_LINES = DYNAMIC_STAMP_LIMITS.lines;

/** What a placed stamp may hold, and two texts that it doesn't keep. */
export const STAMP_TEXT_LIMITS = { ...DYNAMIC_STAMP_LIMITS, label: 40, pattern: 30 } as const;

const FIELD = /\{([a-z]+)\}/g;

/** Fills in the fields that have a value; any other braces stay as typed. */
export function fillStampTemplate(template: string, values: { readonly [field: string]: string }): string {
  return template.replace(FIELD, (typed, field: string) =>
    Object.hasOwn(values, field) ? cleanStampText(values[field], STAMP_TEXT_LIMITS.line) : typed,
  );
}

export function stampLines(template: string, values: { readonly [field: string]: string }): string[] {
  const lines = fillStampTemplate(template, values).split("\n");
  return lines
    .map((line) => cleanStampText(line, STAMP_TEXT_LIMITS.line))
    .filter((line) => line)
    .slice(0, MAX_STAMP_LINES);
}

/** The lines of a stamp with this status; at least the status itself. */
export function linesWithStatus(template: string, values: FilledStamp["values"], status: string): string[] {
  const lines = stampLines(template, { ...values, status });
  return lines.length > 0 ? lines : [status];
}

/** A placed stamp with another status. */
export function restatusStamp(stamp: FilledStamp, status: string): FilledStamp {
  const next = cleanStampText(status, STAMP_TEXT_LIMITS.status) || stamp.status;
  return { ...stamp, status: next, lines: linesWithStatus(stamp.template, stamp.values, next) };
}

/** The template's lines as long as they may get when the dates are filled in. */
export function widestTemplateLines(template: string): string[] {
  const fields: readonly string[] = STAMP_FIELDS;
  const filled = template.replace(FIELD, (typed, field: string) =>
    fields.includes(field) ? "00/00/0000 00:00" : typed,
  );
  return filled
    .split("\n")
    .filter((line) => line.trim())
    .slice(0, MAX_STAMP_LINES);
}
