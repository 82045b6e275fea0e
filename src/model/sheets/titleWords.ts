import { sheetFromPageLabel } from "./title-blocks/sheetReferences";

/** Small rules about the words that name a sheet or a detail. */

const MAX_WORD = 40;
const MAX_TEXT = 400;
/** Longer texts are sentences. */
const MAX_TOKENS = 12;
const MAX_SHORT_WORD = 12;

const calloutLabels = new Set(["detail", "scale", "section", "elevation"]);
const NOT_TO_SCALE = /^(?:nts|n\.t\.s\.?)$/;
/** 1:100, or 1/4". */
const SCALE = /^\d{1,2}(?::\d{1,4}|\/\d{1,2}["'\u2032\u2033]?)$/;

/** The word as titles are compared by: without the marks round it, in lower case. Empty when nothing is left. */
export function titleToken(word: string): string {
  if (word.length > MAX_WORD) return "";
  return word
    .replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, "")
    .toLowerCase()
    .replace(/[\u2010-\u2015\u2212]/g, "-");
}

/** Empty for a text that is too long for a title. */
export function titleTokens(text: string): string[] {
  const tokens = text.slice(0, MAX_TEXT).split(/\s+/).map(titleToken).filter(Boolean);
  return tokens.length > MAX_TOKENS ? [] : tokens;
}

/** A page label that names its sheet; those that only number it name nothing. */
export function labelAsTitle(label: string | null | undefined): string | null {
  if (!label || /^\d+$/.test(label.trim())) return null;
  return sheetFromPageLabel(label) ? null : label;
}

/** "DETAIL", "Section:" and the like, which stand beside the number of a detail. */
export function isCalloutLabel(word: string): boolean {
  return word.length <= MAX_SHORT_WORD && calloutLabels.has(word.toLowerCase().replace(/[^a-z]/g, ""));
}

export function isScaleText(word: string): boolean {
  const text = word.toLowerCase();
  return text.length <= MAX_SHORT_WORD && (NOT_TO_SCALE.test(text) || SCALE.test(text));
}
