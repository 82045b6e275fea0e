import { COLUMNS } from "@app/adapter/markups/exchange/drawingElements";
import { readColumnStoreText, writeColumnStoreText } from "@app/model/custom-columns/columnStore";
import type { ColumnStore } from "@app/model/custom-columns/columnTypes";
import { type ColumnsChange, joinColumnStores } from "@app/model/custom-columns/joinColumns";
import { makeElement, textOf, type XmlElement } from "@quorvel/core/guardedXml";

/** The markup list's own columns of a drawing, with those of files whose pages join it. */
export class BroughtColumns {
  #hasMore = false;
  readonly #own: ColumnStore;

  constructor(private store: ColumnStore) {
    this.#own = store;
  }

  /** Takes those of a file, and gives the ids of the columns that they are here, where they have others there. */
  readonly add = (beside: readonly XmlElement[]): ReadonlyMap<string, string> => {
    const element = beside.find(({ name }) => name === COLUMNS);
    const theirs = element && readColumnStoreText(textOf(element));
    if (!theirs) return new Map();
    const { store, ownIds } = joinColumnStores(this.store, theirs);
    this.store = store;
    this.#hasMore = true;
    return ownIds;
  };

  /** What the files have added; null when they had no columns. */
  get change(): ColumnsChange | null {
    return this.#hasMore ? { from: this.#own, to: this.store } : null;
  }

  /** As the drawing keeps them; none when no file had any. */
  get elements(): readonly XmlElement[] {
    const text = this.#hasMore ? writeColumnStoreText(this.store) : null;
    return text ? [makeElement(COLUMNS, [], [text])] : [];
  }
}
