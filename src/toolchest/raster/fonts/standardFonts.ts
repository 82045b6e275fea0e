import { type FontFile, readFontProgram } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import { MAX_FONT_BYTES } from "@quorvel/fonts/programs/glyph-programs/glyphProgram";
import { SYMBOL_CODES, type SymbolFontKey } from "./symbolCodes";

/** The fonts that stand in for those that a file names but doesn't carry. They are fetched when one is missed. */

const FILES = {
  sans: "LiberationSans-Regular.ttf",
  "sans-bold": "LiberationSans-Bold.ttf",
  "sans-italic": "LiberationSans-Italic.ttf",
  "sans-bolditalic": "LiberationSans-BoldItalic.ttf",
  serif: "FoxitSerif.pfb",
  "serif-bold": "FoxitSerifBold.pfb",
  "serif-italic": "FoxitSerifItalic.pfb",
  "serif-bolditalic": "FoxitSerifBoldItalic.pfb",
  mono: "FoxitFixed.pfb",
  "mono-bold": "FoxitFixedBold.pfb",
  "mono-italic": "FoxitFixedItalic.pfb",
  "mono-bolditalic": "FoxitFixedBoldItalic.pfb",
  symbol: "FoxitSymbol.pfb",
  dingbats: "FoxitDingbats.pfb",
} as const;

export type StandardFontKey = keyof typeof FILES;

const MAX_CAPTION = 512;
const MAX_OUTLINE = 20_000;

const files = new Map<StandardFontKey, Uint8Array>();
const loading = new Map<StandardFontKey, Promise<boolean>>();
const programs = new Map<StandardFontKey, FontFile | null>();
const missing = new Set<StandardFontKey>();

/** The font that stands in for a PDF font of that name; null where none does. */
export function standardFontKey(baseFont: string): StandardFontKey | null {
  const name = baseFont
    .replace(/^[A-Z]{6}\+/, "")
    .replace(/[\s_-]/g, "")
    .toLowerCase();
  if (name.startsWith("symbol")) return "symbol";
  if (/^(?:zapf)?dingbats/.test(name)) return "dingbats";
  const family = familyOf(name);
  if (!family) return null;
  return standardFaceKey(family, name.includes("bold"), /italic|oblique/.test(name));
}

export function standardFaceKey(family: "sans" | "serif" | "mono", bold: boolean, italic: boolean): StandardFontKey {
  if (bold) return italic ? `${family}-bolditalic` : `${family}-bold`;
  return italic ? `${family}-italic` : family;
}

function familyOf(name: string): "sans" | "serif" | "mono" | null {
  if (/^(?:helvetica|arial)/.test(name)) return "sans";
  if (name.startsWith("times")) return "serif";
  return name.startsWith("courier") ? "mono" : null;
}

/** Null while its file isn't there, which is noted as missing. */
export function standardFontProgram(key: StandardFontKey): FontFile | null {
  const known = programs.get(key);
  if (known !== undefined) return known;
  const bytes = files.get(key);
  if (!bytes) missing.add(key);
  const program = bytes ? tryRead(bytes) : null;
  programs.set(key, program);
  return program;
}

function tryRead(bytes: Uint8Array): FontFile | null {
  try {
    return readFontProgram(bytes);
  } catch {
    return null; // its texts aren't drawn
  }
}

/** Forgets which fonts were asked for and missing. */
export function resetStandardFontSource(): void {
  missing.clear();
  programs.clear();
}

/** The keys of those that were asked for since. */
export function missingStandardFonts(): readonly StandardFontKey[] {
  return [...missing];
}

/** True when any was added. A font that can't be loaded is left out: its texts aren't drawn. */
export async function loadStandardFonts(keys: readonly StandardFontKey[], load: typeof fetch): Promise<boolean> {
  const results = await Promise.all(
    keys
      .filter((key) => !files.has(key))
      .map((key) => {
        const request = loading.get(key) ?? loadFont(key, load).finally(() => loading.delete(key));
        loading.set(key, request);
        return request;
      }),
  );
  resetStandardFontSource();
  return results.includes(true);
}

async function loadFont(key: StandardFontKey, load: typeof fetch): Promise<boolean> {
  try {
    const address = `standard_fonts/${FILES[key]}`;
    const reply = await load(typeof document === "undefined" ? address : new URL(address, document.baseURI).href);
    const bytes = reply.ok ? new Uint8Array(await reply.arrayBuffer()) : new Uint8Array();
    if (bytes.length === 0 || bytes.length > MAX_FONT_BYTES) return false;
    files.set(key, bytes);
    return true;
  } catch {
    return false; // without a connection, say
  }
}

interface CaptionGlyph {
  /** PDF path operators in thousandths of an em. */
  readonly path: string;
  readonly advance: number;
}

/** One glyph for each character of a text in a symbol font; null for a text that it can't draw whole. */
export function standardCaptionGlyphs(key: SymbolFontKey, text: string): readonly CaptionGlyph[] | null {
  const font = standardFontProgram(key);
  if (font?.kind !== "glyphs" || text.length > MAX_CAPTION) return null;
  const { program } = font;
  const glyphs = Array.from(text, (character) => {
    const glyph = program.glyphByName(SYMBOL_CODES[key].get(character.charCodeAt(0)) ?? "");
    const path = glyph === 0 ? "" : program.outline(glyph);
    return glyph === 0 || path.length > MAX_OUTLINE ? null : { path, advance: program.advance(glyph) };
  });
  return glyphs.every((glyph) => glyph !== null) ? glyphs : null;
}
