import { precisionRecord } from "@app/model/measuring/measurementLabels";
import { type ViewportEntry, viewportVpEntries } from "@quorvel/annotations/model/moves-and-reactions/viewportEntries";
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
      ? [{ id: `page-${page}`, page, name: "Page", box: sheet.cropBox, scale: toEngineScale(scale) }]
      : [];
    const own = [...viewports.filter((viewport) => viewport.page === page), ...whole];
    const told = precisionRecord(precision, own[0]!.scale.world.unit);
    return [[page, viewportVpEntries(own, told, sheet.userUnit)]];
  });
  return new Map(entries);
}
