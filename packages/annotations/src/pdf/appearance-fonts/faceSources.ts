import { baseOfJoinedCode, hasArabic } from "@quorvel/fonts/arabic/shaping";
import { type FontSpec, kerningFace, type MetricsFamily, metricsFamily } from "@quorvel/fonts/measuring/text-width";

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

/** The families that are embedded in appearances; standard fonts stand in for all others. */
export const APPEARANCE_FONT_FAMILIES: { readonly [family in MetricsFamily]?: FontFamily } = {
  inter: { stem: "Inter", name: "Inter", hasItalics: false },
  roboto: { stem: "Roboto", name: "Roboto", hasItalics: true },
  "open-sans": { stem: "OpenSans", name: "Open Sans", hasItalics: true },
  "roboto-mono": { stem: "RobotoMono", name: "Roboto Mono", hasItalics: true },
  carlito: { stem: "Carlito", name: "Carlito", hasItalics: true },
  caladea: { stem: "Caladea", name: "Caladea", hasItalics: true },
};

/** The source of a font's own faces; null for a family that isn't embedded. */
export function ownSource({ family, bold = false, italic = false, size }: FontSpec): FaceSource | null {
  const known = APPEARANCE_FONT_FAMILIES[metricsFamily(family)];
  if (!known) return null;
  const isItalic = italic && known.hasItalics;
  return {
    file: `${known.stem}-${bold ? 700 : 400}${isItalic ? "i" : ""}.ttf`,
    name: known.stem + (bold ? "B" : "R") + (isItalic ? "I" : ""),
    kerningFace: kerningFace({ family: known.name, bold, italic: isItalic, size }),
    isItalic,
  };
}

interface Fallback {
  readonly regular: FaceSource;
  readonly bold: FaceSource;
  /** Whether the bold file draws less, so that bold text may need the regular one as well. */
  readonly boldIsPartial: boolean;
  /** Whether the font is the one to look in for a character. */
  isFor(char: string): boolean;
}

function source(file: string, name: string): FaceSource {
  return { file, name, kerningFace: null };
}

function noto(file: string, name: string): Pick<Fallback, "regular" | "bold" | "boldIsPartial"> {
  return {
    regular: source(`${file}-400.ttf`, `${name}R`),
    bold: source(`${file}-700.ttf`, `${name}B`),
    boldIsPartial: false,
  };
}

const EAST_ASIAN =
  /[\u1100-\u11ff\u2e80-\u31ff\u3200-\u4dbf\u4e00-\u9fff\ua960-\ua97f\uac00-\ud7ff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uffef\u{1f200}-\u{1f2ff}\u{20000}-\u{3ffff}]/u;
const KOREAN = /\p{Script=Hangul}/u;
const CHINESE = /\p{Script=Han}/u;
/** Numbers and letters in circles and brackets: only the East Asian fonts have them all. */
const ENCLOSED = /[\u2460-\u24ff]/;

/**
 * The fonts of characters that a family has no glyph for, in the order in which they are tried. The East Asian files
 * are large: each is for those characters alone that none before it draws.
 */
const FALLBACKS: readonly Fallback[] = [
  {
    ...noto("NotoSansArabic", "Arab"),
    isFor: (char) => hasArabic(String.fromCodePoint(baseOfJoinedCode(codeOf(char)) ?? codeOf(char))),
  },
  {
    regular: source("DejaVuSans-extra.ttf", "FbSans"),
    bold: source("DejaVuSans-Bold-extra.ttf", "FbSansB"),
    boldIsPartial: true,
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

/** Where to look, one after the other, for a character that the standard fonts and its family lack. */
export function fallbackSourcesOf(char: string, isBold: boolean): readonly FaceSource[] {
  return FALLBACKS.filter(({ isFor }) => isFor(char)).flatMap(({ regular, bold, boldIsPartial }) => {
    if (!isBold) return [regular];
    return boldIsPartial ? [bold, regular] : [bold];
  });
}

/** All fallback sources in the order in which they are tried. */
export function fallbackSources(isBold: boolean): readonly FaceSource[] {
  return FALLBACKS.flatMap(({ regular, bold }) => (isBold ? [bold, regular] : [regular]));
}
