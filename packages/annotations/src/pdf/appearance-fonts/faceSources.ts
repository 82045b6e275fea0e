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
  /** Whether the bold file draws less, so that bold text needs the regular one as well. */
  readonly boldIsPartial: boolean;
  has(code: number): boolean;
}

function source(file: string, name: string): FaceSource {
  return { file, name, kerningFace: null };
}

const EAST_ASIAN =
  /[\u2e80-\u30ff\u3190-\u319f\u31c0-\u4dbf\u4e00-\u9fff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uffef\u{20000}-\u{3ffff}]/u;

function isEastAsian(code: number): boolean {
  return EAST_ASIAN.test(String.fromCodePoint(code));
}

/** The fonts of characters that a family has no glyph for; the first whose characters they are draws them. */
const FALLBACKS: readonly Fallback[] = [
  {
    regular: source("NotoSansArabic-400.ttf", "ArabR"),
    bold: source("NotoSansArabic-700.ttf", "ArabB"),
    boldIsPartial: false,
    has: (code) => hasArabic(String.fromCodePoint(baseOfJoinedCode(code) ?? code)),
  },
  {
    regular: source("DejaVuSans-extra.ttf", "FbSans"),
    bold: source("DejaVuSans-Bold-extra.ttf", "FbSansB"),
    boldIsPartial: true,
    has: (code) => !isEastAsian(code),
  },
  {
    regular: source("NotoSansJP-400.ttf", "JpanR"),
    bold: source("NotoSansJP-700.ttf", "JpanB"),
    boldIsPartial: false,
    has: isEastAsian,
  },
];

/** The sources that a character beyond the standard fonts calls for. */
export function fallbackSourcesOf(code: number, isBold: boolean): readonly FaceSource[] {
  const fallback = FALLBACKS.find(({ has }) => has(code));
  if (!fallback) return [];
  const { regular, bold, boldIsPartial } = fallback;
  if (!isBold) return [regular];
  return boldIsPartial ? [bold, regular] : [bold];
}

/** All fallback sources in the order in which they are tried. */
export function fallbackSources(isBold: boolean): readonly FaceSource[] {
  return FALLBACKS.flatMap(({ regular, bold }) => (isBold ? [bold, regular] : [regular]));
}
