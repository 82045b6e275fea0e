import { liveTextBoxFor, onLiveTextBoxChange, onTextEditChange, textEditState } from "@app/state/textEditing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { MarkupSource } from "@quorvel/viewer/layers/markup-and-highlight";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine, OpenDrawing } from "../engine/openDrawing";
import { highlightFrame } from "./highlightedBox";

/** What the markup layer of the viewer paints for the drawing in front. */
export function markupSourceOf(adapter: Adapter, open: OpenDrawing, mk: MarkupEngine): MarkupSource {
  const { tools, takeoff, selection } = mk;
  const displayed = (markup: Annotation) => withLiveText(markup) ?? adapter.displayed(markup);
  const asShown = (page: PageIndex, unitsPerPixel: number, markups: readonly Annotation[]) =>
    takeoff.withGaps(
      page,
      unitsPerPixel,
      markups.flatMap((markup) => displayed(markup) ?? []),
    );

  return {
    annotationsOn: (page, unitsPerPixel) => asShown(page, unitsPerPixel, adapter.onSheet(page)),

    liveOn(page, unitsPerPixel) {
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
        ...takeoff.overlay(page, unitsPerPixel),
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
