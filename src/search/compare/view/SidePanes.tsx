/*
 * Shows two labelled panes and, once their host elements exist, has mountPanes fill them and makes
 * what it put there draggable. The layout effect owns all that it starts: each function it
 * collects is run on cleanup.
 */
import type { CompareState } from "@app/state/viewer-store/compareState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useLayoutEffect, useRef } from "react";
import { mountPanes } from "../comparison/runningComparison";
import { dragToPan } from "./dragToPan";

/** Both drawings beside each other. */
export function SidePanes({ compare }: { readonly compare: CompareState }) {
  const { same, oldName, newName, picks } = compare;
  const [left, right] = [useRef<HTMLDivElement>(null), useRef<HTMLDivElement>(null)];
  useLayoutEffect(() => {
    const hosts = { old: left.current!, new: right.current! };
    // Asked at each press and read from the store, so that picking can begin or end without the
    // listeners being attached again.
    const isPicking = () => viewerStore.get().compare?.picks != null;
    // This must come before the loop: React renders both hosts empty, so there is a first child to
    // drag only once the panes are mounted.
    const offs = [mountPanes(hosts)];
    for (const host of Object.values(hosts)) {
      if (host.firstElementChild instanceof HTMLElement) offs.push(dragToPan(host.firstElementChild, isPicking));
    }
    return () => {
      for (const off of offs) off();
    };
  }, [left, right]);
  return (
    <div className="compare-panes" data-picking={picks !== null || undefined}>
      <Pane role={same ? "Left" : "Original"} name={oldName} host={left} />
      <Pane role={same ? "Right" : "Revised"} name={newName} host={right} />
    </div>
  );
}

interface PaneProps {
  readonly role: string;
  readonly name: string;
  readonly host: { current: HTMLDivElement | null };
}

function Pane({ role, name, host }: PaneProps) {
  return (
    <section className="compare-pane" aria-label={`${role}: ${name}`}>
      <div className="compare-pane-head">
        <strong>{role}</strong>
        <span className="cut" title={name}>
          {name}
        </span>
      </div>
      <div ref={host} className="compare-viewer" />
    </section>
  );
}
