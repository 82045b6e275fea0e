/** What vertical text is made of: upright characters, short groups set across the column, and turned words. */
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";

export const VERTICAL_TEXT_LIMIT = 100_000;
export const VERTICAL_TEXT_REFUSAL =
  "Vertical text takes Chinese, Japanese and Korean characters, with Latin letters and digits, up to 100,000 characters and 200 columns. It was left as it was.";

const UPRIGHT =
  "\\u1100-\\u11ff\\u2e80-\\u2fdf\\u3000-\\u30ff\\u3100-\\u31ff\\u3200-\\u33ff\\u3400-\\u4dbf\\u4e00-\\u9fff\\uac00-\\ud7af\\uf900-\\ufaff\\uff00-\\uffef";
const UPRIGHT_CHARACTER = new RegExp(`[${UPRIGHT}]`);
const SETTABLE = new RegExp(`^[ -~\\u00a1-\\u00ff${UPRIGHT}]*$`);
const UPRIGHT_STRETCHES = new RegExp(`[${UPRIGHT}]+|[^${UPRIGHT}]+`, "g");
const KANA = /[\u3040-\u30ff]/;
const HANGUL = /[\u1100-\u11ff\u3130-\u318f\uac00-\ud7af]/;

const NO_START =
  /[\uff09\u3015\uff3d\uff5d\u3009\u300b\u300d\u300f\u3011\u3019\u3017\u301f\uff60\u301c\u30a0\uff01\uff1f\u203c\u2047-\u2049\u30fb\uff1a\uff1b\u3002\uff0e\u3001\uff0c\u3005\u303b\u309d\u309e\u30fd\u30fe\u30fc\u3041\u3043\u3045\u3047\u3049\u3063\u3083\u3085\u3087\u308e\u3095\u3096\u30a1\u30a3\u30a5\u30a7\u30a9\u30c3\u30e3\u30e5\u30e7\u30ee\u30f5\u30f6\u31f0-\u31ff\uff64\uff61\uff65\uff70\uff63\u309b\u309c]/;
const NO_END = /[\uff08\u3014\uff3b\uff5b\u3008\u300a\u300c\u300e\u3010\u3018\u3016\u301d\uff5f\uff62]/;

/** Whether a character may not begin a column: closing brackets, stops, small kana. */
export const isNoStart = (character: string) => NO_START.test(character);
/** Whether a character may not end a column: opening brackets. */
export const isNoEnd = (character: string) => NO_END.test(character);

/** "tcy" is a short Latin group that stands upright across the column, "turn" is text turned by 90 degrees. */
export interface VerticalRun {
  readonly kind: "cjk" | "turn" | "tcy" | "gap";
  readonly text: string;
}

export function withoutLineBreaks(text: string): string {
  return text.replace(/[\r\n]+/g, "");
}

export function canSetVertical(text: string): boolean {
  const line = withoutLineBreaks(text);
  return line.trim() !== "" && line.length <= VERTICAL_TEXT_LIMIT && SETTABLE.test(line);
}

/** Kana and Hangul tell whose characters they are; all others are set as the fallback's. */
export function cjkScriptOf(text: string, fallback: CjkRegion = "jp"): CjkRegion {
  if (KANA.test(text)) return "jp";
  return HANGUL.test(text) ? "kr" : fallback;
}

export function splitVerticalRuns(text: string): VerticalRun[] {
  const stretches = withoutLineBreaks(text).match(UPRIGHT_STRETCHES) ?? [];
  const runs: { kind: VerticalRun["kind"]; text: string }[] = [];
  const add = ({ kind, text }: VerticalRun) => {
    const last = runs.at(-1);
    if (last?.kind === kind && (kind === "turn" || kind === "cjk")) last.text += text;
    else runs.push({ kind, text });
  };
  for (const stretch of stretches) {
    if (UPRIGHT_CHARACTER.test(stretch)) add({ kind: "cjk", text: stretch });
    else if (stretch.trim() !== "") latinRuns(stretch).forEach(add);
    else if (stretches.length > 1) add({ kind: "cjk", text: "\u3000".repeat(stretch.length) });
    else add({ kind: "gap", text: stretch });
  }
  return runs;
}

function latinRuns(stretch: string): VerticalRun[] {
  const parts = stretch.match(/\s+|\S+/g) ?? [];
  const isTurned = (part: string | undefined) => part !== undefined && part.trim() !== "" && !isShortGroup(part);
  return parts.map((text, index): VerticalRun => {
    if (text.trim() === "") {
      return { kind: isTurned(parts[index - 1]) && isTurned(parts[index + 1]) ? "turn" : "gap", text };
    }
    return { kind: isShortGroup(text) ? "tcy" : "turn", text };
  });
}

const isShortGroup = (word: string) => /^(?:\d{1,2}|[A-Za-z]{2})$/.test(word);
