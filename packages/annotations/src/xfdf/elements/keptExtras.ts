import type { Annotation, MarkupExtras } from "../../model/markupRecord";

/** What other programs keep on a markup, brought up to date after an edit; stale state is dropped. */
export declare function refreshKeptExtras(
  extras: MarkupExtras | null,
  before: Annotation,
  after: Annotation,
): MarkupExtras | null;
