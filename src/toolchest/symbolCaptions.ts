import { type SymbolFontName, setSymbolGlyphSource } from "@quorvel/viewer/widget-looks/icon-looks/symbolGlyphs";

const FONT_KEYS = { Symbol: "symbol", ZapfDingbats: "dingbats" } as const;

/** Has the buttons of forms draw what they write in symbol fonts that their file doesn't carry. */
export function offerSymbolGlyphs(): void {
  let fonts: typeof import("./raster/fonts") | null = null;
  setSymbolGlyphSource({
    glyphs: (font, text) => fonts?.standardCaptionGlyphs(FONT_KEYS[font], text) ?? null,
    async load(font: SymbolFontName) {
      fonts ??= await import("./raster/fonts");
      const key = FONT_KEYS[font];
      if (!fonts.standardCaptionGlyphs(key, " ")) await fonts.loadStandardFonts([key], fetch);
    },
  });
}
