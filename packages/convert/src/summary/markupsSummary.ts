import type { MarkupKind, StatusRow } from "@quorvel/annotations/model/markupRecord";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** What the report tells of a markup. */
export interface ListedMarkup extends StatusRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly kind: MarkupKind;
  readonly author: string;
  /** The date first. */
  readonly created: string;
  readonly contents: string;
  readonly replies: readonly { readonly author: string; readonly text: string }[];
}

/** A PDF that lists the markups of a drawing. */
export const buildSummaryPdf: (markups: readonly ListedMarkup[], drawingName: string) => Promise<Uint8Array> = notBuilt;
