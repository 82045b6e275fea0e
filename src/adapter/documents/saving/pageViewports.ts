import { precisionRecord } from "@app/model/measuring/measurementLabels";
import type { Drawing } from "@app/state/drawing/drawing";
import {
  type ViewportEntry,
  viewportVpEntries,
  WHOLE_PAGE,
} from "@quorvel/annotations/model/moves-and-reactions/viewportEntries";
import type { Viewport } from "@quorvel/annotations/model/quantities/viewports";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { toEngineScale } from "../../engine/engineScale";

export interface ScaledPages {
  /** The scales of whole pages. */
  readonly pageScales: ReadonlyMap<PageNumber, DrawingScale>;
  /** Those of parts of them. */
  readonly viewports: readonly Viewport[];
  /** Undefined for a page that the file lacks. */
  readonly pageAt: (page: PageIndex) => { readonly cropBox: Rect; readonly userUnit: number } | undefined;
  /** As tools have it. */
  readonly precision: number;
}

/** The scales of whole pages and of parts of them, as other programs read them. */
export function pageViewports({
  pageScales,
  viewports,
  pageAt,
  precision,
}: ScaledPages): ReadonlyMap<PageIndex, readonly ViewportEntry[]> {
  const pages = new Set([...viewports.map(({ page }) => page), ...[...pageScales.keys()].map((number) => number - 1)]);
  const entries = [...pages].flatMap((page): [PageIndex, readonly ViewportEntry[]][] => {
    const sheet = pageAt(page);
    if (!sheet) return [];
    const scale = pageScales.get(page + 1);
    const whole: Viewport[] = scale
      ? [{ id: `page-${page}`, page, name: WHOLE_PAGE, box: sheet.cropBox, scale: toEngineScale(scale) }]
      : [];
    const own = [...viewports.filter((viewport) => viewport.page === page), ...whole];
    const told = precisionRecord(precision, own[0]!.scale.world.unit);
    return [[page, viewportVpEntries(own, told, sheet.userUnit)]];
  });
  return new Map(entries);
}

/** The names of the pages that have had a scale since a drawing was opened: its file may still tell of it. */
const measuredPages = new WeakMap<Drawing, Set<string>>();

export function noteMeasured(drawing: Drawing, pages: Iterable<PageIndex>): ReadonlySet<string> {
  const noted = measuredPages.get(drawing) ?? new Set();
  measuredPages.set(drawing, noted);
  for (const page of pages) if (drawing.pageIds[page] !== undefined) noted.add(drawing.pageIds[page]);
  return noted;
}

/** With an empty list for each page that has lost its scales: other programs would go on measuring by them. */
export function withLostScales(
  drawing: Drawing,
  viewports: ReadonlyMap<PageIndex, readonly ViewportEntry[]>,
): ReadonlyMap<PageIndex, readonly ViewportEntry[]> {
  const noted = noteMeasured(drawing, viewports.keys());
  const lost = drawing.pageIds.flatMap((id, page) => (noted.has(id) && !viewports.has(page) ? [page] : []));
  return lost.length > 0 ? new Map([...viewports, ...lost.map((page) => [page, []] as const)]) : viewports;
}
