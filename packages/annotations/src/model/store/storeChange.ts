import type { Annotation } from "../markupRecord";

export type ChangeOrigin = "user" | "undo" | "redo" | "import" | "remote";

/** What one transaction changed, each list in the order in which the transaction first touched the markups. */
export interface StoreChange {
  readonly added: readonly Annotation[];
  readonly modified: readonly { readonly before: Annotation; readonly after: Annotation }[];
  readonly removed: readonly Annotation[];
  readonly origin: ChangeOrigin;
  /** Whatever the caller passed to tell its own changes apart. */
  readonly source: unknown;
  /** 1 for a store's first change, one more for each later one. */
  readonly sequence: number;
}

export interface TransactionOptions {
  readonly origin?: ChangeOrigin;
  readonly source?: unknown;
  /** Keeps `modifiedAt` as the caller gives it. */
  readonly keepDates?: boolean;
}
