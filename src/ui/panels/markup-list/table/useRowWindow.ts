import { isSameList } from "@quorvel/core/isSameList";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import {
  FIRST_ROW_HEIGHT,
  FIRST_VIEW_HEIGHT,
  nextRowHeight,
  type RowSegment,
  rowSegments,
  rowWindow,
  scrollTargetFor,
} from "../rowWindow";

export interface RowWindowView {
  readonly segments: readonly RowSegment[];
  readonly rowHeight: number;
  /** Some lines aren't drawn. */
  readonly isWindowed: boolean;
  /** Scrolls a line to the middle, unless it is in view. */
  readonly bringIntoView: (index: number) => void;
}

/** Keeps only the lines near the scrolled position drawn. The drawn ones carry their place as `data-at`. */
export function useRowWindow(
  boxRef: RefObject<HTMLElement | null>,
  count: number,
  focused: number | null,
): RowWindowView {
  const [view, setView] = useState({ top: 0, height: FIRST_VIEW_HEIGHT, rowHeight: FIRST_ROW_HEIGHT });
  const range = rowWindow(count, view.top, view.height, view.rowHeight);
  const isWindowed = range.end - range.start < count;
  // Lines differ in height, so each place is measured once: the outcome moves the window a little, and so on forever.
  const isMeasured = useRef(false);
  /** A line that was scrolled to by what was known of the lines' height. */
  const awaited = useRef<number | null>(null);

  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!isWindowed || !box) return;
    let frame: number | null = null;
    let seen: readonly number[] = [];
    const follow = () => {
      frame = null;
      const { scrollTop: top, clientHeight: height } = box;
      // To measure lays out the whole table, so what comes next mustn't do that for a place that is the same.
      if (!isSameList(seen, [top, height])) isMeasured.current = false;
      seen = [top, height];
      setView((before) => (before.top === top && before.height === height ? before : { ...before, top, height }));
    };
    const followSoon = () => {
      frame ??= requestAnimationFrame(follow);
    };
    follow();
    box.addEventListener("scroll", followSoon, { passive: true });
    const resized = new ResizeObserver(followSoon);
    resized.observe(box);
    return () => {
      if (frame !== null) cancelAnimationFrame(frame);
      box.removeEventListener("scroll", followSoon);
      resized.disconnect();
    };
  }, [boxRef, isWindowed]);

  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!isWindowed || !box) return;
    if (!isMeasured.current) {
      const measured = meanRowHeight(box, range.start, range.end);
      isMeasured.current = !Number.isNaN(measured);
      const rowHeight = nextRowHeight(view.rowHeight, measured);
      if (rowHeight !== view.rowHeight) {
        // The room above grows or shrinks. While people scroll, the browser keeps the lines where they are.
        const top = view.top + range.start * (rowHeight - view.rowHeight);
        setView({ ...view, top, rowHeight });
        return;
      }
    }
    const row = awaited.current === null ? null : drawnRow(box, awaited.current);
    if (!row) return;
    awaited.current = null;
    showRow(box, row);
  });

  const bringIntoView = (index: number) => {
    const box = boxRef.current;
    if (!box) return;
    const { scrollTop: top, clientHeight: height } = box;
    const headerHeight = headerHeightOf(box);
    const target = scrollTargetFor(index, { top, height, rowHeight: view.rowHeight, headerHeight });
    if (target === null) return;
    awaited.current = index;
    box.scrollTop = target;
  };
  const segments = rowSegments(count, range, isWindowed ? focused : null);
  return { segments, rowHeight: view.rowHeight, isWindowed, bringIntoView };
}

export function drawnRow(box: HTMLElement, index: number): HTMLElement | null {
  return box.querySelector(`tr[data-at="${index}"]`);
}

function headerHeightOf(box: HTMLElement): number {
  return box.querySelector("thead")?.offsetHeight ?? 0;
}

/** Scrolls no further than it must. */
export function showRow(box: HTMLElement, row: HTMLElement): void {
  // The headings lie over the lines.
  row.style.scrollMarginTop = `${headerHeightOf(box)}px`;
  row.scrollIntoView({ block: "nearest", inline: "nearest" });
}

function meanRowHeight(box: HTMLElement, start: number, end: number): number {
  const [first, last] = [drawnRow(box, start), drawnRow(box, end - 1)];
  if (!first || !last || first === last) return Number.NaN;
  return (last.offsetTop + last.offsetHeight - first.offsetTop) / (end - start);
}
