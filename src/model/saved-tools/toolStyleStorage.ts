import { isPlainObject } from "@quorvel/core/plainObject";
import { readStoredJson } from "../storedJson";
import { isToolKind } from "../tool-registry/toolRegistry";
import { readToolStyle, type ToolStyle, type ToolStyles, textTools } from "./toolStyle";

const STYLES_KEY = "quorvel-markup.tool-styles.v1";
const TEXT_FONT = "Helvetica";
/** The font that the text tools began with before records said which. */
const FORMER_TEXT_FONT = "Inter";

/** The stored styles; whatever can't be read is left out. */
export function loadToolStyles(storage: Pick<Storage, "getItem"> | null): ToolStyles {
  const record = readStoredJson(storage, STYLES_KEY);
  if (!isPlainObject(record) || record.version !== 1 || !isPlainObject(record.styles)) return {};
  const formerFont = record.textFontDefault ?? FORMER_TEXT_FONT;
  const entries = Object.entries(record.styles).flatMap(([tool, value]): [string, ToolStyle][] => {
    const style = isToolKind(tool) ? readToolStyle(value) : null;
    if (!isToolKind(tool) || !style) return [];
    // Nobody chose a font that merely was the default of its day.
    const isFormerDefault = textTools.includes(tool) && style.fontFamily === formerFont;
    return [[tool, isFormerDefault ? { ...style, fontFamily: TEXT_FONT } : style]];
  });
  return Object.fromEntries(entries);
}

/** Whether the styles were written. */
export function saveToolStyles(storage: Pick<Storage, "setItem"> | null, styles: ToolStyles): boolean {
  if (!storage) return false;
  try {
    storage.setItem(STYLES_KEY, JSON.stringify({ version: 1, styles, textFontDefault: TEXT_FONT }));
    return true;
  } catch {
    return false;
  }
}
