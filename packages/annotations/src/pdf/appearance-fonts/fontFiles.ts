import { Emitter } from "@quorvel/core/events/emitter";
import { type FontProgram, readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";

/** Gives the bytes of a font file by its name, or null when it can't. */
export type FontFileLoader = (file: string) => Promise<Uint8Array | null>;

const FONT_FOLDER = "/fonts/pdf/";

/** Tells each time that letters of a written text became question marks, because their font could not be fetched. */
export const fontEvents = new Emitter<{ "letters-lost": undefined }>();

/** Reads from the application's own font folder; null where there is no page to fetch for. */
export function pdfFontFetcher(): FontFileLoader | null {
  if (typeof fetch !== "function" || !globalThis.location) return null;
  return async (file) => {
    try {
      const response = await fetch(FONT_FOLDER + file);
      return response.ok ? new Uint8Array(await response.arrayBuffer()) : null;
    } catch {
      return null; // text is drawn with the standard fonts then
    }
  };
}

const programs = new Map<string, Promise<FontProgram | null>>();

/** Every file is read once; one that failed is tried again the next time. */
export function loadFontProgram(file: string, load: FontFileLoader): Promise<FontProgram | null> {
  const known = programs.get(file);
  if (known) return known;
  const reading = readFontFile(file, load).then((program) => {
    if (!program) programs.delete(file);
    return program;
  });
  programs.set(file, reading);
  return reading;
}

async function readFontFile(file: string, load: FontFileLoader): Promise<FontProgram | null> {
  try {
    const bytes = await load(file);
    return bytes && readTrueType(bytes);
  } catch {
    return null; // a damaged font file draws nothing
  }
}
