import type { Preview } from "@app/state/engine-access/operations/lifecycle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import type { SearchOptions } from "@quorvel/text/search/text-search/searchOptions";
import type { ShownFile } from "../documents/lifecycle/shownFile";

/** A file that is shown by ranges before it is open. */
export interface OpenPreview extends ShownFile {
  readonly preview: Preview;
  /** What it reads: a big one can become the drawing. */
  readonly file: BlobLike;
  /** The markups read so far, by id. */
  listed: ReadonlyMap<string, Annotation>;
  /** Stops listing them. */
  stop: (() => void) | null;
  /** Searches the pages seen so far; null while markups aren't listed. */
  search: ((query: string, options: SearchOptions) => Promise<readonly SearchHit[]>) | null;
  searchHits: readonly SearchHit[];
}
