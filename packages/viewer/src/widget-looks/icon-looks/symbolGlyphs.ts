import type { CaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import type { AppearanceSwap } from "../widgetLook";
import { withLatin1Only } from "./captionText";

export type SymbolFontName = NonNullable<CaptionFont["symbolic"]>;

export interface SymbolGlyph {
  /** PDF path operators in thousandths of an em. */
  readonly path: string;
  readonly advance: number;
}

/** Draws what a PDF writes in Symbol or Zapf Dingbats without carrying the font. */
export interface SymbolGlyphSource {
  /** One glyph for each character, or null for a text that it can't draw. */
  glyphs(font: SymbolFontName, text: string): readonly SymbolGlyph[] | null;
  load(font: SymbolFontName): Promise<unknown>;
}

const MAX_TEXT = 480;
const MAX_ADVANCE = 5000;
const MAX_PATH = 20_000;
const MAX_PATHS = 32_768;

let source: SymbolGlyphSource | null = null;

export function setSymbolGlyphSource(installed: SymbolGlyphSource | null): void {
  source = installed;
}

/** The outlines of a caption in a symbol font that the file doesn't carry; null where plain text has to do. */
export function symbolCaptionGlyphs(font: CaptionFont, caption: string): readonly SymbolGlyph[] | null {
  if (!source || !font.symbolic || font.embedded) return null;
  try {
    const glyphs = source.glyphs(font.symbolic, withLatin1Only(caption).slice(0, MAX_TEXT));
    return glyphs && areDrawable(glyphs) ? glyphs : null;
  } catch {
    return null;
  }
}

function areDrawable(glyphs: readonly SymbolGlyph[]): boolean {
  const length = glyphs.reduce((sum, { path }) => sum + path.length, 0);
  const isDrawable = ({ path, advance }: SymbolGlyph) =>
    advance >= 0 && advance <= MAX_ADVANCE && path.length <= MAX_PATH;
  return glyphs.length > 0 && length <= MAX_PATHS && glyphs.every(isDrawable);
}

/** Loads the symbol fonts that the captions of these looks need; one that fails leaves them as plain text. */
export async function loadSymbolFaces(swaps: readonly AppearanceSwap[]): Promise<void> {
  const installed = source;
  if (!installed) return;
  const names = new Set(swaps.flatMap(({ look }) => ("icon" in look ? (missingFace(look.icon) ?? []) : [])));
  await Promise.allSettled([...names].map(async (name) => installed.load(name)));
}

function missingFace({ caption, captionFont }: { caption: string | null; captionFont: CaptionFont }) {
  return caption !== null && !captionFont.embedded ? captionFont.symbolic : undefined;
}
