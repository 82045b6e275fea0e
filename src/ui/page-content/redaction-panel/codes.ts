import { keptSetting } from "@app/model/keptSetting";

/** Short labels that are printed on redacted places, as people keep them for themselves. */

export const REDACTION_CODE_LIMITS = { count: 24, length: 40 } as const;
export const DEFAULT_REDACTION_CODES: readonly string[] = ["Exempt", "Personal data", "Commercial", "Security"];

/** One line of text; null when nothing is left. */
export function cleanRedactionCode(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const line = value.replace(/[\p{Cc}\u2028\u2029\s]+/gu, " ").trim();
  return line.slice(0, REDACTION_CODE_LIMITS.length).trim() || null;
}

/** Each code once, whatever its case. */
export function cleanRedactionCodes(value: unknown): string[] {
  const codes = new Map<string, string>();
  for (const item of Array.isArray(value) ? value : []) {
    const code = cleanRedactionCode(item);
    if (code && !codes.has(code.toLowerCase())) codes.set(code.toLowerCase(), code);
  }
  return [...codes.values()].slice(0, REDACTION_CODE_LIMITS.count);
}

const kept = keptSetting("quorvel.redactionCodes", (stored) =>
  stored ? cleanRedactionCodes(stored) : DEFAULT_REDACTION_CODES,
);

export const loadRedactionCodes = kept.get;

/** Gives the list as it was stored. */
export function saveRedactionCodes(codes: readonly string[]): readonly string[] {
  const cleaned = cleanRedactionCodes(codes);
  kept.set(cleaned);
  return cleaned;
}
