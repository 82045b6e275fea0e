import { hasArabic } from "@quorvel/fonts/arabic/shaping/joining";
import { baseOfJoinedCode } from "@quorvel/fonts/arabic/shaping/privateCodes";
import { type MetricsFamily, metricsFamily } from "@quorvel/fonts/measuring/text-width/families";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { kerningFace } from "@quorvel/fonts/measuring/text-width/kerning";

/** Where the faces of one font come from. */
export interface FaceSource {
  readonly file: string;
  /** What their resource names begin with. */
  readonly name: string;
  readonly kerningFace: string | null;
  readonly isItalic?: boolean;
}

interface FontFamily {
  /** What the names of its files begin with. */
  readonly stem: string;
  readonly name: string;
  readonly hasItalics: boolean;
}

const ROBOTO_MONO: FontFamily = { stem: "RobotoMono", name: "Roboto Mono", hasItalics: true };
const CALADEA: FontFamily = { stem: "Caladea", name: "Caladea", hasItalics: true };
const LIBERATION_SANS: FontFamily = { stem: "LiberationSans", name: "Liberation Sans", hasItalics: true };

/** The families that are embedded in appearances; standard fonts stand in for all others. */
const APPEARANCE_FONT_FAMILIES: { readonly [family in MetricsFamily]?: FontFamily } = {
  inter: { stem: "Inter", name: "Inter", hasItalics: false },
  roboto: { stem: "Roboto", name: "Roboto", hasItalics: true },
  "open-sans": { stem: "OpenSans", name: "Open Sans", hasItalics: true },
  "roboto-mono": ROBOTO_MONO,
  carlito: { stem: "Carlito", name: "Carlito", hasItalics: true },
  caladea: CALADEA,
};

/** The source of a font's own faces; null for a family that isn't embedded. */
export function ownSource(font: FontSpec): FaceSource | null {
  const known = APPEARANCE_FONT_FAMILIES[metricsFamily(font.family)];
  return known ? familySource(known, font) : null;
}

function familySource(known: FontFamily, { bold = false, italic = false, size }: FontSpec): FaceSource {
  const isItalic = italic && known.hasItalics;
  return {
    file: `${known.stem}-${bold ? 700 : 400}${isItalic ? "i" : ""}.ttf`,
    name: known.stem + (bold ? "B" : "R") + (isItalic ? "I" : ""),
    kerningFace: kerningFace({ family: known.name, bold, italic: isItalic, size }),
    isItalic,
  };
}

interface Fallback {
  /** In the order in which they are tried. */
  sourcesFor(font: FontSpec): readonly FaceSource[];
  /** Whether the font is the one to look in for a character. */
  isFor(char: string): boolean;
}

function source(file: string, name: string): FaceSource {
  return { file, name, kerningFace: null };
}

function noto(file: string, name: string): Pick<Fallback, "sourcesFor"> {
  const [regular, bold] = [source(`${file}-400.ttf`, `${name}R`), source(`${file}-700.ttf`, `${name}B`)];
  return { sourcesFor: (font) => [font.bold ? bold : regular] };
}

const EAST_ASIAN =
  /[\u1100-\u11ff\u2e80-\u31ff\u3200-\u4dbf\u4e00-\u9fff\ua960-\ua97f\uac00-\ud7ff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uffef\u{1f200}-\u{1f2ff}\u{20000}-\u{3ffff}]/u;
const KOREAN = /\p{Script=Hangul}/u;
const CHINESE = /\p{Script=Han}/u;
/** Numbers and letters in circles and brackets: only the East Asian fonts have them all. */
const ENCLOSED = /[\u2460-\u24ff]/;

function isArabic(char: string): boolean {
  const code = codeOf(char);
  return hasArabic(String.fromCodePoint(baseOfJoinedCode(code) ?? code));
}

const DEJAVU = source("DejaVuSans-extra.ttf", "FbSans");
const DEJAVU_BOLD = source("DejaVuSans-Bold-extra.ttf", "FbSansB");

/** The families that look most like the standard font that draws a text, and are about as wide. */
function standInsFor({ family }: FontSpec): readonly FontFamily[] {
  const drawn = metricsFamily(family);
  if (drawn === "courier") return [ROBOTO_MONO];
  return drawn === "times" ? [CALADEA, LIBERATION_SANS] : [LIBERATION_SANS];
}

/**
 * The fonts of characters that a family has no glyph for, in the order in which they are tried. The East Asian files
 * are large: each is for those characters alone that none before it draws.
 */
const FALLBACKS: readonly Fallback[] = [
  {
    sourcesFor: (font) => standInsFor(font).map((family) => familySource(family, font)),
    isFor: (char) => !EAST_ASIAN.test(char) && !isArabic(char),
  },
  { ...noto("NotoSansArabic", "Arab"), isFor: isArabic },
  {
    sourcesFor: (font) => (font.bold ? [DEJAVU_BOLD, DEJAVU] : [DEJAVU]),
    isFor: (char) => !EAST_ASIAN.test(char),
  },
  {
    ...noto("NotoSansJP", "Jpan"),
    isFor: (char) => (EAST_ASIAN.test(char) && !KOREAN.test(char)) || ENCLOSED.test(char),
  },
  { ...noto("NotoSansKR", "Kore"), isFor: (char) => KOREAN.test(char) },
  { ...noto("NotoSansSC", "Hans"), isFor: (char) => CHINESE.test(char) },
];

function codeOf(char: string): number {
  return char.codePointAt(0) as number;
}

/**
 * Where to look, one after the other, for a character that the standard fonts and its family lack; without one, for any
 * character.
 */
export function fallbackSources(font: FontSpec, char?: string): readonly FaceSource[] {
  // What has no italics of its own is slanted as a whole.
  const style = ownSource(font)?.isItalic === false ? { ...font, italic: false } : font;
  return FALLBACKS.filter(({ isFor }) => char === undefined || isFor(char)).flatMap(({ sourcesFor }) =>
    sourcesFor(style),
  );
}
