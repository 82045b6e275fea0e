import type { Annotation } from "@quorvel/annotations/model/markupRecord";

/** The labels of measurements. */
export interface LabelOperations {
  /** The markup with its label and measure settings up to date; null when they were. `before` is how it was before an edit. */
  relabel(markup: Annotation, before?: Annotation | null): Annotation | null;
  /** A shape that is being drawn, as it measures where it lies, with its label. */
  draftLabel(draft: Annotation): Annotation;
  /** The markup with its label written in the current way where that only makes it shorter. */
  labelWithCurrentUnits(markup: Annotation): Annotation;
}
