declare const firstPage: unique symbol;

/**
 * A page counted from 0, as markups, the engine and the renderer do. Neither of the two types is taken for the other,
 * but a plain number, such as one that was just read, is taken for either.
 */
export type PageIndex = number & { readonly [firstPage]?: 0 };

/** A page counted from 1, as people, rows of lists and files made for them do. */
export type PageNumber = number & { readonly [firstPage]?: 1 };

export function pageNumberOf(index: PageIndex): PageNumber {
  return index + 1;
}

export function pageIndexOf(page: PageNumber): PageIndex {
  return page - 1;
}
