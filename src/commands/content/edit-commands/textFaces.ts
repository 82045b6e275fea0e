import { type FontFileLoader, pdfFontFetcher } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { type ScriptName, setLatinFace, setScriptFace } from "@quorvel/editing/content/objects/text-runs/textFaces";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { rtlFaceNeeded } from "@quorvel/text/editing/right-to-left/addRightToLeftText";
import { hasRightToLeftChars } from "@quorvel/text/editing/right-to-left/editDirection";
import { greekFaceNeeded, latinFaceNeeded } from "@quorvel/text/editing/textFaces/faceOffers";

const SCRIPT_FILES: Readonly<Record<ScriptName, string>> = {
  greek: "Carlito-400.ttf",
  hebrew: "NotoSansHebrew-400.ttf",
  arabic: "NotoSansArabic-400.ttf",
};

/** Accented Latin, Greek and Cyrillic letters and signs such as № and ≥, which no standard font has in full. */
const BEYOND_STANDARD = /[\u0100-\u024f\u0370-\u052f\u1e00-\u1fff\u2070-\u25ff]/;

/** By file name. */
const files = new Map<string, Promise<Uint8Array | null>>();

/** The file of a face that is like a standard font. */
export function latinFaceFile(standardFont: string): string {
  const family = /^Times/.test(standardFont) ? "Caladea" : /^Courier/.test(standardFont) ? "RobotoMono" : "Roboto";
  const weight = standardFont.includes("Bold") ? 700 : 400;
  return `${family}-${weight}${/Italic|Oblique/.test(standardFont) ? "i" : ""}.ttf`;
}

/** Fetches the faces that a text needs beyond the standard fonts. What can't be had is drawn as well as it goes. */
export async function loadTextFaces(document: PDFDocument, text: string, style: TextStyle): Promise<void> {
  const load = pdfFontFetcher();
  if (!load || !(hasRightToLeftChars(text) || BEYOND_STANDARD.test(text))) return;
  const setScript = async (script: ScriptName) => {
    const file = await fontFile(SCRIPT_FILES[script], load);
    if (file) setScriptFace(document, script, file);
    return file !== null;
  };
  if (greekFaceNeeded(document, style, text)) await setScript("greek");
  const standardFont = latinFaceNeeded(document, style, text);
  const latin = standardFont && (await fontFile(latinFaceFile(standardFont), load));
  if (standardFont && latin) setLatinFace(document, standardFont, latin);
  // A text may have both Hebrew and Arabic.
  for (let round = 0; round < 2; round++) {
    const script = rtlFaceNeeded(document, style, text);
    if (!script || !(await setScript(script))) return;
  }
}

/** Every file is fetched once; one that failed is tried again the next time. */
function fontFile(name: string, load: FontFileLoader): Promise<Uint8Array | null> {
  const known = files.get(name);
  if (known) return known;
  const fetching = load(name).catch(() => null);
  files.set(name, fetching);
  void fetching.then((bytes) => bytes || files.delete(name));
  return fetching;
}
