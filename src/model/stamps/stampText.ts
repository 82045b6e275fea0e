import { DYNAMIC_STAMP_LIMITS, STAMP_FIELD } from "@quorvel/annotations/model/data-records/filledStamp";

/** The fields that a stamp's template may hold in braces. */
export const STAMP_FIELDS = ["status", "name", "date", "time", "datetime", "page"] as const;

export const MAX_STAMP_LINES = DYNAMIC_STAMP_LIMITS.lines;

/** What a placed stamp may hold, and two texts that it doesn't keep. */
export const STAMP_TEXT_LIMITS = { ...DYNAMIC_STAMP_LIMITS, label: 40, pattern: 30 } as const;

/** The template's lines as long as they may get when the dates are filled in. */
export function widestTemplateLines(template: string): string[] {
  const fields: readonly string[] = STAMP_FIELDS;
  const filled = template.replace(STAMP_FIELD, (typed, field: string) =>
    fields.includes(field) ? "00/00/0000 00:00" : typed,
  );
  return filled
    .split("\n")
    .filter((line) => line.trim())
    .slice(0, MAX_STAMP_LINES);
}
