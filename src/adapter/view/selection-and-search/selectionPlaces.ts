/*
 * Works out where the selection, its handles and certain labels lie in the browser's window. The
 * selected markups are first reduced to one box per page in page units, which wholeOf keeps for as
 * long as the same array is selected and the first sheet keeps its turn. Those boxes then go
 * through clientRects, or through turnedBox and turnedSymbol where a centre and a size are wanted.
 * Pages that can't be placed in the window drop out, so callers get null or an empty list instead
 * of wrong places.
 */
import { isNoScale } from "@app/model/measuring/rules/noScale";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import type { SelectionAndSearchOperations } from "@app/state/engine-access/operations/selectionAndSearch";
import { textEditState } from "@app/state/textEditing";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { shownBounds } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { pathBounds } from "@quorvel/annotations/geometry/paths/path";
import { countStyleOf, isCountMarker, notePosition } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, isShownMarkup } from "@quorvel/annotations/model/markupRecord";
import { readFlag } from "@quorvel/annotations/model/reviewData";
import type { Matrix, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { hangingRect, type ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import {
  inflateRect,
  rectCentre,
  rectFromCoords,
  rectHeight,
  rectUnion,
  rectUnionAll,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { MOST_WITH_HANDLES } from "@quorvel/tools/drawing/selectionOverlay";
import { groupHead } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import type { MarkupEngine } from "../../engine/openDrawing";
import { isTextMarkupWithQuads } from "../../markup-engine/textUnderMarkups";
import { isMixedSelection } from "../../markups/mixedSelection";

type PlaceOperations = Pick<
  SelectionAndSearchOperations,
  | "selectionClientRect"
  | "selectionHandlesClientRects"
  | "noScaleLabelClientRects"
  | "selectedCountSymbol"
  | "selectedMixed"
>;

/** Screen pixels: what the ends of a text markup reach beyond it, and the least size of what is turned. */
const TEXT_ENDS = 10;
const MIN_SIZE = 8;

/** Where the selection stands in the browser's window. */
export function placeOperations(adapter: Adapter): PlaceOperations {
  const { state } = adapter;
  const selected = () => state.doc?.mk?.selection.annotations ?? [];
  // Page indexes start at 0 here, while readerSpace counts from 1.
  const sheetOf = (page: PageIndex) => adapter.readerSpace(page + 1);

  /** A page lies in the window as a plane: three of its points place the thousands of handles that there can be. */
  function clientRects(page: PageIndex, boxes: readonly Rect[]): ClientRect[] {
    // The images of (0, 0), (1, 0) and (0, 1) give the whole matrix. If they land on (100, 900),
    // (102, 900) and (100, 898), it is [2, 0, 0, -2, 100, 900], and a box from (10, 10) to (20,
    // 30) starts at (120, 840), 20 wide and 40 high.
    const origin = adapter.pdfToClient(page, 0, 0);
    const [right, up] = [adapter.pdfToClient(page, 1, 0), adapter.pdfToClient(page, 0, 1)];
    // Either each box gets a rectangle, in the same order, or none does; noScaleLabelClientRects
    // relies on this.
    if (!origin || !right || !up) return [];
    const { x, y } = origin;
    const toClient: Matrix = [right.x - x, right.y - y, up.x - x, up.y - y, x, y];
    return boxes.map((box) => {
      const shown = transformRect(toClient, box);
      return { x: shown.x1, y: shown.y1, width: rectWidth(shown), height: rectHeight(shown) };
    });
  }

  /** The centre of a symbol, and how far its corners are from the middle of its box. */
  function turnedSymbol(page: PageIndex, centre: Point, box: Rect) {
    // The size is half the diagonal, which stays the same however the page is turned. The centre
    // is passed apart from the box because a symbol's position needn't be the middle of its box.
    const [place, middle, corner] = [centre, rectCentre(box), { x: box.x2, y: box.y2 }].map(({ x, y }) =>
      adapter.pdfToClient(page, x, y),
    );
    return place && middle && corner ? { ...place, size: Math.max(MIN_SIZE, pointDistance(middle, corner)) } : null;
  }

  /** The middle of a box, and how far up it reaches from there on the screen. */
  function turnedBox(page: PageIndex, box: Rect) {
    const [shown] = clientRects(page, [box]);
    if (!shown) return null;
    const { x, y, width, height } = shown;
    return { x: x + width / 2, y: y + height / 2, size: Math.max(MIN_SIZE, height / 2) };
  }

  return {
    // Boxes on several pages are joined only in the window, where they share one coordinate
    // system. Null means that nothing is selected or no page can be placed.
    selectionClientRect() {
      const { boxes, hasText } = wholeOf(selected(), sheetOf);
      const rects = [...boxes].flatMap(([page, box]) => clientRects(page, [box]));
      if (rects.length === 0) return null;
      const shown = rects.map(({ x, y, width, height }) => rectFromCoords(x, y, x + width, y + height));
      const around = inflateRect(rectUnionAll(shown), hasText ? TEXT_ENDS : 0);
      return { x: around.x1, y: around.y1, width: rectWidth(around), height: rectHeight(around) };
    },

    selectionHandlesClientRects() {
      const mk = state.doc?.mk;
      const { id: typedId } = textEditState();
      // While the text of a selected markup is being typed, no handles are reported.
      if (!mk || (typedId !== null && mk.selection.has(typedId))) return [];
      const pages = wholeOf(selected(), sheetOf).boxes.keys();
      return [...pages].flatMap((page) => {
        const zoom = state.viewer?.pageView(page)?.zoom;
        // A page without a view has no zoom and is left out.
        return zoom ? clientRects(page, [...selectedLabels(mk, page), ...handles(mk, page, zoom)]) : [];
      });
    },

    noScaleLabelClientRects() {
      const mk = state.doc?.mk;
      if (!mk) return [];
      const unscaled = mk.store.all().filter((markup) => readsWithoutScale(markup) && adapter.shownBy(markup));
      return [...groupBy(unscaled, ({ page }) => page)].flatMap(([page, onPage]) => {
        const ids = new Set(onPage.map(({ id }) => id));
        const labels = mk.takeoff.placedLabels(page).filter(({ id, collapsed }) => !collapsed && ids.has(id));
        const boxes = labels.map(({ box }) => box);
        return clientRects(page, boxes).map((rect, index) => {
          // The index fits because clientRects keeps the order of the labels.
          const { id, box, fontSize } = labels[index];
          // On a turned sheet the sides change places.
          const zoom = (rect.width + rect.height) / (rectWidth(box) + rectHeight(box));
          return { ...rect, id, letterSize: fontSize * zoom };
        });
      });
    },

    selectedCountSymbol() {
      const mk = state.doc?.mk;
      const markers = selected();
      // One markup of another kind is enough for null, and so is a single locked marker below.
      if (!mk || markers.length === 0 || !markers.every(isCountMarker)) return null;
      if (markers.some(({ flags }) => flags.locked) || !adapter.selectionMayEdit()) return null;
      const [first] = markers;
      const { page } = first;
      // A marker without a group head forms a group of its own.
      const groups = groupBy(markers, ({ id }) => groupHead(mk.store, id)?.id ?? id);
      // One member per group stands for it, and only on the first marker's page. That marker's own
      // group has one there, so the list isn't empty.
      const symbols = [...groups.values()].flatMap((members) => members.find((member) => member.page === page) ?? []);
      const place =
        groups.size === 1
          ? turnedSymbol(page, notePosition(first), boundsOnScreen(first, sheetOf))
          : turnedBox(page, rectUnionAll(symbols.map((symbol) => boundsOnScreen(symbol, sheetOf))));
      return place && { ...place, rotation: countStyleOf(first).rotation ?? 0 };
    },

    selectedMixed() {
      const markups = selected();
      const { isMixed, boxes } = wholeOf(markups, sheetOf);
      if (!isMixed || !adapter.selectionMayEdit()) return null;
      // A map keeps the order of insertion, so this is the box on the first markup's page; other
      // pages are left aside.
      const [[page, box]] = boxes;
      const place = turnedBox(page, box);
      return place && { ...place, pdf: rectCentre(box) };
    },
  };
}

interface SelectedWhole {
  readonly boxes: ReadonlyMap<PageIndex, Rect>;
  readonly hasText: boolean;
  readonly isMixed: boolean;
  /** Of the first sheet when it was read. */
  readonly turn: PageRotation | undefined;
}

type SheetOf = (page: PageIndex) => ReaderSpace | null;

/**
 * Keyed by the array itself, so an entry can go with its selection. An array changed in place
 * would keep its old boxes.
 */
const wholes = new WeakMap<readonly Annotation[], SelectedWhole>();

/** Every frame asks for it, and thousands of markups may be selected: it is read once until they change. */
function wholeOf(markups: readonly Annotation[], sheetOf: SheetOf): SelectedWhole {
  const known = wholes.get(markups);
  // Turning a sheet moves the boxes of upright notes though the selection is the same, so the turn
  // is part of what must match.
  const turn = markups.length > 0 ? sheetOf(markups[0].page)?.turn : undefined;
  if (known && known.turn === turn) return known;
  const boxes = new Map<PageIndex, Rect>();
  for (const markup of markups) {
    const { page } = markup;
    const rect = boundsOnScreen(markup, sheetOf);
    const box = boxes.get(page);
    boxes.set(page, box ? rectUnion(box, rect) : rect);
  }
  const whole: SelectedWhole = {
    boxes,
    hasText: markups.some(isTextMarkupWithQuads),
    isMixed: isMixedSelection(markups),
    turn,
  };
  wholes.set(markups, whole);
  return whole;
}

/** The icon of a note hangs upright from its position, which the box in the file only does on an upright sheet. */
function boundsOnScreen(markup: Annotation, sheetOf: SheetOf): Rect {
  const sheet = markup.type === "text" ? sheetOf(markup.page) : null;
  const bounds = shownBounds(markup, sheet?.userUnit);
  // Count markers and all other markups keep their plain bounds, as does a note whose sheet isn't
  // known.
  if (!sheet || markup.type !== "text" || isCountMarker(markup)) return bounds;
  const size = { width: rectWidth(bounds) * sheet.userUnit, height: rectHeight(bounds) * sheet.userUnit };
  return hangingRect(sheet, markup.position, size);
}

/**
 * The flag alone isn't enough: the markup must be shown and its scale must still count as none.
 */
function readsWithoutScale(markup: Annotation): boolean {
  const scale = markup.measure?.settings.scale;
  return !!scale && readFlag(markup.data[MARKUP_DATA_KEYS.noScale]) && isNoScale(scale) && isShownMarkup(markup);
}

function selectedLabels({ takeoff, selection }: MarkupEngine, page: PageIndex): Rect[] {
  const labels = takeoff.placedLabels(page).filter(({ id, collapsed }) => !collapsed && selection.has(id));
  return labels.map(({ box }) => box);
}

/** The edit handles as the tools draw them: white, with a blue rim. */
function handles({ tools, selection }: MarkupEngine, page: PageIndex, zoom: number): Rect[] {
  // Beyond this number no handles are reported, which also spares building the overlay.
  if (selection.size > MOST_WITH_HANDLES) return [];
  return tools.overlay(page, 1 / zoom).flatMap((item: DrawingItem) => {
    if (item.kind !== "path" || !item.stroke || !item.fill) return [];
    const { fill, stroke } = item;
    // Handles are told from other overlay items by these exact colours, so a change of the tools'
    // colours has to be made here too.
    const isWhite = fill.r === 255 && fill.g === 255 && fill.b === 255;
    const isBlue = stroke.colour.r === 0 && stroke.colour.g === 120 && stroke.colour.b === 215;
    const bounds = isWhite && isBlue ? pathBounds(item.path) : null;
    // A stroke lies half outside its path: with a width of 2 the box grows by 1 on each side.
    return bounds ? [inflateRect(bounds, stroke.width / 2)] : [];
  });
}
