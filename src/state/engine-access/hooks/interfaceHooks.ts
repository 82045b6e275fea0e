import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";

/** The interface fills these, for commands and features that may not import it. */

/** Filled by the menus. */
export const menuHooks: {
  /** Runs a command of the menus by its id. */
  runCommand?: (id: string) => void;
  /** An entry of the page's context menu that a panel handles; true when it did. */
  contextAction?: (id: string, pageNumber: PageNumber) => boolean;
} = {};

/** A text that goes on from place to place, over several pages. */
export interface Article {
  readonly title: string;
  readonly beads: readonly { readonly page: PageIndex; readonly rect: Rect }[];
}

/** Filled by the views over the sheet. */
export const viewHooks: {
  /** Covers the view with its own picture while pages change under it. */
  withCover?: <Result>(operation: () => Promise<Result>) => Promise<Result>;
  /** The part of the page that is on the screen. */
  visiblePageArea?: () => { readonly page: PageNumber; readonly area: Rect } | null;
  /** Opens the file that a link names. */
  followRemoteTarget?: (fileName: string, pageIndex?: PageIndex) => void;
  startArticleReading?: (article: Article) => void;
} = {};
