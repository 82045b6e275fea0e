import { hiddenGroupsOf } from "../../rendering/coarse-pass/hiddenGroups";
import type { DrawnGlyph } from "../drawnGlyphs";
import type { OptionalContentConfig } from "../renderer/rendererLibrary";
import type { TextRun } from "../textRun";
import { type GlyphPlaces, lettersOf } from "./glyphPlaces";

/**
 * The runs that don't lie on hidden layers. The renderer tells the layers only of what it draws, so each run is looked up
 * among the letters of the page's drawing list.
 */
export async function seenRuns(
  runs: readonly TextRun[],
  layers: OptionalContentConfig,
  readPlaces: () => Promise<GlyphPlaces>,
): Promise<readonly TextRun[]> {
  if (!hiddenGroupsOf(layers)?.size || runs.length === 0) return runs;
  const places = await readPlaces();
  const { glyphs } = places;
  if (!glyphs.some(({ isOnHiddenLayer }) => isOnHiddenLayer)) return runs;
  return runs.filter(({ text, matrix: [, , , , x, y] }) => {
    const here = places.at({ x, y });
    // Layers in several languages have their texts at the same place.
    const letters = lettersOf(text);
    const same = here.filter((index) => beginsWith(glyphs, index, letters));
    const own = same.length > 0 ? same : here;
    return own.length === 0 || own.some((index) => !glyphs[index]!.isOnHiddenLayer);
  });
}

function beginsWith(glyphs: readonly DrawnGlyph[], from: number, letters: string): boolean {
  let read = "";
  for (let index = from; index < glyphs.length && read.length < letters.length; index++) read += glyphs[index]!.text;
  return read.startsWith(letters);
}
