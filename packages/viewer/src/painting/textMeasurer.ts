import type { TextMeasurer } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { canvasFont, placeLettersAsSaved } from "./canvasFont";

let loadsAsked = 0;
let loads: Promise<unknown> = Promise.resolve();

/** How often a measurer asked for a font that wasn't loaded yet: widths measured meanwhile are provisional. */
export function fontLoadsAsked(): number {
  return loadsAsked;
}

/** Settles once all fonts that were asked for by now have loaded or failed to. */
export function askedFontsSettled(): Promise<unknown> {
  return loads;
}

/** Measures text as the page's canvases draw it; null where there is no canvas. */
export function canvasTextMeasurer(document: Document | undefined = globalThis.document): TextMeasurer | null {
  const context = document?.createElement("canvas").getContext("2d");
  if (!context) return null;
  placeLettersAsSaved(context);
  const isLoaded = document.fonts ? fontChecker(document.fonts) : () => true;
  return (text, font) => {
    const cssText = canvasFont(font);
    context.font = cssText;
    const { width } = context.measureText(text);
    // A label laid out before its font arrives must not come out too narrow.
    return isLoaded(cssText, text) ? width : Math.max(width, standardTextWidth(text, font));
  };
}

/** Tells whether a font can draw a text, and has the browser load it when it can't. */
function fontChecker(fonts: FontFaceSet): (font: string, text: string) => boolean {
  const loadedCharacters = new Map<string, Set<string>>();
  return (font, text) => {
    const loaded = loadedCharacters.get(font) ?? new Set<string>();
    loadedCharacters.set(font, loaded);
    const unknown = [...new Set(text)].filter((character) => !loaded.has(character));
    const remember = () => {
      for (const character of unknown) loaded.add(character);
    };
    if (unknown.length === 0) return true;
    try {
      if (!fonts.check(font, unknown.join(""))) {
        loadsAsked++;
        // Without its font the text stays in the one that stands in for it.
        loads = Promise.all([loads, fonts.load(font, text).then(remember, remember)]);
        return false;
      }
    } catch {
      return true; // no font that the browser could load
    }
    remember();
    return true;
  };
}
