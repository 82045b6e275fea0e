/*
 * Draws the pages as a scrolling list in which only thumbnails near the view exist, and handles
 * keys, focus and dragging there. layOutThumbs gives the cells, the scroll position picks a range
 * of them, and a few pages outside it are kept as well. The selection lives in pagePanelStore; a
 * new order goes through movePages, dropped files through insertFilesAt. The order of the hooks
 * matters: useCellsInView first restores the scroll position after a new layout, then
 * useFocusedPage scrolls to the page that is to get the focus.
 */
import { movePages } from "@app/commands/pages/pageOrder";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pagePanelStore, selectionForPage } from "@app/state/panel-stores/pagePanelStore";
import { classNames } from "@app/widgets/classNames";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import {
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { insertFilesAt } from "./droppedFiles";
import { type DropSide, PageThumb } from "./PageThumb";
import { cellsWithin, layOutThumbs, scrollToCell, type ThumbLayout } from "./thumbLayout";
import {
  clearPageSelection,
  openPageDialog,
  openThumbnailMenu,
  pickPage,
  selectAllPages,
  targetsOf,
} from "./thumbnailActions";
import type { ShownPages } from "./useShownPages";

/** Thumbnails are drawn a little before they come into view. */
const NEAR = 300;
/**
 * Marks drags of pages. While something is dragged over the list, the browser reveals only the
 * types and not the data, so the type has to tell enough.
 */
const PAGES_TYPE = "application/x-quorvel-pages";

interface PageListProps extends ShownPages {
  readonly list: RefObject<HTMLDivElement | null>;
  /** Of the list, in pixels. */
  readonly width: number;
  readonly labels: readonly string[];
  readonly isEditable: boolean;
}

/** The thumbnails. Only those near the view are there, however many pages the drawing has. */
export function ThumbnailList({ pages, pageIds, list, width, labels, isEditable }: PageListProps) {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const current = useAppStore(({ page }) => page);
  const { thumbWidth, selected, selecting, busy, version } = usePagePanelStore((state) => state);
  const isSelection = selecting || selected.length > 0;
  // Has to keep its identity while nothing changes: useCellsInView sets the scroll position anew
  // for each new layout.
  const layout = useMemo(() => layOutThumbs(pages, width, thumbWidth), [pages, width, thumbWidth]);
  const near = useCellsInView(list, layout);
  const { focused, focusPage, onFocus, onBlur } = useFocusedPage(list, layout);
  const drag = usePageDrag(layout, isEditable, busy !== null);
  useCurrentInView(list, layout, current);

  /** What the pointer does by dragging. The focus stays with the page. */
  const moveBy = async (page: PageNumber, steps: number) => {
    const moved = targetsOf(page);
    const [first, last] = [Math.min(...moved), Math.max(...moved)];
    // `to` is the page that the moved ones come before, in the numbering before the move. In 10
    // pages, moving page 4 up gives 3, and moving it down gives 5 + 1 = 6. At the ends it stops at
    // 1 and at 11.
    const to = steps < 0 ? Math.max(1, first + steps) : Math.min(pages.length, last + steps) + 1;
    if (!(await movePages(moved, to))) return;
    // Finds the page's new number. Moving 3 and 5 down gives `to` = 7; the two leave their old
    // places ahead of it, so the block starts at 7 - 2 = 5, and page 5, with one moved page before
    // it, ends up as 6.
    focusPage((steps < 0 ? to : to - moved.length) + moved.filter((other) => other < page).length);
  };
  const onKey = useEffectEvent((event: KeyboardEvent, page: PageNumber) => {
    if (handleKey(event, page)) {
      event.preventDefault();
      event.stopPropagation();
    }
  });
  const handleKey = (event: KeyboardEvent, page: PageNumber): boolean => {
    const { key, shiftKey } = event;
    const hasCommandKey = event.ctrlKey || event.metaKey;
    const arrows = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -layout.columns, ArrowDown: layout.columns };
    // Steps are relative to the page: from page 4 of 10, Home is -3 and End is 6. Up and down go
    // by a whole row, which in a single column is one page.
    const step = { ...arrows, Home: 1 - page, End: pages.length - page }[key];
    if (step !== undefined && !event.altKey && !hasCommandKey) {
      // With 4 columns and 10 pages, ArrowDown on page 8 would lead to 12 and stops at 10.
      const next = Math.min(pages.length, Math.max(1, page + step));
      if (shiftKey) pickPage(next, { shift: true });
      focusPage(next);
      return true;
    }
    if (hasCommandKey && key.toLowerCase() === "a") {
      selectAllPages();
      return true;
    }
    if (key === "Escape") {
      const { selected, selecting } = pagePanelStore.get();
      // With nothing to clear, Escape counts as not handled and goes on to the elements further
      // up.
      if (selected.length === 0 && !selecting) return false;
      clearPageSelection();
      return true;
    }
    // The keys below change pages or open their menu, so they need an editable drawing and no
    // change under way.
    if (!isEditable || busy) return false;
    // The other two go back and forward among the views: who has just clicked a page wants no other order of them.
    const places = { ArrowUp: -1, ArrowDown: 1 }[key];
    if (places !== undefined && event.altKey && !hasCommandKey) {
      void moveBy(page, places);
      return true;
    }
    if (key === "Delete" || key === "Backspace") {
      // With a selection, the key is for all of it, whichever page has the focus.
      openPageDialog("delete", selected.length > 0 ? selected : [page]);
      return true;
    }
    if (key === "ContextMenu" || (key === "F10" && shiftKey)) {
      // A key has no pointer position, so the menu opens at the middle of the focused button.
      const { left, right, top, bottom } = event.currentTarget.getBoundingClientRect();
      openThumbnailMenu(page, { x: (left + right) / 2, y: (top + bottom) / 2 });
      return true;
    }
    return false;
  };
  // One function for as long as the list lives, so that the memo of PageThumb holds. Through onKey
  // it still works with the values of the latest render.
  const keyOf = useCallback((event: KeyboardEvent, page: PageNumber) => onKey(event, page), []);

  // Where the focus is, where the next Tab goes, and what is being dragged must not vanish when the list scrolls.
  const held = [focused, current, drag.source].filter((page) => page !== null && page <= pages.length) as PageNumber[];
  // A set, since a held page may also be near and must not be drawn twice. Cells count from 0 and
  // pages from 1: start 4 and end 8 add pages 5 to 8.
  const drawn = new Set(held);
  for (let index = near.start; index < near.end; index++) drawn.add(index + 1);
  const shown = isReady ? (engineInFront().engineHandles()?.backend ?? null) : null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: pages and files are dropped between the buttons in it
    <div ref={list} className="body sheets" {...drag.handlers} onFocus={onFocus} onBlur={onBlur}>
      <ul
        className={classNames(layout.namesBeside ? "beside-names" : "under-names", isSelection && "selection")}
        data-grid={layout.columns > 1 || undefined}
        style={{ height: layout.height, "--thumb": `${layout.square}px` } as CSSProperties}
      >
        {[...drawn]
          .sort((a, b) => a - b)
          .map((page) => (
            <PageThumb
              key={pageIds?.[page - 1] ?? page}
              page={page}
              pageId={pageIds?.[page - 1] ?? ""}
              cell={layout.cells[page - 1]!}
              label={labels[page - 1] ?? String(page)}
              isNear={page > near.start && page <= near.end}
              shown={shown}
              version={version}
              isCurrent={page === current}
              isSelected={selected.includes(page)}
              targetCount={selectionForPage(selected, page).length}
              isSelecting={selecting}
              isTabStop={page === (focused ?? current)}
              isEditable={isEditable}
              isBusy={busy !== null}
              dropSide={drag.mark?.page === page ? drag.mark.side : null}
              onKey={keyOf}
            />
          ))}
      </ul>
    </div>
  );
}

/** The pages whose thumbnails are in view, or nearly. */
function useCellsInView(list: RefObject<HTMLElement | null>, layout: ThumbLayout): { start: number; end: number } {
  // The 800 is only a first guess; the layout effect measures the real height before anything is
  // painted.
  const [view, setView] = useState({ top: 0, height: 800 });
  // A ref, because only the next layout reads it and scrolling should not cause a render for it.
  const topPage = useRef<PageIndex>(0);
  useLayoutEffect(() => {
    const element = list.current!;
    // Steps of some size, so that scrolling a little draws nothing anew.
    const measure = () => {
      // A scrollTop of 130 becomes 128 and stays so up to 191.
      const top = Math.floor(element.scrollTop / 64) * 64;
      const height = element.clientHeight;
      setView((before) => (before.top === top && before.height === height ? before : { top, height }));
    };
    const follow = () => {
      measure();
      topPage.current = cellsWithin(layout, element.scrollTop, element.scrollTop).start;
    };
    // In another arrangement the page that was at the top stays there.
    const cell = layout.cells[topPage.current];
    // Comes before measure(), which then reads the position just set. A list whose first page was
    // at the top needs no correction.
    if (cell && topPage.current > 0) element.scrollTop = cell.top;
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    element.addEventListener("scroll", follow, { passive: true });
    return () => {
      resized.disconnect();
      element.removeEventListener("scroll", follow);
    };
  }, [list, layout]);
  // The real position can be almost 64 past `top`, so the lower end gets 64 more. With top 128 and
  // height 600, the cells between -172 and 1092 are drawn.
  return cellsWithin(layout, view.top - NEAR, view.top + 64 + view.height + NEAR);
}

/**
 * A page without a cell is passed over, and null from scrollToCell leaves the list where it is.
 */
function scrollToPage(list: HTMLElement | null, { cells }: ThumbLayout, page: PageNumber): void {
  const cell = cells[page - 1];
  const top = list && cell ? scrollToCell(cell, list.scrollTop, list.clientHeight) : null;
  if (top !== null) list!.scrollTop = top;
}

/** Follows the current page. While that stays, the list is left alone, unless what comes above it takes the page's room. */
function useCurrentInView(list: RefObject<HTMLElement | null>, layout: ThumbLayout, current: PageNumber): void {
  const show = useEffectEvent((page: PageNumber) => scrollToPage(list.current, layout, page));
  const keepShown = useEffectEvent((height: number) => {
    const cell = layout.cells[current - 1];
    // Has to be judged by the height before the change: a cell that ends at 580 was in view in a
    // list 600 high, but no longer is at 500.
    const wasShown = cell && list.current && scrollToCell(cell, list.current.scrollTop, height) === null;
    if (wasShown) show(current);
  });
  const hasPages = layout.cells.length > 0;
  useEffect(() => {
    // `hasPages` triggers this too, as the current page can be known before there is a cell to
    // scroll to. A new layout alone doesn't.
    if (hasPages) show(current);
  }, [current, hasPages]);
  useEffect(() => {
    const element = list.current!;
    let height = element.clientHeight;
    const resized = new ResizeObserver(() => {
      // The observer brings only the new size, so the last one is kept for comparison. A list that
      // grows isn't scrolled.
      const before = height;
      height = element.clientHeight;
      if (height < before) keepShown(before);
    });
    resized.observe(element);
    return () => resized.disconnect();
  }, [list]);
}

/**
 * Moving the focus takes two steps, because the target may not be drawn yet. focusPage sets
 * `wanted`, which is reported as focused and so gets its thumbnail drawn; the layout effect then
 * finds the button, focuses it and clears `wanted`.
 */
function useFocusedPage(list: RefObject<HTMLElement | null>, layout: ThumbLayout) {
  const [focused, setFocused] = useState<PageNumber | null>(null);
  /** The page whose thumbnail gets the focus once it is there. */
  const [wanted, setWanted] = useState<PageNumber | null>(null);
  const show = useEffectEvent((page: PageNumber) => scrollToPage(list.current, layout, page));
  useLayoutEffect(() => {
    if (wanted === null) return;
    // The scrolling is done here from the layout, hence preventScroll on the focus.
    show(wanted);
    list.current?.querySelector<HTMLElement>(`[data-page="${wanted}"] .pick`)?.focus({ preventScroll: true });
    // Without this, asking for the same page again would change no state, and the effect would not
    // run.
    setWanted(null);
  }, [list, wanted]);
  return {
    focused: wanted ?? focused,
    focusPage: setWanted,
    onFocus: ({ target }: { readonly target: Element }) => {
      // Outside a thumbnail this is NaN, and the last focused page stays.
      const page = Number(target.closest<HTMLElement>("[data-page]")?.dataset.page);
      if (page) setFocused(page);
    },
    onBlur: ({ relatedTarget }: { readonly relatedTarget: EventTarget | null }) => {
      // Going from one element of the list to another keeps the page. If the focus goes nowhere,
      // relatedTarget is null, which the list doesn't contain, and the page is cleared.
      if (!list.current?.contains(relatedTarget as Node | null)) setFocused(null);
    },
  };
}

interface DropMark {
  readonly page: PageNumber;
  readonly side: DropSide;
}

/** Moves pages by dragging them, and takes in files that are dropped between them. */
function usePageDrag({ cells, columns }: ThumbLayout, isEditable: boolean, isBusy: boolean) {
  const [mark, setMark] = useState<DropMark | null>(null);
  // The page at which a drag in this list began; null means that a drag comes from elsewhere.
  const [source, setSource] = useState<PageNumber | null>(null);
  const end = () => {
    setMark(null);
    setSource(null);
  };
  const handlers = {
    onDragStart(event: DragEvent<HTMLElement>) {
      const page = Number((event.target as Element).closest<HTMLElement>("[data-page]")?.dataset.page);
      if (!page || !isEditable) return event.preventDefault();
      const pages = targetsOf(page);
      // Dragging a page outside the selection makes it the selection, so that the marked pages are
      // those that move.
      if (!pagePanelStore.get().selected.includes(page)) pagePanelStore.set({ selected: [page], anchor: page });
      event.dataTransfer.effectAllowed = "move";
      event.dataTransfer.setData(PAGES_TYPE, pages.join(","));
      setSource(page);
    },
    onDragOver(event: DragEvent<HTMLElement>) {
      const { types } = event.dataTransfer;
      const bringsFiles = types.includes("Files");
      // Pages that come from another window are numbers of another drawing.
      const bringsPages = source !== null && types.includes(PAGES_TYPE);
      // Preventing the default is what permits a drop, so other drags have to return before it.
      if (!isEditable || !(bringsFiles || bringsPages)) return;
      event.preventDefault();
      event.stopPropagation();
      if (isBusy) {
        event.dataTransfer.dropEffect = "none"; // no second change of the pages begins, and nothing would come of the drop
        return setMark(null);
      }
      event.dataTransfer.dropEffect = bringsFiles ? "copy" : "move";
      const next = markAt(event, cells.length, columns > 1);
      // This event repeats all through a drag. Returning the old object for an unchanged place
      // spares a render each time.
      setMark((before) => (before?.page === next.page && before.side === next.side ? before : next));
    },
    onDragLeave(event: DragEvent<HTMLElement>) {
      // Also fires on the way from one thumbnail to the next, where the mark should stay.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setMark(null);
    },
    onDrop(event: DragEvent<HTMLElement>) {
      if (!mark) return;
      event.preventDefault();
      event.stopPropagation();
      // As in moveBy, the page that the dropped ones come before: behind page 10 is 11.
      const to = mark.side === "before" ? mark.page : mark.page + 1;
      const files = [...event.dataTransfer.files];
      // Without page data the text is empty, which Number turns into 0 and the filter drops, so a
      // drop of files yields no pages.
      const pages = event.dataTransfer.getData(PAGES_TYPE).split(",").map(Number).filter(Boolean);
      end();
      if (files.length > 0) insertFilesAt(files, to);
      else if (pages.length > 0) void movePages(pages, to);
    },
    onDragEnd: end,
  };
  return { mark, source, handlers };
}

/**
 * Away from the thumbnails, the mark goes behind the last page. In a grid the left and right
 * halves decide, otherwise the upper and lower: with a thumbnail from 200 to 300, a pointer at 240
 * is above the middle at 250 and gives "before".
 */
function markAt(event: DragEvent<HTMLElement>, count: number, isGrid: boolean): DropMark {
  const over = (event.target as Element).closest<HTMLElement>("[data-page]");
  if (!over) return { page: count, side: "after" };
  const { left, right, top, bottom } = over.getBoundingClientRect();
  const isFirstHalf = isGrid ? event.clientX < (left + right) / 2 : event.clientY < (top + bottom) / 2;
  return { page: Number(over.dataset.page), side: isFirstHalf ? "before" : "after" };
}
