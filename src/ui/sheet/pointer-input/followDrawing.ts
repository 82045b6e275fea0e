import { awaitFirstPaint } from "@app/adapter/documents/lifecycle/awaitFirstPaint";
import { listDocumentMedia, refreshDocumentMedia } from "@app/commands/pages/media/documentMedia";
import { onDrawingChange } from "@app/state/drawing/changes";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { isPartlyShown, onPartlyShown } from "@app/state/partlyShown";
import { NO_MEDIA } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { wait } from "@quorvel/core/events/wait";
import { followLinks, refreshLinks } from "../links/frontLinks";
import { engineHandles } from "../menu-actions/selectedText";
import { stopAutoScroll } from "../view-modes/autoScroll";
import { clearTextSelection, followTextSelection } from "./textSelection";
import { forgetGestures } from "./viewInput";

/** Keeps links, page texts and what the drawing carries beside its sheets to the drawing in front. */
export function followDrawings(): () => void {
  let leave: (() => void) | null = null;
  const follow = () => {
    leave?.();
    const handles = frontDrawing() && engineHandles();
    leave = handles ? followDrawing(handles) : null;
  };
  const off = onFrontChange(follow);
  follow();
  return () => {
    off();
    leave?.();
  };
}

function followDrawing(handles: EngineHandles): () => void {
  const { viewer, backend } = handles;
  const isInFront = () => engineHandles()?.backend === backend;
  let isPainted = false;
  const warmText = () => {
    if (!isPainted || !isInFront()) return;
    const { seenText } = engineHandles() ?? {}; // another one takes its place once the drawing's layers are known
    seenText?.get(viewer.currentPage).catch(() => {}); // then nothing can be selected
  };
  let pageIds = frontDrawing()?.pageIds;
  const followPages = () => {
    const now = frontDrawing()?.pageIds;
    if (!isInFront() || now === pageIds) return;
    pageIds = now;
    listDocumentMedia();
    refreshLinks();
  };
  const notePartlyShown = () => viewerStore.set({ isPartlyShown: isPartlyShown(backend) });
  notePartlyShown();
  const offs = [
    onPartlyShown(notePartlyShown),
    followLinks(handles),
    onDrawingChange(followPages),
    viewer.events.on("page-changed", warmText),
    viewer.events.on("page-shown", warmText), // with another choice of layers, its text is read anew
    viewer.events.on("zoom-changed", clearTextSelection),
    viewer.events.on("pages-remapped", clearTextSelection), // it would mark the text of another page
  ];
  viewer.element.addEventListener("scroll", followTextSelection, { passive: true });
  const resized = new ResizeObserver(followTextSelection); // after the viewer's own, which moves the pages
  resized.observe(viewer.element);
  void awaitFirstPaint(viewer)
    .then(async () => {
      // The browser shows the picture before anything else is read.
      await wait(50);
      isPainted = true;
      warmText();
      if (!isInFront()) return;
      await refreshDocumentMedia(handles);
      refreshLinks(); // sounds are marked among them
    })
    .catch((error) => console.error("What the drawing carries could not be read:", error));
  return () => {
    for (const off of offs) off();
    viewer.element.removeEventListener("scroll", followTextSelection);
    resized.disconnect();
    forgetGestures();
    stopAutoScroll();
    viewer.highlights.clear("selection");
    viewerStore.set({ textSelection: null, menu: null, linkHover: null, media: NO_MEDIA, isPartlyShown: false });
  };
}
