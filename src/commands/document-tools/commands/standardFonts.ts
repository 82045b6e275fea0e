/*
 * Fetches a fixed table of font files side by side and hands back their bytes keyed by face. Bytes
 * that arrived stay in a map for the life of the module, so a later call fetches just the files
 * still absent from it. A failed fetch becomes null and is filtered out, so one bad file doesn't
 * fail the whole call.
 */
import type { StandardFontFiles } from "@quorvel/editing/pages/content/fonts/standardFonts";

const FILES: Readonly<Record<keyof StandardFontFiles, string>> = {
  regular: "LiberationSans-Regular.ttf",
  bold: "LiberationSans-Bold.ttf",
  italic: "LiberationSans-Italic.ttf",
  boldItalic: "LiberationSans-BoldItalic.ttf",
  "Times-Roman": "FoxitSerif.pfb",
  "Times-Bold": "FoxitSerifBold.pfb",
  "Times-Italic": "FoxitSerifItalic.pfb",
  "Times-BoldItalic": "FoxitSerifBoldItalic.pfb",
  Courier: "FoxitFixed.pfb",
  "Courier-Bold": "FoxitFixedBold.pfb",
  "Courier-Oblique": "FoxitFixedItalic.pfb",
  "Courier-BoldOblique": "FoxitFixedBoldItalic.pfb",
  Symbol: "FoxitSymbol.pfb",
  ZapfDingbats: "FoxitDingbats.pfb",
};

const fetched = new Map<string, Uint8Array>();

/** The faces that conversions put into files that lack them. One that can't be fetched is left out, and asked for again. */
export async function standardFonts(): Promise<StandardFontFiles> {
  const faces = Object.entries(FILES).map(async ([style, name]) => [style, await fontFile(name)] as const);
  return Object.fromEntries((await Promise.all(faces)).filter(([, file]) => file));
}

async function fontFile(name: string): Promise<Uint8Array | null> {
  const known = fetched.get(name);
  if (known) return known;
  try {
    const reply = await fetch(new URL(`standard_fonts/${name}`, document.baseURI));
    if (!reply.ok) return null;
    const bytes = new Uint8Array(await reply.arrayBuffer());
    // Stored only once the whole body has arrived, so a failure is not remembered. Calls that
    // overlap may both fetch the same file.
    fetched.set(name, bytes);
    return bytes;
  } catch {
    return null;
  }
}
