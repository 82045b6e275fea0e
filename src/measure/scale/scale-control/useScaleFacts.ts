import { GROUND_TEXT } from "@app/adapter/markups/rows/scaleTexts";
import { rememberedToolScale } from "@app/adapter/tools/toolSets";
import type { MarkupRow } from "@app/model/markupRow";
import { carriesQuantityLabel, worksWithScale } from "@app/model/measuring/quantity-units/measureTools";
import { scaleRatioText } from "@app/model/measuring/quantity-units/scaleRatios";
import { needsNoScaleNote } from "@app/model/measuring/rules/noScale";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { measureStore, type ViewportRow } from "@app/state/panel-stores/measureStore";
import { useStore } from "@app/state/useStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { useMemo } from "react";
import { geoStore } from "../../geo/geoStore";

/** Which scale holds where the person is at work, and whether one is missing. */
export interface ScaleFacts {
  readonly page: PageNumber;
  readonly pageScale: DrawingScale | null;
  /** Those of the page. */
  readonly viewports: readonly ViewportRow[];
  /** Null until the drawing has been read so far that its own scales are known. */
  readonly text: string | null;
  /** Nothing is set before: what the file has would come over it. */
  readonly isRead: boolean;
  /** The tool in hand needs a scale, and there is none. */
  readonly isMissing: boolean;
  /** A measuring tool is in hand, a measurement is selected, or the measuring tools are shown. */
  readonly isWanted: boolean;
  readonly needsNote: boolean;
}

export function useScaleFacts(): ScaleFacts {
  const page = useAppStore((state) => state.page);
  const tool = useAppStore((state) => state.tool);
  const ribbon = useAppStore((state) => state.ribbon);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const selection = useAppStore((state) => state.selection);
  const markups = useAppStore((state) => state.markups);
  const ratios = useAppStore((state) => state.scaleRatios);
  const toCome = useAppStore((state) => state.comingScales);
  const isTold = toCome !== null && toCome !== "unknown" && (toCome.page === null || toCome.page === page);
  const coming = isTold ? toCome : null;
  const pageScale = useAppStore(({ scales }) => (coming?.scales ?? scales)[page] ?? null);
  const isRead = useAppStore((state) => !state.areMarkupsAwaited);
  const savedTool = useAppStore((state) => state.activeSavedTool);
  const allViewports = useStore(measureStore, (state) => coming?.viewports ?? state.viewports);
  const hasMap = useStore(geoStore, ({ regions }) => regions.has(page - 1));

  const viewports = allViewports.filter((viewport) => viewport.page === page);
  const toolScale = savedTool ? rememberedToolScale(savedTool) : null;
  const selected = useMemo(() => selectedMeasurements(markups, selection), [markups, selection]);
  const [only] = selection.length === 1 ? selected : [];
  // One that was left selected on another page tells nothing of the scale that is set and measured by here.
  const selectedScale = only?.page === page && !only.measurement.noScale ? only.measurement.scale : undefined;
  const ownScale = toolScale ?? pageScale;
  const ownText = scaleRatioText(ownScale, ratios);
  // What lies on a map follows no other scale: that is for what stands beside it.
  const pageText = hasMap ? (ownScale ? `${GROUND_TEXT}, ${ownText}` : GROUND_TEXT) : ownText;
  const isBare = !pageScale && viewports.length === 0 && !hasMap;
  const isKnown = toCome === null || coming !== null || hasMap || toolScale !== null;
  return {
    page,
    pageScale,
    viewports,
    text: selectedScale || (isKnown ? pageText : null),
    isRead,
    isMissing: isKnown && isBare && !toolScale && !selectedScale && carriesQuantityLabel(tool),
    isWanted: worksWithScale(tool) || selected.length > 0 || (ribbon === "measure" && isReady),
    needsNote:
      isKnown &&
      needsNoScaleNote(tool, {
        hasScale: pageScale !== null || toolScale !== null,
        hasViewports: viewports.length > 0,
        hasGroundMap: hasMap,
        selectsNoScale: selected.some(({ measurement }) => measurement.noScale),
      }),
  };
}

function selectedMeasurements(markups: readonly MarkupRow[], selection: readonly string[]) {
  if (selection.length === 0) return [];
  const ids = new Set(selection);
  return markups.flatMap(({ id, page, measurement }) => (measurement && ids.has(id) ? [{ page, measurement }] : []));
}
