/** Which rows of a long list are drawn: those near the view. Blank blocks stand for the others. */

export interface RowSizes {
  readonly row: number;
  readonly header: number;
  /** Of the row that shows its thread. */
  readonly expanded: number;
}

export const FIRST_SIZES: RowSizes = { row: 72, header: 32, expanded: 260 };
/** Lists up to this length are drawn whole. */
export const MAX_WHOLE = 200;

const REACH = 600;
const SCROLL_STEP = 200;
const MAX_VIEW = 20_000;
const VIEW = 800;

/** Measured sizes as far as they can be true. */
export function cleanSizes({ row, header, expanded }: RowSizes, hasHeaders: boolean): RowSizes {
  const atLeast = (value: number, least: number, fallback: number) =>
    Number.isFinite(value) && value >= least ? value : fallback;
  return {
    row: atLeast(row, 4, FIRST_SIZES.row),
    header: hasHeaders ? atLeast(header, 0, 0) : 0,
    expanded: atLeast(expanded, 4, FIRST_SIZES.expanded),
  };
}

interface ListedGroup {
  readonly rows: readonly { readonly id: string }[];
}

/** The drawn rows of one group, with the height of what stands before and after them. Null for a group out of reach. */
export interface GroupPart {
  readonly height: number;
  readonly drawn: {
    readonly from: number;
    readonly to: number;
    readonly before: number;
    readonly after: number;
  } | null;
}

export function commentWindow(
  groups: readonly ListedGroup[],
  sizes: RowSizes,
  expandedId: string | null,
  scrollTop: number,
  viewHeight: number,
): GroupPart[] {
  const shown = Number.isFinite(viewHeight) && viewHeight > 0 ? Math.min(viewHeight, MAX_VIEW) : VIEW;
  const top = Math.floor(Math.max(0, scrollTop) / SCROLL_STEP) * SCROLL_STEP;
  const [first, last] = [top - REACH, top + SCROLL_STEP + shown + REACH];
  let offset = 0;
  return groups.map(({ rows }) => {
    const start = offset + sizes.header;
    const expandedAt = expandedId === null ? -1 : rows.findIndex(({ id }) => id === expandedId);
    const rowTop = (index: number) => index * sizes.row + extraBefore(index, expandedAt, sizes);
    const height = sizes.header + rowTop(rows.length);
    offset += height;
    if (offset <= first || offset - height >= last) return { height, drawn: null };
    let from = Math.max(0, Math.floor((first - start) / sizes.row));
    while (from > 0 && start + rowTop(from) > first) from--;
    let to = Math.min(rows.length, from);
    while (to < rows.length && start + rowTop(to) < last) to++;
    return { height, drawn: { from, to, before: rowTop(from), after: rowTop(rows.length) - rowTop(to) } };
  });
}

function extraBefore(index: number, expandedAt: number, { row, expanded }: RowSizes): number {
  return expandedAt >= 0 && index > expandedAt ? expanded - row : 0;
}

/** The scroll position that centres a row; null for one that isn't in the list. */
export function scrollTopFor(
  groups: readonly ListedGroup[],
  sizes: RowSizes,
  id: string,
  viewHeight: number,
): number | null {
  let offset = 0;
  for (const { rows } of groups) {
    const at = rows.findIndex((row) => row.id === id);
    if (at >= 0) {
      const top = offset + sizes.header + at * sizes.row;
      const room = Math.max(0, viewHeight - sizes.header - sizes.expanded);
      return Math.max(0, Math.round(top - sizes.header - room / 2));
    }
    offset += sizes.header + rows.length * sizes.row;
  }
  return null;
}
