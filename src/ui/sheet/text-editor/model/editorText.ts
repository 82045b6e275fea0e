import type { TextStyleFlag } from "@app/widgets/bar-controls/textChoices";
import { normaliseLineBreaks } from "@quorvel/annotations/rich-text/lineBreaks";
import { baseDirectionOf, hasRtlText } from "@quorvel/core/bidi/text-order/textDirection";
import { keepFittingCompounds, restoreDashes } from "@quorvel/fonts/measuring/lineBreaking";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";

const BREAK_MARK = "\ufeff";

/** The text as a markup keeps it. An editor needs a second line feed at the end to show an empty last line. */
export function normaliseEditorText(shown: string): string {
  const text = restoreDashes(normaliseLineBreaks(shown));
  return text.endsWith("\n\n") ? text.slice(0, -1) : text;
}

/** The opposite of `normaliseEditorText`. */
export function doubleFinalBreak(text: string): string {
  return text.endsWith("\n") ? `${text}\n` : text;
}

/** Marks the dashes at which a line of this width must not break; a width of 0 takes the marks away. */
export function remarkWrap(shown: string, wrapWidth: number, font: FontSpec): string {
  const text = restoreDashes(shown);
  return wrapWidth > 0 ? keepFittingCompounds(text, wrapWidth, font) : text;
}

/** Where the caret goes when the marks of a text change. */
export function mapCaret(oldText: string, newText: string, offset: number): number {
  let at = 0;
  for (let old = 0; old < Math.min(offset, oldText.length); old++) {
    const isMark = oldText[old] === BREAK_MARK;
    if (isMark && newText[at] !== BREAK_MARK) continue;
    while (!isMark && newText[at] === BREAK_MARK) at++;
    at++;
  }
  while (newText[at] === BREAK_MARK) at++;
  return Math.min(at, newText.length);
}

/** How the lines run once they are painted; "auto" where they differ, since one element has only one direction. */
export function typingDirection(text: string): "ltr" | "rtl" | "auto" {
  if (!hasRtlText(text)) return "auto";
  const lines = text.split("\n").filter((line) => line.trim() !== "");
  const [first, ...others] = new Set(lines.map(baseDirectionOf));
  return first && others.length === 0 ? first : "auto";
}

type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

export function undoKey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyPress): "undo" | "redo" | null {
  if (!(ctrlKey || metaKey) || altKey) return null;
  const letter = key.toLowerCase();
  if (letter === "z") return shiftKey ? "redo" : "undo";
  return letter === "y" && !shiftKey ? "redo" : null;
}

const FORMAT_KEYS: ReadonlyMap<string, TextStyleFlag> = new Map([
  ["b", "bold"],
  ["i", "italic"],
  ["u", "underline"],
  ["k", "strikeout"],
]);

/** Keyboards with other letters are read by the place of the key. */
export function formatKeyFlag(press: KeyPress, isMac: boolean): TextStyleFlag | null {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = press;
  const hasModifier = isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey;
  if (!hasModifier || shiftKey || altKey) return null;
  const letter = /^[a-z]$/i.test(key) ? key : code.replace(/^Key/, "");
  return FORMAT_KEYS.get(letter.toLowerCase()) ?? null;
}

export function isFormatInput(inputType: string): boolean {
  return inputType.startsWith("format");
}
