/*
 * Draws the comments in their groups and ties them to the selection of the app. No row keeps its
 * own open state: the one with the thread is derived from the selection, and a click on a row only
 * asks onSelect for another selection. Long lists draw just the groups and rows near the view,
 * with empty blocks of estimated height in place of the rest. Those estimates are corrected from
 * the rows on screen after drawing, and double clicks are caught on the list before they reach a
 * row.
 */
import { useUnreadIds } from "@app/collab/session/client/forPanels";
import { useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { type CommentGroup, countNews, markupsOfComment } from "@app/markuplist/comments/comments";
import type { MarkupRow } from "@app/model/markupRow";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { renameInPanel } from "@app/state/noteFocus";
import { moveFocus } from "@app/widgets/arrowKeys";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import type { MarkupSortKey } from "@quorvel/annotations/markup-list/markupListRow";
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { CommentRow } from "./CommentRow";
import { cleanSizes, commentWindow, FIRST_SIZES, MAX_WHOLE, type RowSizes, scrollTopFor } from "./commentWindow";

interface CommentListProps {
  /**
   * A group with an empty label is drawn without a heading.
   */
  readonly groups: readonly CommentGroup[];
  /** Given for the order by number. */
  readonly numbers: ReadonlyMap<string, number> | null;
  readonly sort: MarkupSortKey;
  /**
   * Takes the whole new selection, not a change to it. Reveal is true for a single pick and false
   * while several are being picked.
   */
  readonly onSelect: (ids: readonly string[], reveal: boolean) => void;
}

export function CommentList({ groups, numbers, sort, onSelect }: CommentListProps) {
  const body = useRef<HTMLDivElement>(null);
  const multi = useCommentPanelStore((state) => state.multi);
  const selection = useAppStore((state) => state.selection);
  const unread = new Set(useUnreadIds());
  const markups = useAppStore((state) => state.markups);
  const picked = useMemo(() => topRows(markups, selection), [markups, selection]);
  const [only] = picked;
  // A thread opens only outside multi mode, for a single picked comment that is in the groups
  // shown. If the filter leaves that comment out, nothing is expanded.
  const isAlone = !multi && picked.size === 1 && groups.some(({ rows }) => rows.some(({ id }) => id === only));
  const expandedId = isAlone ? only! : null;
  const { parts, onScroll } = useWindow(body, groups, expandedId);
  const doubleClicks = useDoubleClicks(multi);
  // Read once per drawing, so that the rows tell their times from the same moment.
  const now = Date.now();

  const toggle = (row: MarkupRow) => {
    const { id } = row;
    if (!multi) {
      // A click on the open row empties the selection, which closes it.
      onSelect(id === expandedId ? [] : [id], true);
      return;
    }
    // A row counts as picked through a member of its group, too. Unpicking must take out the ids
    // of the whole comment: were only the row's own id removed, a selected member would keep it
    // picked.
    const whole = new Set(markupsOfComment(row));
    onSelect(picked.has(id) ? selection.filter((other) => !whole.has(other)) : [...selection, id], false);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Looked up at each key press, as the drawn rows change with scrolling. Keys pressed
    // elsewhere, such as in a reply being typed, bubble up here as well and must not move the
    // focus.
    const mains = [...event.currentTarget.querySelectorAll<HTMLElement>("button.comment-main")];
    if (mains.includes(event.target as HTMLElement)) moveFocus(event, mains, "down");
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the keys of its rows
    <div ref={body} className="body" onScroll={onScroll} onKeyDown={onKeyDown} {...doubleClicks}>
      {groups.map(({ key, label, colour, rows }, index) => {
        const part = parts?.[index];
        // A group away from the view becomes one block of its height, so that the scroll bar keeps
        // its length.
        if (part && !part.drawn) return <div key={key} style={{ height: part.height }} />;
        // Rows from "from" up to but without "to" are drawn; before and after are the heights of
        // the blocks that stand for the others. Without a window the whole group is drawn.
        const { from, to, before, after } = part?.drawn ?? { from: 0, to: rows.length, before: 0, after: 0 };
        return (
          <section key={key} aria-label={label || "Comments"}>
            {label && (
              <h3 className="group-head">
                {colour && <Swatch colour={colour} label={label} />}
                {label}
              </h3>
            )}
            {before > 0 && <div style={{ height: before }} />}
            <ul>
              {rows.slice(from, to).map((row) => (
                <CommentRow
                  key={row.id}
                  row={row}
                  number={numbers?.get(row.id)}
                  showsPage={sort !== "position"}
                  isExpanded={row.id === expandedId}
                  isPicked={picked.has(row.id)}
                  isMulti={multi}
                  isUnread={countNews([row], unread) > 0}
                  now={now}
                  onToggle={toggle}
                />
              ))}
            </ul>
            {after > 0 && <div style={{ height: after }} />}
          </section>
        );
      })}
    </div>
  );
}

/**
 * A double click on a title renames. The row opens at the first click and may move away from under the pointer: the second
 * one is still for it, and not for what lies there by then.
 */
function useDoubleClicks(isMulti: boolean) {
  // What the first press of a click sequence hit. It is null for a press outside a row's main
  // button, so double clicks in a thread or in the name field work as usual.
  const pressed = useRef<{ readonly id: string; readonly isTitle: boolean } | null>(null);
  return {
    onMouseDownCapture(event: MouseEvent) {
      const target = event.target as HTMLElement;
      // The detail of a mouse event counts the clicks in a row. Later presses leave the remembered
      // row alone, and the default is held back so that they neither select text nor move the
      // focus.
      if (event.detail > 1) {
        if (pressed.current && !isMulti) event.preventDefault();
        return;
      }
      const row = target.closest("button.comment-main")?.closest<HTMLElement>("[data-comment]");
      pressed.current = row ? { id: row.dataset.comment!, isTitle: target.closest(".title b") !== null } : null;
    },
    onClickCapture(event: MouseEvent) {
      if (event.detail < 2 || !pressed.current) return;
      // Stopped while still on its way down, so the row's own click handler does not close again
      // what the first click opened. In multi mode both clicks get through.
      if (!isMulti) {
        event.stopPropagation();
        event.preventDefault();
      }
      if (event.detail === 2 && pressed.current.isTitle) renameInPanel(pressed.current.id);
    },
  };
}

/**
 * The rows of the selected markups; a member of a group counts as its group. Those that the filter leaves out count, too:
 * a thread's menu changes all that is selected.
 */
function topRows(rows: readonly MarkupRow[], selection: readonly string[]): ReadonlySet<string> {
  if (selection.length === 0) return new Set();
  const wanted = new Set(selection);
  return new Set(rows.filter((row) => markupsOfComment(row).some((id) => wanted.has(id))).map(({ id }) => id));
}

/** Draws only what is near the view, once the list is long, and keeps the row with the thread in sight. */
function useWindow(
  body: React.RefObject<HTMLDivElement | null>,
  groups: readonly CommentGroup[],
  expandedId: string | null,
) {
  const [scrollTop, setScrollTop] = useState(0);
  const [viewHeight, setViewHeight] = useState(0);
  // Starts with assumed sizes, which measureRows replaces once rows are on screen.
  const [measured, setMeasured] = useState<RowSizes>(FIRST_SIZES);
  const isLong = groups.reduce((sum, { rows }) => sum + rows.length, 0) > MAX_WHOLE;
  const hasHeaders = groups.some(({ label }) => label !== "");
  const sizes = cleanSizes(measured, hasHeaders);
  const parts = isLong ? commentWindow(groups, sizes, expandedId, scrollTop, viewHeight) : null;

  // Runs after every drawing, as the rows on screen may differ each time. The sizes are stored
  // only if one is off by 2 pixels or more: from 60, a mean of 61 is ignored and 62 is taken.
  // Without that margin, small differences could set off one drawing after another.
  useLayoutEffect(() => {
    if (!isLong || !body.current) return;
    const now = measureRows(body.current, measured);
    if (
      Object.keys(now).some((name) => Math.abs(now[name as keyof RowSizes] - measured[name as keyof RowSizes]) >= 2)
    ) {
      setMeasured(now);
    }
    if (body.current.clientHeight !== viewHeight) setViewHeight(body.current.clientHeight);
  });

  const shown = useRef<string | null>(null);
  useLayoutEffect(() => {
    const list = body.current;
    // Runs after every drawing, too, but scrolls only when another row was expanded; otherwise it
    // would pull the list back while the person scrolls. Closing is noted as null, so opening the
    // same row again scrolls to it again.
    if (!list || shown.current === expandedId) return;
    shown.current = expandedId;
    if (expandedId === null) return;
    const row = list.querySelector<HTMLElement>(`[data-comment="${CSS.escape(expandedId)}"]`);
    if (row) {
      row.scrollIntoView({ block: "nearest" });
      return;
    }
    // The row is outside the drawn window and has no element yet. Scrolling to its estimated place
    // moves the window there, which then draws it.
    const top = scrollTopFor(groups, sizes, expandedId, list.clientHeight);
    if (top !== null) list.scrollTop = top;
  });
  return { parts, onScroll: () => isLong && setScrollTop(stepped(body.current!.scrollTop)) };
}

/** The window moves in steps, so that most scrolling draws nothing anew. */
function stepped(top: number): number {
  // Tops from 200 to 399 all give 200, so the state stays the same between steps.
  return Math.floor(top / 200) * 200;
}

const MAX_MEASURED = 24;

/**
 * Mean heights of what is drawn, at most MAX_MEASURED elements per kind. A kind that is not on
 * screen keeps its size from before. The expanded row is told apart by aria-current, which
 * CommentRow sets, because its thread would distort the mean of the others.
 */
function measureRows(list: HTMLElement, before: RowSizes): RowSizes {
  const heights = (selector: string) =>
    [...list.querySelectorAll<HTMLElement>(selector)].slice(0, MAX_MEASURED).map(({ offsetHeight }) => offsetHeight);
  const mean = (values: readonly number[], otherwise: number) =>
    values.length > 0 ? values.reduce((sum, value) => sum + value, 0) / values.length : otherwise;
  return {
    row: mean(heights(".comment:not([aria-current])"), before.row),
    header: mean(heights(".group-head").slice(0, 1), before.header),
    expanded: mean(heights(".comment[aria-current]"), before.expanded),
  };
}
