/*
 * Gathers what decides which surfaces float over the sheet from the app, viewer and measure
 * stores, and from the browser's focus and window width. The hook reduces most of it to plain
 * booleans and passes everything to `visibleSurfaces`, which makes the choice. Focus and width
 * live outside the stores, so they come in through `useSyncExternalStore` with a subscribe
 * function each.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import {
  type FloatingSurface,
  isNarrowWindow,
  selectedMeasurement,
  visibleSurfaces,
} from "@app/state/floatingSurfaces";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { useStore } from "@app/state/useStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { useSyncExternalStore } from "react";

/** What floats over the sheet at the moment. */
export function useSurfaces(): readonly FloatingSurface[] {
  const panels = useAppStore((state) => state.panels);
  const takeover = useViewerStore(
    ({ presentation, readMode, compare }) => presentation || readMode || compare !== null,
  );
  return visibleSurfaces({
    ready: useAppStore(({ doc }) => doc.phase === "ready"),
    takeover,
    calibrating: useAppStore(({ calibration }) => calibration !== null),
    viewportPending: useStore(measureStore, ({ pendingViewport }) => pendingViewport !== null),
    rescaleOffer: useStore(measureStore, (state) => state.rescaleOffer !== null),
    tool: useAppStore((state) => state.tool),
    selection: useAppStore((state) => state.selection.length),
    multiSelect: useAppStore((state) => state.selection.length > 1 && state.panels.right === "notes"),
    measurementSelected: useAppStore((state) => selectedMeasurement(state) !== null),
    typing: useSyncExternalStore(followFocus, isTypingOnSheet),
    narrow: useSyncExternalStore(followResize, () => isNarrowWindow()),
    panels,
  });
}

/**
 * Runs as a snapshot at each render and focus event, so it returns a plain boolean that React can
 * compare. Single-line inputs don't count.
 */
function isTypingOnSheet(): boolean {
  const { activeElement } = document;
  return (
    activeElement instanceof HTMLElement &&
    (activeElement.isContentEditable || activeElement.tagName === "TEXTAREA") &&
    activeElement.closest(".viewport-room") !== null &&
    activeElement.closest(".note-popup") === null // it is one of those surfaces itself
  );
}

/**
 * `focusin` and `focusout` bubble up to the document, which `focus` and `blur` don't. Being
 * declared outside the hook keeps the function's identity, so React doesn't subscribe anew at each
 * render.
 */
function followFocus(listener: () => void): () => void {
  document.addEventListener("focusin", listener);
  document.addEventListener("focusout", listener);
  return () => {
    document.removeEventListener("focusin", listener);
    document.removeEventListener("focusout", listener);
  };
}

function followResize(listener: () => void): () => void {
  window.addEventListener("resize", listener);
  return () => window.removeEventListener("resize", listener);
}
