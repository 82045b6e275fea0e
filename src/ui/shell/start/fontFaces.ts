import "./fontFaces.css";

interface Face {
  readonly family: string;
  /** Without its ending, in the folder of the page's fonts. */
  readonly file: string;
  readonly weight: string;
  readonly style: "normal" | "italic";
  readonly unicodeRange?: string;
}

const ARABIC_FAMILY = "Noto Sans Arabic";
const ARABIC_FILE = "NotoSansArabic";
/** Its letters, joined forms, joiners and direction marks. */
const ARABIC_RANGE = "U+0600-06FF, U+0750-077F, U+08A0-08FF, U+FB50-FDFF, U+FE70-FEFF, U+200C-200F";
const ARABIC_LETTER = "\u0628";

const WEIGHTS = "400 700";

const STYLE_SHEET_FACES: readonly Omit<Face, "file">[] = [
  { family: "Inter", weight: "100 900", style: "normal" },
  { family: "Roboto", weight: WEIGHTS, style: "normal" },
  { family: "Open Sans", weight: WEIGHTS, style: "normal" },
];

const OTHER_FACES: readonly Face[] = [
  { family: "Roboto", file: "Roboto-Italic", weight: WEIGHTS, style: "italic" },
  { family: "Open Sans", file: "OpenSans-Italic", weight: WEIGHTS, style: "italic" },
  { family: "Roboto Mono", file: "RobotoMono", weight: WEIGHTS, style: "normal" },
  { family: "Roboto Mono", file: "RobotoMono-Italic", weight: WEIGHTS, style: "italic" },
  ...["Carlito", "Caladea"].flatMap((family): Face[] => [
    { family, file: `${family}-400`, weight: "400", style: "normal" },
    { family, file: `${family}-700`, weight: "700", style: "normal" },
    { family, file: `${family}-400i`, weight: "400", style: "italic" },
    { family, file: `${family}-700i`, weight: "700", style: "italic" },
  ]),
];

/** Every family draws Arabic, whatever its own face holds. */
const ARABIC_FACES: readonly Face[] = [
  { family: ARABIC_FAMILY, weight: WEIGHTS, style: "normal" } as const,
  ...STYLE_SHEET_FACES,
  ...OTHER_FACES,
].map((face) => ({ ...face, file: ARABIC_FILE, unicodeRange: ARABIC_RANGE }));

/** Large: the browser loads each once a text needs it. */
const EAST_ASIAN_FACES = [
  {
    family: "Noto Sans JP",
    file: "NotoSansJP-Regular",
    unicodeRange:
      "U+2460-24FF, U+2E80-312F, U+3190-9FFF, U+F900-FAFF, U+FE30-FE4F, U+FF00-FFEF, U+1F200-1F2FF, U+20000-3FFFF",
  },
  {
    family: "Noto Sans KR",
    file: "NotoSansKR-Regular",
    unicodeRange: "U+1100-11FF, U+3130-318F, U+A960-A97F, U+AC00-D7FF",
  },
  // For Chinese characters that Japanese doesn't have.
  {
    family: "Noto Sans SC",
    file: "NotoSansSC-Regular",
    unicodeRange: "U+2E80-2FDF, U+3400-4DBF, U+4E00-9FFF, U+F900-FAFF, U+20000-3FFFF",
  },
];

const LOADED_FAMILIES = ["Roboto", "Open Sans", "Roboto Mono", "Carlito", "Caladea"];
const LOADED_STYLES = ["", "bold ", "italic ", "italic bold "];

let isRegistered = false;

/** Gives the page the faces that its style sheet leaves out. */
export function registerFontFaces(fonts: FontFaceSet | undefined = globalThis.document?.fonts): void {
  if (isRegistered || !fonts || typeof FontFace === "undefined") return;
  isRegistered = true;
  const add = (family: string, source: string, descriptors: FontFaceDescriptors) => {
    try {
      fonts.add(new FontFace(family, source, { ...descriptors, display: "swap" }));
    } catch {
      // the text stays in the font that stands in for it
    }
  };
  for (const { family, file, ...descriptors } of [...OTHER_FACES, ...ARABIC_FACES]) {
    add(family, `url("/fonts/${file}.woff2") format("woff2")`, descriptors);
  }
  for (const { family, file, unicodeRange } of EAST_ASIAN_FACES) {
    add(family, `url("/fonts/cjk/${file}.otf") format("opentype")`, { unicodeRange });
  }
}

/** Loads the fonts of markups ahead, so that no text is first drawn in another one. Settles when all have settled. */
export async function loadFontFaces(): Promise<void> {
  const fonts: FontFaceSet | undefined = globalThis.document?.fonts;
  if (!fonts) return;
  if (typeof fonts.add === "function") registerFontFaces(fonts);
  await Promise.allSettled([
    ...LOADED_FAMILIES.flatMap((family) => LOADED_STYLES.map((style) => fonts.load(`${style}16px "${family}"`))),
    ...["", "bold "].map((style) => fonts.load(`${style}16px "${ARABIC_FAMILY}"`, ARABIC_LETTER)),
  ]);
}
