import type { FontObject } from "../renderer/rendererLibrary";
import { type FontMetrics, fontMetricsOf } from "../textRun";

/** Descent and ascent of the standard fonts in thousandths of their size. */
const STANDARD_METRICS: ReadonlyMap<string, readonly [descent: number, ascent: number]> = new Map([
  ["Helvetica", [-225, 931]],
  ["Helvetica-Oblique", [-225, 931]],
  ["Helvetica-Bold", [-228, 962]],
  ["Helvetica-BoldOblique", [-228, 962]],
  ["Times-Roman", [-218, 898]],
  ["Times-Bold", [-218, 935]],
  ["Times-Italic", [-217, 883]],
  ["Times-BoldItalic", [-218, 921]],
  ["Courier", [-250, 805]],
  ["Courier-Oblique", [-250, 805]],
  ["Courier-Bold", [-250, 801]],
  ["Courier-BoldOblique", [-250, 801]],
  ["Symbol", [-293, 1010]],
  ["ZapfDingbats", [-143, 820]],
]);

/** Family names in lower case and without spaces, as fonts that stand in for the standard ones bear them. */
const FAMILIES: readonly (readonly [family: string, names: readonly string[]])[] = [
  ["Helvetica", ["helvetica", "arial", "arialmt"]],
  ["Times", ["times", "timesroman", "timesnewroman", "timesnewromanps", "timesnewromanpsmt"]],
  ["Courier", ["courier", "couriernew", "couriernewps", "couriernewpsmt"]],
  ["Symbol", ["symbol", "symbolmt"]],
  ["ZapfDingbats", ["zapfdingbats", "dingbats"]],
];

const MAX_NAME_LENGTH = 200;
const MAX_COORDINATE = 1e9;
const DEFAULT_FONT_MATRIX = [0.001, 0, 0, 0.001, 0, 0];

/** How far a font reaches, told by its box or else by its name; null when neither tells. */
export function metricsOfFont(font: FontObject): FontMetrics | null {
  return metricsFromBox(font) ?? metricsFromName(font.name);
}

function metricsFromBox({ bbox, fontMatrix = DEFAULT_FONT_MATRIX }: FontObject): FontMetrics | null {
  if (bbox?.length !== 4 || fontMatrix.length !== 6) return null;
  if (![...bbox, ...fontMatrix].every((number) => Math.abs(number) <= MAX_COORDINATE)) return null;
  const [x1, y1, x2, y2] = bbox;
  const [, b, , d, , f] = fontMatrix;
  const heights = [x1, x2].flatMap((x) => [y1, y2].map((y) => b * x + d * y + f));
  return fontMetricsOf(Math.max(...heights), Math.min(...heights));
}

function metricsFromName(fullName: string | undefined): FontMetrics | null {
  if (!fullName || fullName.length > MAX_NAME_LENGTH) return null;
  const name = fullName.replace(/^[A-Z]{6}\+/, "");
  const metrics = STANDARD_METRICS.get(name) ?? STANDARD_METRICS.get(standardNameFor(name));
  return metrics ? { descent: metrics[0] / 1000, ascent: metrics[1] / 1000 } : null;
}

/** The standard font that a name such as "Arial,Bold" or "TimesNewRomanPS-ItalicMT" stands for; "" for others. */
function standardNameFor(name: string): string {
  const styleStart = name.search(/[,-]/);
  const familyName = (styleStart < 0 ? name : name.slice(0, styleStart)).toLowerCase().replaceAll(" ", "");
  const style = styleStart < 0 ? "" : name.slice(styleStart).toLowerCase();
  const family = FAMILIES.find(([, names]) => names.includes(familyName))?.[0] ?? "";
  if (family === "Symbol" || family === "ZapfDingbats") return family;
  const bold = /bold|black|heavy/.test(style) ? "Bold" : "";
  const isSlanted = /italic|oblique/.test(style);
  if (family === "Times") return `Times-${bold + (isSlanted ? "Italic" : "") || "Roman"}`;
  const suffix = bold + (isSlanted ? "Oblique" : "");
  return suffix ? `${family}-${suffix}` : family;
}
