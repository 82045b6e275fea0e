import { roundTo } from "@quorvel/core/geometry/numbers";
import { hexText } from "@quorvel/core/hexText";
import { cssColourChannels, cssDeclarations, decorationLines, isBoldWeight, STYLE_OF_TAG } from "../css";
import { cleanRunStyle, type RichTextStyle } from "./richTextRun";

/** The text colours that the editor offers. */
export const RUN_COLOURS = [
  { name: "Red", value: "#e44234" },
  { name: "Orange", value: "#ff8d00" },
  { name: "Green", value: "#00a854" },
  { name: "Blue", value: "#2d6cdf" },
] as const;

/** The editor's marker for text whose colour was taken away. */
export const NO_RUN_COLOUR = "#010203";

/** "#rrggbb" in lower case, or null for what is no such colour. */
export function normaliseCssColour(text: string): string | null {
  const channels = cssColourChannels(text.trim().toLowerCase());
  if (!channels || channels.some((channel) => channel > 255)) return null;
  return `#${hexText(channels)}`;
}

/** The style under the declarations of a style attribute; sizes and families aren't taken from there. */
export function applyCssStyle(css: string, style: RichTextStyle): RichTextStyle {
  const changed: { -readonly [member in keyof RichTextStyle]: RichTextStyle[member] } = { ...style };
  for (const [property, value] of cssDeclarations(css)) {
    if (property === "font-weight") {
      if (isBoldWeight(value)) changed.bold = true;
      else if (value === "normal" || value === "lighter" || (value !== "" && Number(value) < 600)) delete changed.bold;
    } else if (property === "font-style") {
      if (value === "italic" || value.startsWith("oblique")) changed.italic = true;
      else if (value === "normal") delete changed.italic;
    } else if (property === "text-decoration" || property === "text-decoration-line") {
      if (value.includes("none")) {
        delete changed.underline;
        delete changed.strike;
      }
      const lines = decorationLines(value);
      if (lines.underline) changed.underline = true;
      if (lines.strikeout) changed.strike = true;
    } else if (property === "color") {
      changed.colour = normaliseCssColour(value) ?? changed.colour;
    }
  }
  return cleanRunStyle(changed);
}

/** The style inside an element, from its tag, the colour of a font element and its style attribute. */
export function elementStyle(
  tag: string,
  attribute: (name: string) => string | null,
  outer: RichTextStyle,
): RichTextStyle {
  const flag = tag === "ins" ? "underline" : STYLE_OF_TAG.get(tag);
  const colour = tag === "font" ? normaliseCssColour(attribute("color") ?? "") : null;
  const style = {
    ...outer,
    ...(flag && { [flag === "strikeout" ? "strike" : flag]: true }),
    ...(colour && { colour }),
  };
  return applyCssStyle(attribute("style") ?? "", style);
}

function decorationText({ underline, strike }: RichTextStyle): string {
  return [underline && "underline", strike && "line-through"].filter(Boolean).join(" ");
}

/** The text of the run's style attribute. */
export function runCss(run: RichTextStyle): string {
  const { bold, italic, colour, size, family } = cleanRunStyle(run);
  const decoration = decorationText(run);
  const cssColour = colour && normaliseCssColour(colour);
  return [
    bold !== undefined && `font-weight:${bold ? "bold" : "normal"}`,
    italic !== undefined && `font-style:${italic ? "italic" : "normal"}`,
    decoration && `text-decoration:${decoration}`,
    cssColour && `color:${cssColour}`,
    size !== undefined && `font-size:${roundTo(size, 2)}pt`,
    family && `font-family:${family}`,
  ]
    .filter(Boolean)
    .join(";");
}

export type RunTheme = "dark" | "light";

export interface RunCssStyle {
  readonly fontWeight?: number;
  readonly fontStyle?: string;
  readonly textDecoration?: string;
  readonly color?: string;
}

/** How the editor shows a run; with a theme, a colour that would vanish on it is left out. */
export function runCssStyle(run: RichTextStyle, theme?: RunTheme): RunCssStyle {
  const textDecoration = decorationText(run);
  const color = run.colour && theme ? readableRunColour(run.colour, theme) : run.colour;
  return {
    ...(run.bold && { fontWeight: 700 }),
    ...(run.italic && { fontStyle: "italic" }),
    ...(textDecoration && { textDecoration }),
    ...(color && { color }),
  };
}

const DARKEST_READABLE = 40;
const LIGHTEST_READABLE = 215;

/** The normalised colour, or null when it isn't one or can't be told from the theme's background. */
export function readableRunColour(colour: string, theme: RunTheme): string | null {
  const normal = normaliseCssColour(colour);
  const channels = normal && cssColourChannels(normal);
  if (!channels) return null;
  const vanishes =
    theme === "dark"
      ? channels.every((channel) => channel < DARKEST_READABLE)
      : channels.every((channel) => channel > LIGHTEST_READABLE);
  return vanishes ? null : normal;
}
