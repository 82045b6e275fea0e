import { liveTextBoxFor, onLiveTextBoxChange, onTextEditChange, textEditState } from "@app/state/textEditing";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import { applyLabelFit } from "@quorvel/annotations/measuring/labels/placement/lineFit";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { ORIGIN } from "@quorvel/core/geometry/point";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { MovingMarkups } from "@quorvel/tools/drawing/base/tool";
import type { MarkupSource } from "@quorvel/viewer/layers/markup-and-highlight/markupSource";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine, OpenDrawing } from "../engine/openDrawing";
import { holdsMeasurements } from "../measuring/tool-controller/measureLabels";
import { highlightFrame } from "./highlightedBox";

/** Markups that a drag moves as one. */
interface ShiftedMarkups {
  readonly moving: MovingMarkups;
  readonly unitsPerPixel: number;
  /** Null until somebody asks. Nobody does while all of a page moves: then its picture does. */
  annotations: readonly Annotation[] | null;
  /** As they were placed before the drag. */
  readonly labels: readonly PlacedLabel[];
  /** Labels and symbols that go along, and those of the markups that stay. */
  readonly along: readonly DrawingItem[];
  readonly resting: readonly DrawingItem[];
}

/** What the markup layer of the viewer paints for the drawing in front. */
export function markupSourceOf(adapter: Adapter, open: OpenDrawing, mk: MarkupEngine): MarkupSource {
  const { tools, takeoff, selection } = mk;
  const displayed = (markup: Annotation) => withLiveText(markup) ?? adapter.displayed(markup);
  const allDisplayed = (markups: readonly Annotation[]) => markups.flatMap((markup) => displayed(markup) ?? []);
  const asShown = (page: PageIndex, unitsPerPixel: number, markups: readonly Annotation[]) =>
    takeoff.withGaps(page, unitsPerPixel, allDisplayed(markups));

  let shifted: ShiftedMarkups | null = null;

  /** Made once for a drag: no step of it looks at each of the thousands that it moves. */
  function shiftedOn(page: PageIndex, unitsPerPixel: number): ShiftedMarkups | null {
    const moving = tools.shift?.moving;
    if (moving?.page !== page) return null;
    if (shifted?.moving === moving && shifted.unitsPerPixel === unitsPerPixel) return shifted;
    // The next layout does without those that move, also when somebody zooms during the drag.
    const labels = shifted?.moving === moving ? shifted.labels : takeoff.placedLabels(page);
    const along = holdsMeasurements(adapter.drawable(page))
      ? takeoff.overlayOf(page, unitsPerPixel, adapter.withoutOwnLooks(movingOn(page, moving)), labels)
      : [];
    const resting = takeoff.overlay(page, unitsPerPixel);
    shifted = { moving, unitsPerPixel, annotations: null, labels, along, resting };
    return shifted;
  }

  function movingOn(page: PageIndex, { ids }: MovingMarkups): Annotation[] {
    return adapter.drawable(page).filter(({ id }) => ids.has(id));
  }

  return {
    annotationsOn(page, unitsPerPixel) {
      shiftedOn(page, unitsPerPixel); // it needs the labels as they are before this lays them out
      return asShown(page, unitsPerPixel, adapter.onSheet(page));
    },
    keyOn: (page) => adapter.drawable(page),

    liveOn(page, unitsPerPixel) {
      const shift = shiftedOn(page, unitsPerPixel);
      if (shift) {
        const { moving, along } = shift;
        return {
          ids: moving.ids,
          key: [moving],
          shift: { by: tools.shift?.by ?? ORIGIN, overlay: along },
          get annotations() {
            shift.annotations ??= applyLabelFit(allDisplayed(movingOn(page, moving)), shift.labels);
            return shift.annotations;
          },
        };
      }
      const ids = tools.previewIds;
      if (ids.size === 0) return null;
      const markups = adapter.onSheet(page);
      const still = markups.filter(({ id }) => !ids.has(id));
      return {
        ids,
        annotations: asShown(
          page,
          unitsPerPixel,
          markups.filter(({ id }) => ids.has(id)),
        ),
        key: [adapter.drawable(page), textEditState().id, takeoff.gapSignature(page, unitsPerPixel, still)],
      };
    },

    overlayOn(page, unitsPerPixel) {
      const { highlight } = open;
      const { id } = textEditState();
      const isTyping = id !== null && selection.has(id);
      return [
        ...(shiftedOn(page, unitsPerPixel)?.resting ?? takeoff.overlay(page, unitsPerPixel)),
        ...(highlight?.page === page ? [highlightFrame(highlight.box, unitsPerPixel)] : []),
        ...(isTyping ? (tools.active?.overlay(page, unitsPerPixel) ?? []) : tools.overlay(page, unitsPerPixel)),
      ];
    },
  };
}

/** The free text that grows while it is typed; always the same object for the same box, so that its drawing is kept. */
const grown = new WeakMap<object, Annotation>();

function withLiveText(markup: Annotation): Annotation | null {
  const live = liveTextBoxFor(markup);
  if (!live) return null;
  const known = grown.get(live) ?? updateAnnotation(markup, { box: live.box, callout: live.callout });
  grown.set(live, known);
  return known;
}

/** Paints again what the state of the editor changes. The answer ends that. */
export function followTextEditing(viewer: PdfViewer, mk: MarkupEngine): () => void {
  let page: PageIndex | undefined;
  const redraw = () => {
    const before = page;
    const { id } = textEditState();
    page = id === null ? undefined : mk.store.get(id)?.page;
    for (const index of new Set([before, page])) if (index !== undefined) viewer.markup.invalidate(index);
  };
  const offs = [onTextEditChange(redraw), onLiveTextBoxChange(redraw)];
  return () => {
    for (const off of offs) off();
  };
}
