import { operator } from "./operators";

const MAX_ACTUAL_TEXT = 256;
/** The joiner and the direction controls, which nobody typed to be copied. */
const CONTROLS = /[\u200d\u202a-\u202e\u2066-\u2069]/g;

/** The digits of a PDF text string; null for a text that is empty or too long to stand in for a few glyphs. */
export function actualTextHex(text: string): string | null {
  const units = text.replace(CONTROLS, "").split("");
  if (units.length === 0 || units.length > MAX_ACTUAL_TEXT) return null;
  return `FEFF${units.map((unit) => unit.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")).join("")}`;
}

/** The operator that begins a span which is copied as the text, up to the next EMC; null where the text can't tell. */
export function beginActualText(text: string): string | null {
  const digits = actualTextHex(text);
  return digits && operator("BDC", "/Span", `<</ActualText <${digits}>>>`);
}
