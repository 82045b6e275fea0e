/*
 * Draws the markups as a table that keeps just a window of its lines in the DOM, with sorting,
 * filtering, focus and selection. The measured width picks the columns, the scrolled place picks
 * the lines, and windowRows joins the two through drawLine. Events run the other way: the data-at
 * of a row gives its index in lines, and from there come the focused key, the clicked id and the
 * line a key moves to. The selection lives in the app store, while sort and filter changes leave
 * through onState. Focus is remembered by key, since an index changes with each new order.
 */
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import type { DisplayRow } from "@app/markuplist/table-model/contents";
import type { ListColumn } from "@app/markuplist/table-model/listColumns";
import { nextCustomSort, toggleSort } from "@app/markuplist/table-model/sorting";
import type { MarkupListState } from "@app/markuplist/table-model/storedList";
import { withCustomFilter } from "@app/markuplist/table-model/tableFilters";
import type { ColumnStore, CustomColumn } from "@app/model/custom-columns/columnTypes";
import { unitApart } from "@app/model/custom-columns/formula/formulaSources";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { SortHeading } from "@app/widgets/table/SortHeading";
import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { CustomColumnHeading } from "../custom-columns/CustomColumnHeading";
import { rowSegments } from "../rowWindow";
import { columnWidth, customColumnWidth, fittingColumns } from "./columnWidths";
import { GroupLine } from "./GroupLine";
import { MarkupLine } from "./MarkupLine";
import { lineAfterKey, markupIds, nextRowIndex, rangeBetween, toggleId } from "./rowMoves";
import { drawnRow, showRow, useRowWindow } from "./useRowWindow";
import { windowRows } from "./windowRows";

interface MarkupTableProps {
  /**
   * In the order they are shown, groups among them. An index into this list is what a row carries
   * as data-at.
   */
  readonly lines: readonly DisplayRow[];
  /** Those that the user wants to see. */
  readonly columns: readonly ListColumn[];
  readonly showsFilters: boolean;
  readonly state: MarkupListState;
  /**
   * Takes just the fields that change.
   */
  readonly onState: (change: Partial<MarkupListState>) => void;
  readonly defs: ColumnStore;
  readonly onReorder: (columns: readonly CustomColumn[], movedId: string) => void;
  readonly onToggleGroup: (path: string) => void;
  /** The markup that is picked in a drawing that is only previewed. */
  readonly picked: string | null;
}

/** The list itself: only the lines near the scrolled place are drawn, and those that have the focus. */
export function MarkupTable(props: MarkupTableProps) {
  const { lines, defs, onToggleGroup, picked } = props;
  const box = useRef<HTMLDivElement>(null);
  const room = useRoom(box);
  // Custom columns all stay; of the others some give way. Subject 104, layer 72 and comment 128
  // need 304, so in a room of 250 layer goes and the width returned is 232.
  const { columns, width } = useMemo(
    () => fittingColumns(props.columns, defs.columns, room),
    [props.columns, defs.columns, room],
  );
  const selection = useAppStore((state) => state.selection);
  // The picked markup is marked like the selected ones but stays out of the store's selection, so
  // ranges and toggles don't build on it.
  const selected = useMemo(() => new Set(picked === null ? selection : [...selection, picked]), [selection, picked]);
  const span = columns.length + defs.columns.length;

  // A key and not an index: after a new sort the same line is found again at its new place, and a
  // line that was filtered out gives null.
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const focused = useMemo(() => {
    const index = focusedKey === null ? -1 : lines.findIndex((line) => keyOf(line) === focusedKey);
    return index < 0 ? null : index;
  }, [lines, focusedKey]);
  // The focused index goes along because a row that is taken out of the DOM loses the focus, and
  // the arrow keys would then have no row to start from.
  const { segments, rowHeight, isWindowed, bringIntoView } = useRowWindow(box, lines.length, focused);
  useFollowedSelection(isWindowed, selection, lines, bringIntoView);
  // Lines that were drawn before it is known which columns have room would all be drawn again.
  const drawn = Number.isFinite(room) ? segments : rowSegments(lines.length, { start: 0, end: 0 }, null);
  const focusLine = useLineFocus(box, lines, bringIntoView);
  const rowKeys = useRowSelection(lines, selection, focusLine);

  const firstDrawn = segments.find(({ kind }) => kind === "rows")?.from ?? 0;
  // One markup row can be reached by Tab: the focused one, or else the first from the top of the
  // window. The search begins after its starting point, so with 12 as the first drawn line it
  // starts from 11 and tries 12 first.
  const tabStop = focused ?? nextRowIndex(lines, firstDrawn - 1, 1);
  const drawLine = (line: DisplayRow, at: number) =>
    line.kind === "group" ? (
      <GroupLine key={keyOf(line)} {...line} at={at} span={span} onToggle={onToggleGroup} />
    ) : (
      <MarkupLine
        key={keyOf(line)}
        row={line.row}
        at={at}
        columns={columns}
        defs={defs}
        isSelected={selected.has(line.row.id)}
        isTabStop={at === tabStop}
      />
    );
  // Focus events bubble in React, so this also hears a field or button inside a row.
  const onFocus = ({ target }: FocusEvent) => {
    const line = lineOf(target, lines);
    if (line) setFocusedKey(keyOf(line));
  };
  // While the focus moves within the body the key stays, so the line isn't let go between two
  // rows. A null relatedTarget counts as outside.
  const onBlur = ({ relatedTarget, currentTarget }: FocusEvent) => {
    if (!currentTarget.contains(relatedTarget)) setFocusedKey(null);
  };
  return (
    <div ref={box} className="body">
      <table className="table" aria-label="Markups" aria-rowcount={lines.length} style={{ minWidth: width }}>
        <thead>
          <Headings {...props} columns={columns} room={room} />
        </thead>
        <tbody {...rowKeys} onFocus={onFocus} onBlur={onBlur}>
          {windowRows({ segments: drawn, rowHeight }, lines, span, drawLine)}
          {lines.length === 0 && (
            <tr className="gap">
              <td colSpan={span}>No markups match these filters.</td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}

/**
 * A custom sort lies over the built-in one: choosing it leaves sort as it was, and choosing a
 * built-in column clears it. While it holds, no built-in heading shows a direction.
 */
function Headings({
  lines,
  columns,
  room,
  showsFilters,
  state: { sort, customSort, filter, customFilters },
  onState,
  defs,
  onReorder,
}: MarkupTableProps & { readonly room: number }) {
  // A sort by a column that was removed since sorts nothing.
  const isCustom = defs.columns.some(({ id }) => id === customSort?.id);
  // Kept between renders, as it goes through all the lines and not just the drawn ones. Group
  // lines add nothing to the rows.
  const unitsApart = useMemo(() => {
    const rows = lines.flatMap((line) => (line.kind === "markup" ? line.row : []));
    return new Map(defs.columns.map((column) => [column.id, unitApart(column, rows)]));
  }, [lines, defs.columns]);
  return (
    <tr>
      {columns.map(({ id, heading, numeric }) => (
        <SortHeading
          key={id}
          text={heading}
          numeric={numeric}
          width={id === "comment" ? undefined : columnWidth(id, room)}
          direction={sort.column !== id || isCustom ? undefined : sort.direction === "asc" ? "ascending" : "descending"}
          onSort={() => onState({ sort: toggleSort(sort, id), customSort: null })}
        >
          {showsFilters && (
            <input
              className="input small"
              aria-label={`Filter by ${heading.toLowerCase()}`}
              autoComplete="off"
              value={filter.columns[id] ?? ""}
              onChange={({ target }) =>
                onState({ filter: { ...filter, columns: { ...filter.columns, [id]: target.value } } })
              }
            />
          )}
        </SortHeading>
      ))}
      {defs.columns.map((column) => (
        <CustomColumnHeading
          key={column.id}
          column={column}
          columns={defs.columns}
          unitApart={unitsApart.get(column.id) ?? null}
          width={customColumnWidth(column)}
          direction={customSort?.id === column.id ? customSort.direction : null}
          onSort={() => onState({ customSort: nextCustomSort(customSort, column.id) })}
          condition={customFilters.get(column.id) ?? {}}
          onCondition={(condition) => onState({ customFilters: withCustomFilter(customFilters, column.id, condition) })}
          showsFilter={showsFilters}
          onReorder={onReorder}
        />
      ))}
    </tr>
  );
}

/**
 * The prefix keeps a group apart from a markup whose id equals its path: the path Walls gives
 * gWalls.
 */
function keyOf(line: DisplayRow): string {
  return line.kind === "group" ? `g${line.group.path}` : line.row.id;
}

/**
 * Rows are drawn in part, so their position in the DOM says nothing about their index. Outside a
 * row this is -1, for which lineOf finds no line.
 */
function placeOf(element: Element): number {
  return Number(element.closest<HTMLElement>("tr[data-at]")?.dataset.at ?? -1);
}

function lineOf(element: Element, lines: readonly DisplayRow[]): DisplayRow | undefined {
  return lines[placeOf(element)];
}

/** How wide the list is. */
function useRoom(box: { readonly current: HTMLElement | null }): number {
  // Infinite until the first measurement, which MarkupTable reads as a reason to draw no lines
  // yet.
  const [room, setRoom] = useState(Number.POSITIVE_INFINITY);
  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => setRoom(element.clientWidth);
    // Measured in the layout effect, so the columns are settled before the browser paints.
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    return () => resized.disconnect();
  }, [box]);
  return room;
}

/** A markup that is selected on the sheet comes into view in a long list. */
function useFollowedSelection(
  isWindowed: boolean,
  selection: readonly string[],
  lines: readonly DisplayRow[],
  bringIntoView: (index: number) => void,
): void {
  // The markup that was last brought into view. Without it each render would pull the list back to
  // the selection after people scroll away.
  const followed = useRef<string | null>(null);
  const last = selection.at(-1) ?? null;
  // Runs after each render, as a selected markup may get into the lines later than into the
  // selection.
  useLayoutEffect(() => {
    // Once nothing is selected, the same markup can be followed again.
    if (last === null) followed.current = null;
    if (!isWindowed || last === null || last === followed.current) return;
    const index = lines.findIndex((line) => line.kind === "markup" && line.row.id === last);
    // followed stays as it is here, so a later render tries again.
    if (index < 0) return;
    followed.current = last;
    bringIntoView(index);
  });
}

/** Gives a line the focus. One that isn't drawn gets it as soon as it is. */
function useLineFocus(
  box: { readonly current: HTMLElement | null },
  lines: readonly DisplayRow[],
  bringIntoView: (index: number) => void,
): (index: number) => void {
  // The key of the line that waits for the focus, as its index may change before it is drawn.
  const pending = useRef<string | null>(null);
  const focusDrawn = (index: number): boolean => {
    const row = box.current && drawnRow(box.current, index);
    if (!row) return false;
    // The browser's own scrolling is held back so that showRow alone places the row, clear of the
    // headings.
    row.focus({ preventScroll: true });
    showRow(box.current!, row);
    return true;
  };
  useLayoutEffect(() => {
    if (pending.current === null) return;
    const index = lines.findIndex((line) => keyOf(line) === pending.current);
    // The wait ends when the line is gone or has the focus. A line that is there but not drawn
    // keeps waiting.
    if (index < 0 || focusDrawn(index)) pending.current = null;
  });
  return (index) => {
    if (focusDrawn(index)) return;
    // Set before the scroll: scrolling moves the window, which renders again, and the effect above
    // then finds the row. The index must be one of lines.
    pending.current = keyOf(lines[index]!);
    bringIntoView(index);
  };
}

/** Selects by pointer and keys, as in any list. What is selected comes into view on the sheet. */
function useRowSelection(
  lines: readonly DisplayRow[],
  selection: readonly string[],
  focusLine: (index: number) => void,
) {
  // The end of a range that stays put. With A, B, C and D, a click on B and a shift click on D
  // select B to D; a shift click on A then selects A and B.
  const anchor = useRef<string | null>(null);
  const select = (ids: readonly string[]) => selectMarkups(ids, true);
  const selectOnly = (id: string) => {
    select([id]);
    anchor.current = id;
  };
  // The range replaces the selection. The given start counts only while there is no anchor, and
  // then becomes it.
  const extendTo = (id: string, from: string | null) => {
    anchor.current ??= from;
    select(rangeBetween(markupIds(lines), anchor.current, id));
  };

  const onClick = (event: MouseEvent<HTMLElement>) => {
    const target = event.target as Element;
    const line = lineOf(target, lines);
    // Clicks on controls inside a row keep their own meaning and leave the selection alone.
    if (line?.kind !== "markup" || target.closest("input, select, button, label")) return;
    const { id } = line.row;
    // Shift comes first, so together with Ctrl it still extends.
    if (event.shiftKey) extendTo(id, selection.at(-1) ?? null);
    else if (event.ctrlKey || event.metaKey) {
      select(toggleId(selection, id));
      // Also when the click took the markup out of the selection.
      anchor.current = id;
    } else selectOnly(id);
  };

  /** Whether the key was one of the list's. */
  const takeKey = ({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent, at: number, id: string): boolean => {
    if (altKey) return false;
    if (ctrlKey || metaKey) {
      // Lower case, since Shift or Caps Lock gives a capital A. It selects the markups of all
      // lines, drawn or not, but none that are filtered out.
      if (key.toLowerCase() !== "a") return false;
      select(markupIds(lines));
      return true;
    }
    if (key === "Enter" || key === " ") {
      selectOnly(id);
      return true;
    }
    const next = lineAfterKey(lines, at, key);
    if (next === undefined) return false;
    const line = next === null ? null : lines[next];
    // At either end there is nowhere to go, yet the key counts as taken, so the browser doesn't
    // scroll for it.
    if (line?.kind !== "markup") return true;
    // Without an anchor the row that the key came from becomes it: Shift and ArrowDown on B select
    // B and C. Without Shift only the focus moves, and the selection waits for Enter or Space.
    if (shiftKey) extendTo(line.row.id, id);
    focusLine(next!);
    return true;
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const row = event.target as HTMLElement;
    const line = lineOf(row, lines);
    // Keys in a cell's field are the field's.
    if (line?.kind !== "markup" || row.tagName !== "TR" || !takeKey(event, placeOf(row), line.row.id)) return;
    event.preventDefault();
    // Keeps a key that the list used from handlers further out.
    event.stopPropagation();
  };
  return { onClick, onKeyDown };
}
