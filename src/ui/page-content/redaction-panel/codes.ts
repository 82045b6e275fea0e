import { keptSetting } from "@app/model/keptSetting";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";

/** Short labels that are printed on redacted places, as people keep them for themselves. */

export const REDACTION_CODE_LIMITS = { count: 24, length: 40 } as const;
const USUAL_CODES: readonly string[] = ["Exempt", "Personal data", "Commercial", "Security"];

/** One line of text; null when nothing is left. */
export function cleanRedactionCode(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const line = value.replace(/[\p{Cc}\u2028\u2029\s]+/gu, " ").trim();
  return line.slice(0, REDACTION_CODE_LIMITS.length).trim() || null;
}

/** Each code once, whatever its case. The usual ones where nothing is stored. */
export function cleanRedactionCodes(value: unknown): readonly string[] {
  if (!value) return USUAL_CODES;
  const codes = new Map<string, string>();
  for (const item of Array.isArray(value) ? value : []) {
    const code = cleanRedactionCode(item);
    if (code && !codes.has(code.toLowerCase())) codes.set(code.toLowerCase(), code);
  }
  return [...codes.values()].slice(0, REDACTION_CODE_LIMITS.count);
}

const kept = keptSetting("quorvel.redactionCodes", cleanRedactionCodes);

const store = new Store<{ readonly codes: readonly string[] }>({ codes: kept.get() });

kept.onSetElsewhere((codes) => store.set({ codes }));

export function useRedactionCodes(): readonly string[] {
  return useStore(store, ({ codes }) => codes);
}

export function saveRedactionCodes(codes: readonly string[]): void {
  const cleaned = cleanRedactionCodes(codes);
  store.set({ codes: cleaned });
  kept.set(cleaned);
}
