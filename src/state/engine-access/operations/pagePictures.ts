import type { ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** A page as it is seen, in grey and in its colours. */
export interface GreyPicture extends Size {
  /** One byte for each pixel, from the top, 0 for black. */
  readonly data: Uint8Array;
  /** Red, green, blue and alpha of each pixel. */
  readonly colours: Uint8ClampedArray;
}

export interface ThumbnailOptions {
  readonly markups?: boolean;
  /** Draws new markups over the page as it was drawn before. */
  readonly reusePage?: boolean;
}

/** A row of a CSV file that becomes a note. */
export interface CsvNote {
  /** Kept where no markup has it. */
  readonly id: string | null;
  readonly page: PageNumber;
  /** Its place among the new notes of the page. */
  readonly slot: number;
  readonly subject: string;
  readonly contents: string;
  readonly status: ReviewStatus;
}

/** Pictures of pages, and markups that are added in bulk. */
export interface PagePictureOperations {
  /** With so many pixels to a point of paper, or fewer on large sheets. Null where nothing can be drawn. */
  renderPageGray49(pageNumber: PageNumber, zoom: number): Promise<GreyPicture | null>;
  /** The width is in CSS pixels. Never changes the drawing. */
  renderThumbnail(
    pageNumber: PageNumber,
    canvas: HTMLCanvasElement,
    width: number,
    options?: ThumbnailOptions,
  ): Promise<void>;
  /** Adds count markers, at most 5,000, and gives how many. */
  addCountMarks49(
    pageNumber: PageNumber,
    points: readonly (Point & { readonly tag?: string })[],
    group: string,
  ): number;
  /** Adds at most 5,000 and gives the ids of the new notes. */
  addCsvNotes58(notes: readonly CsvNote[]): readonly string[];
}
