import { promptAnchors } from "@app/commands/markup-and-view/panels";
import type { Calibration } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import type { FloatingSurface } from "@app/state/floatingSurfaces";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { type CornerAnchor, type Obstacle, placeInCorner } from "@quorvel/viewer/navigation/cornerPlacement";
import { FLOAT_MARGIN } from "./rememberedPlace";

const DETAILS_ANCHORS: readonly CornerAnchor[] = ["top-right", "bottom-right", "top-left", "bottom-left"];

/** The cards over the drawing. */
export type CardId = FloatingSurface | "find-similar";

/** How bad it is to cover something, beside covering the drawing itself. */
const CARD_WEIGHT = 50;
const SELECTION_WEIGHT = 20;
/** Under the selection, with its handles: the bar of what can be done with it, which comes at the same time as a card. */
const SELECTION_BAR = { handles: 24, height: 48 };

/** Messages that find no room in the page bar, or take more lines, stand over the lowest strip of the drawing. */
const MESSAGE_ROOM = 40;

/** The corner in which a card hides least of the drawing and of what the person works on. */
export function cornerPlace(id: CardId, container: HTMLElement, card: HTMLElement): Point {
  const origin = container.getBoundingClientRect();
  const inside = ({ x, y, width, height }: ClientRect, weight: number, grown: Partial<Rect> = {}): Obstacle => {
    const { x1 = 0, y1 = 0, x2 = 0, y2 = 0 } = grown;
    const [left, top] = [x - origin.x, y - origin.y];
    return { x1: left - x1, y1: top - y1, x2: left + width + x2, y2: top + height + y2, weight };
  };
  const boxOf = (element: Element) => inside(element.getBoundingClientRect(), CARD_WEIGHT);
  const others = [...container.querySelectorAll(".card, .float-bar")].filter((element) => element !== card).map(boxOf);

  const { tool, calibration } = appStore.get();
  const viewportPending = measureStore.get().pendingViewport !== null;
  const calibrating = tool === "calibrate" || calibration !== null;
  const isCalibration = id === "measure-prompt" && calibrating && !viewportPending;
  const line = isCalibration && calibration ? lineBox(calibration) : null;
  const selection = isCalibration ? null : callEngine("Placing a card", (adapter) => adapter.selectionClientRect());
  const zoom = card.firstElementChild?.currentCSSZoom ?? 1;
  const underSelection = SELECTION_BAR.handles + SELECTION_BAR.height * zoom;
  const obstacles = [
    ...others,
    ...(isCalibration ? [...container.querySelectorAll("[data-calibration-line] *")].map(boxOf) : pages(inside)),
    ...(line ? [inside(line, CARD_WEIGHT, { x1: 8, y1: 8, x2: 8, y2: 8 })] : []),
    ...(selection ? [inside(selection, SELECTION_WEIGHT, { x1: 16, y1: 48, x2: 16, y2: underSelection })] : []),
  ];
  const anchors = id === "measure-prompt" ? promptAnchors({ calibrating, viewportPending }) : undefined;
  const room = { x1: 0, y1: 0, x2: container.offsetWidth, y2: container.offsetHeight - MESSAGE_ROOM * zoom };
  const size = { width: card.offsetWidth, height: card.offsetHeight };
  const place = placeInCorner(room, size, obstacles, {
    anchors: id === "measure-details" ? DETAILS_ANCHORS : anchors,
    margin: FLOAT_MARGIN,
  });
  return { x: place.x1, y: place.y1 };
}

function lineBox({ page, start, end }: Calibration): ClientRect | null {
  return callEngine("Placing a card", (adapter) => adapter.pdfSpanClientRect(page - 1, start, end)) ?? null;
}

function pages(inside: (rect: ClientRect, weight: number) => Obstacle): Obstacle[] {
  const found = callEngine("Placing a card", (adapter) => {
    const handles = adapter.engineHandles();
    return handles?.viewer.builtPages.flatMap((page) => {
      const { x1, y1, x2, y2 } = handles.backend.geometry(page).cropBox;
      return adapter.pdfSpanClientRect(page, { x: x1, y: y1 }, { x: x2, y: y2 }) ?? [];
    });
  });
  return (found ?? []).map((rect) => inside(rect, 1));
}
