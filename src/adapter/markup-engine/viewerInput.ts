import { appStore } from "@app/state/app-store/appStore";
import { onFrontChange } from "@app/state/drawing/front";
import { viewInputHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { textEditState } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { DrawingTool } from "@quorvel/tools/drawing/base/drawingTool";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../engine/adapter";

/** Hands what happens on the pages to the labels of measurements, the view and the tools, in this order. */
export function wireViewer(adapter: Adapter, viewer: PdfViewer): void {
  const { state } = adapter;
  const { events } = viewer;
  const engine = () => state.doc?.mk ?? null;
  viewer.setDragAutoScroll(() => !viewerStore.get().presentation && (engine()?.tools.autoScrollAllowed ?? true));

  /** The press that ends the typing of a text must not begin the next one, nor must the finger that joins it to zoom. */
  const endingTyping = new Set<number>();
  onFrontChange(() => endingTyping.clear()); // without a drawing nobody hears that a finger is lifted
  const handToTools = (pointer: ViewerPointer) => {
    const isKept = endingTyping.has(pointer.pointerId) && (state.toolId === "freeText" || state.toolId === "callout");
    if (!isKept) engine()?.tools.handlePointer(pointer);
  };

  events.on("pointer", (pointer) => {
    const { phase, pointerId } = pointer;
    if (phase === "down" && (textEditState().id !== null || endingTyping.size > 0)) endingTyping.add(pointerId);
    if (engine()?.tools.stylusMode && pointer.pointerKind === "touch") handToTools(pointer);
    else if (!engine()?.takeoff.pointer(pointer) && !viewInputHooks.pointer?.(pointer)) handToTools(pointer);
    if (phase === "up" || phase === "cancel") endingTyping.delete(pointerId);
  });
  events.on("double-click", (pointer) => {
    const mk = engine();
    if (mk?.takeoff.doubleClick(pointer) || viewInputHooks.doubleClick?.(pointer)) return;
    if (!adapter.editTextAt(pointer)) mk?.tools.handleDoubleClick(pointer);
  });
  events.on("context-menu", (pointer) => {
    if (!viewInputHooks.contextMenu?.(pointer)) engine()?.tools.handleContextMenu(pointer);
  });

  /** The command deletes markups: it says what went, and why something stays. Tools for page content delete that. */
  const deletesSelection = ({ key }: ViewerKey) => {
    const tool = engine()?.tools.active;
    return (key === "Delete" || key === "Backspace") && tool instanceof DrawingTool && !tool.inProgress;
  };
  const toolsUse = (key: ViewerKey) => !deletesSelection(key) && (engine()?.tools.handleKey(key) ?? false);

  let isKeyUsed = false;
  events.on("key", (key) => {
    isKeyUsed = !viewInputHooks.key?.(key) && (toolsUse(key) || (isPlainEnter(key) && adapter.editSelectedText()));
    if (isKeyUsed && key.phase === "down") state.lastHandledKey = { key: key.key, time: performance.now() };
  });
  // After the viewer's own listener: a key that moved a markup must not scroll the page too.
  viewer.element.addEventListener("keydown", (event) => isKeyUsed && event.preventDefault());

  events.on("zoom-changed", ({ zoom }) => appStore.set({ zoom }));
  events.on("rotation-changed", ({ rotation }) => appStore.set({ viewTurn: rotation }));
  events.on("page-changed", ({ page }) => {
    appStore.set({ page: page + 1 });
    if (!engine()) return;
    adapter.warmSnap(page);
    adapter.refreshActiveMeasureTool();
  });
}

function isPlainEnter({ key, phase, repeat, inEditable, ctrl, alt, meta, shift }: ViewerKey): boolean {
  return key === "Enter" && phase === "down" && !(repeat || inEditable || ctrl || alt || meta || shift);
}
