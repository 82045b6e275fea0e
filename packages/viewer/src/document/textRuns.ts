import type { Matrix } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import type { HeldPages } from "./pdf-document/heldPages";
import type { OptionalContentConfig, RendererPage, RendererTextItem, TextContent } from "./renderer/rendererLibrary";
import { metricsOf, withAdvances } from "./text-runs/advances";
import { GlyphPlaces } from "./text-runs/glyphPlaces";
import { seenRuns } from "./text-runs/seenRuns";
import { TextBesideStamps } from "./text-runs/stampText";
import type { TextFontMemory } from "./text-runs/textFontMemory";
import { type FontMetrics, fontMetricsOf, type TextRun, type TextRunOptions } from "./textRun";

/** What text runs need of an open drawing. */
export interface TextRunDocument {
  /** Whether runs carry an advance for each character. */
  readonly glyphAdvances: boolean;
  readonly textState: TextFontMemory;
  readonly optionalContentConfig?: Promise<OptionalContentConfig> | null;
  /** The pages that are shown. */
  readonly held?: Pick<HeldPages, "of">;
  /** Null for a blank page. Fails for a page that there isn't, and once the drawing is closed. */
  readPage(page: number): Promise<RendererPage | null>;
}

/** The text of a page as the renderer found it, with the real height of its letters and the place of each. */
export async function textRuns(
  document: TextRunDocument,
  page: number,
  { withoutStamps = false, onlySeen = false, withoutAdvances = false }: TextRunOptions = {},
): Promise<readonly TextRun[]> {
  const rendererPage = await document.readPage(page);
  if (!rendererPage) return [];
  const content = withoutStamps
    ? withoutStampText(await rendererPage.getTextContent({ includeMarkedContent: true }))
    : await rendererPage.getTextContent();
  const layers = onlySeen ? await document.optionalContentConfig : null;
  let places: Promise<GlyphPlaces> | null = null;
  const readPlaces = () => {
    places ??= GlyphPlaces.of(rendererPage, layers ?? undefined);
    return places;
  };
  const read = runsOf(content);
  const runs = (layers ? await seenRuns(read, layers, readPlaces) : read).map((run) =>
    run.direction === "ttb" ? run : { ...run, ...horizontalMetrics(rendererPage, content, run, document.textState) },
  );
  const hasAdvances = document.glyphAdvances && !withoutAdvances;
  const placed = hasAdvances ? await withAdvances(rendererPage, runs, document.textState, readPlaces) : runs;
  // Else a search would leave the drawing list and the pictures of every page in memory.
  if (document.held && !document.held.of(rendererPage)) rendererPage.cleanup();
  return placed;
}

function withoutStampText(content: TextContent): TextContent {
  return { ...content, items: new TextBesideStamps().of(content.items) };
}

function runsOf({ items }: TextContent): TextRun[] {
  const runs: TextRun[] = [];
  for (const item of items) {
    if (!("str" in item)) continue;
    const last = runs.at(-1);
    if (item.str !== "") runs.push(runOf(item));
    else if (item.hasEOL && last) runs[runs.length - 1] = { ...last, endOfLine: true };
  }
  return runs;
}

function runOf({ str, dir, transform, width, height, fontName, hasEOL }: RendererTextItem): TextRun {
  const matrix = (transform ?? IDENTITY_MATRIX) as Matrix;
  const [a, b, c, d] = matrix;
  const isVertical = dir === "ttb";
  const [length, breadth] = isVertical ? [height, width] : [width, height];
  const fontSize = isVertical ? Math.hypot(a, b) : Math.hypot(c, d);
  return {
    text: str,
    matrix,
    width: Number.isFinite(length) ? length : 0,
    height: Number.isFinite(breadth) ? breadth : fontSize,
    fontName: fontName ?? "",
    direction: isVertical || dir === "rtl" ? dir : "ltr",
    endOfLine: hasEOL === true,
  };
}

function horizontalMetrics(
  page: RendererPage,
  { styles }: TextContent,
  { fontName }: TextRun,
  state: TextFontMemory,
): FontMetrics | null {
  const style = styles[fontName];
  return metricsOf(page, fontName, state) ?? fontMetricsOf(style?.ascent, style?.descent);
}
