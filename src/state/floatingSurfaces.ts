import { type ToolKind, toolRegistry } from "@app/model/tool-registry/toolRegistry";
import type { MarkupRow } from "../model/markupRow";
import { rowsById } from "../model/rowsById";
import type { AppState, PanelState } from "./app-store/appState";

/** What floats over the sheet. */
export type FloatingSurface = "measure-prompt" | "measure-details" | "markup-popup" | "page-nav";

/** What decides which of them show. */
export interface SurfaceFacts {
  /** A drawing is ready. */
  readonly ready: boolean;
  /** A presentation, read mode or a comparison has the sheet to itself. */
  readonly takeover: boolean;
  readonly calibrating: boolean;
  readonly viewportPending: boolean;
  readonly rescaleOffer: boolean;
  readonly tool: ToolKind;
  /** How many markups are selected. */
  readonly selection: number;
  /** The comments panel speaks for the selection. */
  readonly multiSelect: boolean;
  /** The one selected markup is a measurement. */
  readonly measurementSelected: boolean;
  /** A text is being typed on the sheet. */
  readonly typing: boolean;
  readonly narrow: boolean;
  readonly panels: Pick<PanelState, "left" | "right">;
}

const NARROW_WINDOW = 900;

/** A narrow window has room for one side panel. */
export function isNarrowWindow(): boolean {
  return window.innerWidth <= NARROW_WINDOW;
}

/** The row of the one measurement that is selected. Count markers are selected with their whole group, which is one. */
export function selectedMeasurement({ selection, markups }: Pick<AppState, "selection" | "markups">): MarkupRow | null {
  if (selection.length === 0) return null;
  const byId = rowsById(markups);
  const first = selection.findIndex((id) => byId.has(id));
  const row = first < 0 ? undefined : byId.get(selection[first]!);
  if (!row?.measurement || selection.slice(first + 1).some((id) => id !== row.id && byId.has(id))) return null;
  return selection.length === 1 || row.kind === "count" ? row : null;
}

/** The details of a measurement show while one is drawn, and for the one that is selected. */
function showsMeasureDetails(tool: ToolKind, measurementSelected: boolean): boolean {
  return tool === "select" ? measurementSelected : toolRegistry.some(({ id, measure }) => id === tool && measure);
}

export function visibleSurfaces(facts: SurfaceFacts): readonly FloatingSurface[] {
  if (!facts.ready || facts.takeover) return [];
  const { calibrating, viewportPending, rescaleOffer, tool, panels } = facts;
  const asks = calibrating || viewportPending || rescaleOffer;
  const hasRoom = !facts.narrow || (panels.left === null && panels.right === null);
  const selects = tool === "select" && facts.selection > 0 && !facts.multiSelect;
  const shows: { readonly [surface in FloatingSurface]: boolean } = {
    "measure-prompt": asks || tool === "calibrate",
    "measure-details": !asks && hasRoom && showsMeasureDetails(tool, facts.measurementSelected),
    "markup-popup": selects && !facts.typing && hasRoom,
    "page-nav": true,
  };
  return (Object.keys(shows) as FloatingSurface[]).filter((surface) => shows[surface]);
}
