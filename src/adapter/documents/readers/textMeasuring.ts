import { cssFont } from "@quorvel/fonts/measuring/text-width/cssFont";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import type { TextMeasurer } from "@quorvel/fonts/measuring/text-width/installedMeasurer";

const MAX_FONT_WAIT_MS = 3000;

/** Measures as the page draws; gives NaN for a font that isn't loaded. Null where there is no canvas. */
export function strictCanvasMeasurer(document: Document): TextMeasurer | null {
  const context = document.createElement("canvas").getContext("2d");
  if (!context) return null;
  const settings = { letterSpacing: "0px", wordSpacing: "0px", fontKerning: "normal", textRendering: "auto" };
  for (const [name, value] of Object.entries(settings)) if (name in context) Object.assign(context, { [name]: value });
  return (text, font) => {
    const css = unquotedFont(font);
    context.font = css;
    return isLoaded(document, css, text) ? context.measureText(text).width : Number.NaN;
  };
}

function isLoaded({ fonts }: Document, css: string, text: string): boolean {
  try {
    return fonts?.check(css, text) ?? true;
  } catch {
    return true; // no font that the browser could load
  }
}

function unquotedFont(font: FontSpec): string {
  return cssFont({ ...font, family: font.family?.replace(/^\s*(["'])(.*)\1\s*$/, "$2") });
}

let measurer: TextMeasurer | null = null;

/** The page's one measurer; null outside a page. */
export function pageTextMeasurer(): TextMeasurer | null {
  if (typeof document !== "undefined") measurer ??= strictCanvasMeasurer(document);
  return measurer;
}

/** Texts that are laid out before their fonts are there break in other places. */
export async function loadTextFonts(fonts: readonly FontSpec[], limitMs = MAX_FONT_WAIT_MS): Promise<void> {
  if (typeof document === "undefined" || !document.fonts || fonts.length === 0) return;
  const loads = Array.from(new Set(fonts.map(unquotedFont)), (css) => document.fonts.load(css));
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise((resolve) => {
    timer = setTimeout(resolve, limitMs);
  });
  await Promise.race([Promise.allSettled(loads), limit]);
  clearTimeout(timer);
}
