/*
 * Renders the floating bars of read mode and presentation. Each has an outer component that
 * watches its mode's flag and an inner one that is mounted only while the flag is set, so timers
 * and listeners begin and end with the mode. Both bars signal fading through `data-faded`, but on
 * different grounds: in read mode the person has been idle, in presentation the same page has been
 * up for a while.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { goTo } from "@app/state/engine-access/engineCommands";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { CommandButton } from "@app/ui/menus/commands/CommandButton";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useEffect, useState } from "react";
import { setPresentation } from "../view-modes/presentation";
import { setReadMode } from "../view-modes/readMode";

/** The bars of the modes that show the drawing alone. They fade after a while, and stay as long as they have the focus. */

const READ_MS = 2200;
/**
 * Runs from the page change; moving the pointer doesn't extend it.
 */
const PRESENTATION_MS = 1800;

function PageText() {
  const page = useAppStore((state) => state.page);
  const count = useAppStore(({ doc }) => doc.pages.length);
  return (
    // The page's live region speaks each page.
    <span className="number" role="status" aria-live="off">
      {page} / {count}
    </span>
  );
}

export function ReadModeBar() {
  const isOn = useViewerStore(({ readMode }) => readMode);
  return isOn ? <OpenReadModeBar /> : null;
}

function OpenReadModeBar() {
  const page = useAppStore((state) => state.page);
  const count = useAppStore(({ doc }) => doc.pages.length);
  const isShown = useShownWhileActive();
  // Pages count from 1, so of 5 pages the buttons are disabled at 1 and at 5, and `goTo` gets no
  // number outside them. `|| undefined` removes the attribute while the bar is shown; a plain
  // false would be written out as "false", and a selector on the attribute's presence would still
  // match.
  return (
    <div className="pop mode-bar" data-faded={!isShown || undefined} role="toolbar" aria-label="Read mode">
      <BarButton icon="chevronLeft" label="Previous page" disabled={page <= 1} onClick={() => goTo(page - 1)} />
      <PageText />
      <BarButton icon="chevronRight" label="Next page" disabled={page >= count} onClick={() => goTo(page + 1)} />
      <i className="divider" />
      <CommandButton id="zoomOut" icon="zoomOut" keyless />
      <CommandButton id="zoomIn" icon="zoomIn" keyless />
      <i className="divider" />
      <BarButton icon="close" label="Exit read mode" word="Exit" onClick={() => setReadMode(false)} />
    </div>
  );
}

/** True until the person has neither moved the pointer nor pressed a key for a while. */
function useShownWhileActive(): boolean {
  const [isShown, setIsShown] = useState(true);
  useEffect(() => {
    // Shared by all calls of `show`, so that at most one countdown is running.
    let hiding: ReturnType<typeof setTimeout>;
    const show = () => {
      // Activity starts the wait over: moves at 0 and 2000 ms hide the bar at 4200, not at 2200.
      // On the first call there is no timer yet, and clearing undefined does nothing.
      clearTimeout(hiding);
      setIsShown(true);
      hiding = setTimeout(() => setIsShown(false), READ_MS);
    };
    // Starts the countdown at once, so the bar also fades for someone who touches nothing after
    // entering the mode.
    show();
    window.addEventListener("pointermove", show);
    // Listening in the capture phase catches keys whose handlers further down stop them from
    // bubbling. The removal has to pass the same flag, or the listener would stay.
    window.addEventListener("keydown", show, true);
    return () => {
      clearTimeout(hiding);
      window.removeEventListener("pointermove", show);
      window.removeEventListener("keydown", show, true);
    };
  }, []);
  return isShown;
}

export function PresentationBar() {
  const isOn = useViewerStore(({ presentation }) => presentation);
  return isOn ? <OpenPresentationBar /> : null;
}

function OpenPresentationBar() {
  const page = useAppStore((state) => state.page);
  // Holds the page on which the bar faded instead of a flag. After fading on page 3, a move to
  // page 4 makes the two differ in that very render, so the bar is back without a reset.
  const [fadedOn, setFadedOn] = useState<number | null>(null);
  useEffect(() => {
    const hiding = setTimeout(() => setFadedOn(page), PRESENTATION_MS);
    // Turning the page before the time is up cancels the old countdown, and the new page gets the
    // full wait.
    return () => clearTimeout(hiding);
  }, [page]);
  return (
    <div className="pop mode-bar" data-faded={fadedOn === page || undefined}>
      <PageText />
      <BarButton icon="close" label="Exit presentation" word="Exit" onClick={() => setPresentation(false)} />
    </div>
  );
}
