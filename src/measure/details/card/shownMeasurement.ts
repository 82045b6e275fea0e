import { toEngineScale } from "@app/adapter/engine/engineScale";
import { GROUND_TEXT } from "@app/adapter/markups/rows/scaleTexts";
import { rememberedToolScale } from "@app/adapter/tools/toolSets";
import { measureKindLabels } from "@app/commands/measuring/detailFields";
import type { MarkupRow } from "@app/model/markupRow";
import type { MeasureDetails } from "@app/model/measuring/measureDetails";
import { carriesQuantityLabel, worksWithScale } from "@app/model/measuring/quantity-units/measureTools";
import { scaleRatioText } from "@app/model/measuring/quantity-units/scaleRatios";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { selectedMeasurement } from "@app/state/floatingSurfaces";
import { useStore } from "@app/state/useStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { scaleKey } from "@quorvel/measure/scales/scale";
import { draftStore } from "../../draftStore";
import { geoStore } from "../../geo/geoStore";
import { measureDetailsOf } from "../edits/measureDetailsOf";

export interface ShownMeasurement {
  readonly details: MeasureDetails;
  /** What is in the drawing already. */
  readonly markup: Annotation | null;
  readonly row: MarkupRow | null;
}

/** The measurement that the person works on: selected, being drawn, or the last one of the tool in hand. */
export function useShownMeasurement(): ShownMeasurement | null {
  const tool = useAppStore((state) => state.tool);
  const selected = useAppStore(selectedMeasurement);
  const markups = useAppStore((state) => state.markups);
  useAppStore((state) => state.viewTurn); // X, Y and angle are told as the sheet is seen
  const { draft, lastAdded } = useStore(draftStore, (state) => state);
  const empty = useEmptyDetails(tool);

  if (tool === "select") return selected && detailsOfRow(selected);
  if (!worksWithScale(tool)) return null;
  const names = namesOf(tool);
  const drawn = draft?.measure
    ? callEngine("Reading the measurement", () => measureDetailsOf(draft, names, true))
    : null;
  if (drawn) return { details: drawn, markup: null, row: null };
  const last = lastAdded?.tool === tool ? rowOfMarkup(lastAdded.id, markups) : undefined;
  // A measuring tool selects what is there already, too.
  const row = selected ?? last;
  const kind = row && row.id !== last?.id ? row.kind : tool;
  return (row && detailsOfRow(row, kind)) ?? { details: empty, markup: null, row: null };
}

function namesOf(kind: string): Pick<MeasureDetails, "title" | "icon" | "valueLabel"> {
  return { ...measureKindLabels(kind), icon: kind };
}

function detailsOfRow(row: MarkupRow, kind: string = row.kind): ShownMeasurement | null {
  const found = callEngine("Reading the measurement", (adapter) => {
    const markup = adapter.annotationStore()?.get(row.id);
    if (!markup || !row.measurement) return null;
    if (row.kind === "count") return { details: countDetails(row.measurement.value), markup, row };
    const names = kind === "arc" ? { ...namesOf("length"), icon: "arc" } : namesOf(kind);
    const details = measureDetailsOf(markup, names);
    return details && { details, markup, row };
  });
  return found ?? null;
}

/** A member of a group of count markers has no row of its own. */
function rowOfMarkup(id: string, markups: readonly MarkupRow[]): MarkupRow | undefined {
  const rootId = callEngine("Reading the measurement", (adapter) => adapter.groupRootId(id));
  return markups.find((row) => row.id === id) ?? markups.find((row) => row.id === rootId);
}

const NOTHING_DRAWN = {
  scaleText: "",
  scaleKey: "",
  precision: 0,
  valueText: "",
  metresPerPoint: 0,
  system: "metric",
  formatLength: () => "",
  editable: false,
  drafting: false,
} as const;

function countDetails(count: number): MeasureDetails {
  return { ...namesOf("count"), ...NOTHING_DRAWN, shape: { kind: "count", count } };
}

/** What is known before anything is drawn: the scale and the precision. */
function useEmptyDetails(tool: string): MeasureDetails {
  const page = useAppStore((state) => state.page);
  const pageScale = useAppStore(({ scales }) => scales[page]);
  const hasMap = useStore(geoStore, ({ regions }) => regions.has(page - 1));
  const savedTool = useAppStore((state) => state.activeSavedTool);
  const ratios = useAppStore((state) => state.scaleRatios);
  const precision = useAppStore(({ measure }) => measure.precision);
  const scale = (savedTool ? rememberedToolScale(savedTool) : null) ?? pageScale;
  if (tool === "count") return countDetails(0);
  const scaleText = scale ? scaleRatioText(scale, ratios) : hasMap ? GROUND_TEXT : "";
  return {
    ...namesOf(tool),
    ...NOTHING_DRAWN,
    shape: null,
    precision,
    scaleText: carriesQuantityLabel(tool) ? scaleText : "",
    scaleKey: scale ? scaleKey(toEngineScale(scale)) : "",
  };
}
