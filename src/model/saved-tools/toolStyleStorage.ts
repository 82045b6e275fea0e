import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { keptText } from "../keptSetting";
import { isToolKind } from "../tool-registry/toolRegistry";
import { readToolStyle, type ToolStyle, type ToolStyles, textTools } from "./toolStyle";

const TEXT_FONT = "Helvetica";
/** The font that the text tools began with before records said which. */
const FORMER_TEXT_FONT = "Inter";

/** Whatever can't be read is left out. */
export const { get: loadToolStyles, set: saveToolStyles } = keptText(
  "quorvel-markup.tool-styles.v1",
  readStyles,
  (styles) => JSON.stringify({ version: 1, styles, textFontDefault: TEXT_FONT }),
);

function readStyles(text: string | null): ToolStyles {
  const record = parseJson(text);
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
