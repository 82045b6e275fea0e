import { Store } from "@app/state/store";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TableGrid } from "./tableGrid";
import type { TableWord } from "./tableWords";

/** The table that is being taken from a page. Places are in points, as seen once its text reads from left to right. */
export interface TableState {
  readonly open: boolean;
  readonly busy: boolean;
  /** A sentence. */
  readonly error: string | null;
  readonly page: PageIndex;
  readonly region: Rect | null;
  readonly words: readonly TableWord[];
  readonly grid: TableGrid | null;
  /** The first row names the columns. */
  readonly header: boolean;
  /** The words come from the picture. */
  readonly scanned: boolean;
}

export const NO_TABLE: TableState = {
  ...{ open: false, busy: false, error: null, page: 0, region: null },
  ...{ words: [], grid: null, header: false, scanned: false },
};

export const tableStore = new Store<TableState>(NO_TABLE);
