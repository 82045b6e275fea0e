/*
 * Puts the sheet's pointer, key and view functions into two shared hook tables, subscribes to the
 * store and to browser events, and returns one function that takes the hooks and listeners away
 * again. While installed, pointer events go through routeViewPointer, keys are held back while the
 * sheet is only looked at, and app store changes can end read mode or a presentation. The tables
 * hold one entry per name, so a second install would overwrite the first, and undoing either would
 * remove the entries for both.
 */
import { appStore } from "@app/state/app-store/appStore";
import { viewInputHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { ViewerKey } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { followRemoteTarget } from "../links/following";
import { openPageMenu } from "../menu-actions/openMenus";
import { isReadingArticle, startArticleReading } from "../view-modes/articleReading";
import { isAutoScrolling, stopAutoScroll } from "../view-modes/autoScroll";
import { applyFieldHighlight, wakePageBar } from "../view-modes/pageBar";
import { notePlace } from "../view-modes/placeHistory";
import { setPresentation } from "../view-modes/presentation";
import { setReadMode } from "../view-modes/readMode";
import { visiblePageArea } from "../view-modes/shownPlace";
import { followDrawings } from "./followDrawing";
import { followHands, holdForNext, holdInput } from "./heldInput";
import { routeViewPointer, selectWordAt } from "./viewInput";

/** Gives the pointer its meaning over the sheet. The answer ends that. */
export function installViewInput(): () => void {
  Object.assign(viewInputHooks, {
    pointer: routeViewPointer,
    doubleClick: selectWordAt,
    contextMenu: openPageMenu,
    key: isKeyOfView,
  });
  Object.assign(viewHooks, { visiblePageArea, followRemoteTarget, startArticleReading, holdInput, holdForNext });
  applyFieldHighlight();
  wakePageBar();
  // Each entry gives back its own undo, so whatever is added to this list is also taken off on
  // removal.
  const offs = [
    followHands(),
    appStore.subscribe(notePlace),
    appStore.subscribe(endModesWithoutDrawing),
    followDrawings(),
    listen(window, "pointermove", wakePageBar),
    listen(document, "fullscreenchange", () => document.fullscreenElement || setPresentation(false)),
  ];
  return () => {
    for (const off of offs) off();
    // Auto scroll isn't among the subscriptions above, so it has to be stopped by itself.
    stopAutoScroll();
    for (const hook of ["pointer", "doubleClick", "contextMenu", "key"] as const) delete viewInputHooks[hook];
    for (const hook of [
      "visiblePageArea",
      "followRemoteTarget",
      "startArticleReading",
      "holdInput",
      "holdForNext",
    ] as const)
      delete viewHooks[hook];
  };
}

/**
 * The same function goes to both calls because removeEventListener finds a listener by identity.
 */
function listen(target: Window | Document, name: string, listener: () => void): () => void {
  target.addEventListener(name, listener);
  return () => target.removeEventListener(name, listener);
}

/** While the person only looks, the keys that turn pages must not move or edit what is still selected. */
function isKeyOfView({ key, phase }: ViewerKey): boolean {
  const { readMode, presentation } = viewerStore.get();
  // Enter is also held back while an article is read, when ArrowRight still passes unless one of
  // the first three holds.
  const isOnlySeen = readMode || presentation || isAutoScrolling() || (key === "Enter" && isReadingArticle());
  return phase === "down" && isOnlySeen;
}

function endModesWithoutDrawing(): void {
  const { phase } = appStore.get().doc;
  const { readMode, presentation } = viewerStore.get();
  // Read mode ends in any phase but "ready", so opening another drawing already ends it.
  if (readMode && phase !== "ready") setReadMode(false);
  // A presentation goes on while the next drawing of a set opens.
  if (presentation && (phase === "empty" || phase === "error")) setPresentation(false);
}
