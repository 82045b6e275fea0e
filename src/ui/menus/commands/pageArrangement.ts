/*
 * Splits a ViewMode into an arrangement and a transition and joins them again, so that either can
 * be changed while the other stays. The two getters read the halves, composeLayout builds the
 * name, and the two "with" functions swap one half.
 */
import type { IconName } from "@app/model/tool-registry/icons";
import { isContinuousMode, oneRowMode, type ViewMode } from "@quorvel/viewer/layout/viewModes";

/** A page layout joins two choices: how the pages stand beside each other, and whether they follow on each other. */
export type PageArrangement = "single" | "facing" | "cover" | "grid";
export type PageTransition = "continuous" | "page";

interface Choice<Id> {
  readonly id: Id;
  readonly label: string;
  readonly icon: IconName;
}

export const PAGE_ARRANGEMENTS: readonly Choice<PageArrangement>[] = [
  { id: "single", label: "Single page", icon: "pageSingle" },
  { id: "facing", label: "Two pages", icon: "pageDouble" },
  { id: "cover", label: "Cover page", icon: "pageCover" },
  { id: "grid", label: "Fit to screen", icon: "pageGrid" },
];

export const PAGE_TRANSITIONS: readonly Choice<PageTransition>[] = [
  { id: "continuous", label: "Continuous", icon: "pageContinuous" },
  { id: "page", label: "Page by page", icon: "pageByPage" },
];

export function pageTransitionOf(layout: ViewMode): PageTransition {
  return isContinuousMode(layout) ? "continuous" : "page";
}

export function pageArrangementOf(layout: ViewMode): PageArrangement {
  // The cast holds only while oneRowMode returns one of the four arrangement ids.
  return oneRowMode(layout) as PageArrangement;
}

function composeLayout(transition: PageTransition, arrangement: PageArrangement): ViewMode {
  if (transition === "page") return arrangement;
  // "facing" becomes "facing-continuous", but "single" is the exception: its continuous form is
  // plain "continuous".
  return arrangement === "single" ? "continuous" : `${arrangement}-continuous`;
}

/**
 * "cover-continuous" with "page" becomes "cover"; "continuous" with "page" becomes "single".
 */
export function withTransition(layout: ViewMode, transition: PageTransition): ViewMode {
  return composeLayout(transition, pageArrangementOf(layout));
}

export function withArrangement(layout: ViewMode, arrangement: PageArrangement): ViewMode {
  return composeLayout(pageTransitionOf(layout), arrangement);
}
