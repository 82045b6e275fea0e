import { operator } from "./operators";
import type { StreamResources } from "./resources";

const MAX_ACTUAL_TEXT = 256;
/** The joiner and the direction controls, which nobody typed to be copied. */
const CONTROLS = /[\u200d\u202a-\u202e\u2066-\u2069]/g;

/** The digits of a PDF text string; null for a text that is empty or too long to stand in for a few glyphs. */
export function actualTextHex(text: string): string | null {
  const units = text.replace(CONTROLS, "").split("");
  if (units.length === 0 || units.length > MAX_ACTUAL_TEXT) return null;
  return `FEFF${units.map((unit) => unit.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")).join("")}`;
}

/** Text that is drawn by itself. */
interface DrawnWord {
  readonly text: string;
  readonly copied: string | null;
  readonly hasSharedGlyphs: boolean;
}

/**
 * The operator that begins a span which is copied as a text of its own, up to the next EMC; null where the glyphs do.
 *
 * Readers fall into two kinds. Those that order the glyphs of right-to-left words themselves also turn the letters of
 * an actual text around, but look for it in the content alone; they copy the word from its glyphs. The others take it
 * from the resources too, and need it where one glyph shows several letters.
 */
export function beginActualText(
  { text, copied, hasSharedGlyphs }: DrawnWord,
  resources: StreamResources,
): string | null {
  const digits = copied || hasSharedGlyphs ? actualTextHex(copied ?? text) : null;
  if (!digits) return null;
  return operator("BDC", "/Span", copied ? `<</ActualText <${digits}>>>` : `/${resources.addActualText(digits)}`);
}
