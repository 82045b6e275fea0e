import { ANNOTATION_MODE, type FontObject, type RendererPage } from "../renderer/rendererLibrary";
import type { FontMetrics, TextRun } from "../textRun";
import { areRecognised, drawnAdvances, hasOwnGaps } from "./drawnAdvances";
import { metricsOfFont } from "./fontMetrics";
import type { GlyphPlaces } from "./glyphPlaces";
import { collectGlyphWidths, spreadWidth, widthTableFor } from "./glyphWidths";
import type { TextFontMemory } from "./textFontMemory";

/** A page with more text goes without advances. */
const MAX_CHARACTERS = 200_000;

/** How long to wait for the fonts of a page, in milliseconds. */
const FONT_PATIENCE = 1500;

/** How far a run's font reaches: null when nothing tells, undefined while the renderer doesn't have the font yet. */
export function metricsOf(page: RendererPage, fontName: string, state: TextFontMemory): FontMetrics | null | undefined {
  const known = state.metrics.get(fontName);
  if (known !== undefined) return known;
  const font = loadedFont(page, fontName);
  if (!font) return undefined;
  const metrics = metricsOfFont(font);
  state.metrics.set(fontName, metrics);
  return metrics;
}

function loadedFont({ commonObjs }: RendererPage, fontName: string): FontObject | null {
  try {
    return commonObjs.has(fontName) ? (commonObjs.get(fontName) as FontObject | null) : null;
  } catch {
    // The renderer throws for what it let go of since.
    return null;
  }
}

/** The runs with an advance for each character, as far as the fonts tell. */
export async function withAdvances(
  page: RendererPage,
  runs: readonly TextRun[],
  state: TextFontMemory,
  readPlaces: () => Promise<GlyphPlaces>,
): Promise<readonly TextRun[]> {
  const characterCount = runs.reduce((sum, { text }) => sum + text.length, 0);
  if (characterCount > MAX_CHARACTERS) return runs;
  if (runs.some((run) => lacksFont(page, run, state))) await loadFontsOnce(page, runs, state);
  const isSpaced = (run: TextRun) => hasOwnGaps(run, widthTableFor(state.widths, run) ?? new Map());
  const isDrawnApart = runs.some(isSpaced) && !areRecognised(runs);
  const places = isDrawnApart ? await readPlaces().catch(() => null) : null;
  return runs.map((run) => {
    const table = widthTableFor(state.widths, run);
    const own = places && isSpaced(run) ? drawnAdvances(places, run) : null;
    const advances = own ?? (table && spreadWidth(run.text, run.width, table));
    const metrics = run.direction === "ttb" ? null : metricsOf(page, run.fontName, state);
    return { ...run, ...metrics, ...(advances && { advances }) };
  });
}

function lacksFont(page: RendererPage, run: TextRun, state: TextFontMemory): boolean {
  const table = widthTableFor(state.widths, run);
  if (!table || lacksMetrics(page, run, state)) return true;
  return [...run.text].some((character) => !table.has(character) && !/\s/.test(character));
}

function lacksMetrics(page: RendererPage, { direction, fontName }: TextRun, state: TextFontMemory): boolean {
  return direction !== "ttb" && metricsOf(page, fontName, state) === undefined;
}

function loadFontsOnce(page: RendererPage, runs: readonly TextRun[], state: TextFontMemory): Promise<void> {
  const load = state.fontLoads.get(page) ?? loadFonts(page, runs, state);
  state.fontLoads.set(page, load);
  return load;
}

async function loadFonts(page: RendererPage, runs: readonly TextRun[], state: TextFontMemory): Promise<void> {
  const missing = new Set(runs.filter((run) => lacksMetrics(page, run, state)).map(({ fontName }) => fontName));
  try {
    collectGlyphWidths(await page.getOperatorList({ annotationMode: ANNOTATION_MODE.none }), state.widths);
  } catch {
    // Without a drawing list the text keeps the widths of its runs.
  }
  await fontsLoaded(page, [...missing]);
}

/** Resolves when the renderer has the fonts, or when they take too long. */
async function fontsLoaded({ commonObjs }: RendererPage, fontNames: readonly string[]): Promise<void> {
  const loads = fontNames.map((name) => new Promise<unknown>((resolve) => commonObjs.get(name, resolve)));
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLong = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, FONT_PATIENCE);
  });
  await Promise.race([Promise.all(loads), tooLong]);
  clearTimeout(timer);
}
