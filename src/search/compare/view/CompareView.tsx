/*
 * Lays the running comparison over the workspace and picks its parts from the state: side panes or
 * overlay by the mode, and the list of changes beside or instead of them. The overlay's zoom is
 * kept here, since the bar and the pane both read and set it, and so it outlasts a switch between
 * the views. While mounted, it keeps the elements around it out of reach.
 */
import "./compare.css";
import type { CompareState } from "@app/state/viewer-store/compareState";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { Notice } from "@app/widgets/notices";
import { useEscape } from "@app/widgets/popup/escape";
import { useLayoutEffect, useRef, useState } from "react";
import { closeCompare } from "../comparison/closeCompare";
import { ChangesPanel } from "./ChangesPanel";
import { CompareBar } from "./CompareBar";
import { OverlayPane } from "./OverlayPane";
import { SidePanes } from "./SidePanes";

/** Covers the workspace while two drawings are compared. */
export function CompareView() {
  const compare = useViewerStore((state) => state.compare);
  return compare && <Comparing compare={compare} />;
}

function Comparing({ compare }: { readonly compare: CompareState }) {
  const section = useRef<HTMLElement>(null);
  /** Of the overlay; null fits it into its pane. */
  const [zoom, setZoom] = useState<number | null>(null);
  useEscape(true, closeCompare);
  // Runs once per mounting; the function it returns is the cleanup that gives the workspace back.
  useLayoutEffect(() => takeTheRoom(section.current!), []);
  const { mode, listView, same, error } = compare;
  return (
    <main ref={section} className="compare" aria-label="Compare" tabIndex={-1}>
      <CompareBar compare={compare} overlayZoom={zoom} onOverlayZoom={setZoom} />
      {error && <Notice tone="error" text={`Comparing the drawings failed: ${error}`} />}
      <div className="compare-room">
        {listView !== "maximised" &&
          (mode === "side" ? (
            <SidePanes compare={compare} />
          ) : (
            <OverlayPane compare={compare} zoom={zoom} onZoom={setZoom} />
          ))}
        {listView !== "hidden" && !same && <ChangesPanel compare={compare} />}
      </div>
    </main>
  );
}

/** What lies under the comparison can't be reached meanwhile; help stands beside it. The focus goes back afterwards. */
function takeTheRoom(section: HTMLElement): () => void {
  // Must be read first, as both steps below can take the focus away from this element.
  const before = document.activeElement;
  // Kept as a fixed list, so the cleanup releases the same elements that were covered, whatever
  // has been added since.
  const covered = [...(section.parentElement?.children ?? [])].filter(
    (element) => element !== section && !element.matches(".help-panel"),
  );
  for (const element of covered) element.toggleAttribute("inert", true);
  section.focus({ preventScroll: true });
  // The order matters: an inert element can't take the focus, so the cover is lifted first. An
  // element that has left the page meanwhile is skipped.
  return () => {
    for (const element of covered) element.toggleAttribute("inert", false);
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
  };
}
