import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";

/** The interface fills these, for commands and features that may not import it. */

/** Filled by the menus. */
export const menuHooks: {
  /** Runs a command of the menus by its id. */
  runCommand?: (id: string) => void;
} = {};

/** A text that goes on from place to place, over several pages. */
export interface Article {
  readonly title: string;
  readonly beads: readonly { readonly page: PageIndex; readonly rect: Rect }[];
}

/** Filled by the views over the sheet. */
export const viewHooks: {
  /** The part of the page that is on the screen. */
  visiblePageArea?: () => { readonly page: PageNumber; readonly area: Rect } | null;
  /** Opens the file that a link names. */
  followRemoteTarget?: (fileName: string, pageIndex?: PageIndex) => void;
  startArticleReading?: (article: Article) => void;
  /**
   * For work that has another drawing in front for a moment: what the person does meanwhile is done to theirs when the answer
   * is called.
   */
  holdInput?: () => Promise<() => void>;
  /**
   * While the drawing is still in front that the person has left for another. The answer is called when that is there. It
   * comes `isAtOnce` unless work has its turn first.
   */
  holdForNext?: (isAtOnce: boolean) => Promise<() => void>;
} = {};
