/*
 * Puts the pages panel together: a bar of actions, a notice or progress, the thumbnails, and below
 * them the page list field and the size controls. Selection, open menu and thumbnail width live in
 * pagePanelStore, so the parts work through it instead of calling one another. The width of the
 * list is measured here and handed down, because the grid view, the largest thumbnail and the room
 * for "Extract" depend on it. Pasted files are taken in here too.
 */
import "./pages.css";
import { openBatchLink } from "@app/commands/drawing-set/link-review/batchLinkDialog";
import { undoPageChange } from "@app/commands/pages/command-frame/undoPageChange";
import { insertFromClipboard } from "@app/commands/pages/insert-replace-extract/inserting";
import { rotatePages } from "@app/commands/pages/pageOrder";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import {
  pageLabelsOrNumbers,
  pagePanelStore,
  selectionForPage,
  setThumbWidth,
} from "@app/state/panel-stores/pagePanelStore";
import { clampThumbWidth, gridThumbWidth, maxThumbWidth, thumbsInGrid } from "@app/state/panel-stores/thumbnailSizes";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Empty, Notice, Progress } from "@app/widgets/notices";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { type ClipboardEvent, type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { PageListField } from "./PageListField";
import { PageMenu } from "./PageMenu";
import { ThumbnailList } from "./ThumbnailList";
import { EDGE, FIRST_WIDTH } from "./thumbLayout";
import { clearPageSelection, openPageDialog, openThumbnailMenu } from "./thumbnailActions";
import { useShownPages } from "./useShownPages";

const LEAST_THUMB = 100;
/**
 * For the two size buttons; the slider moves in steps of 2.
 */
const SIZE_STEP = 50;
/** A narrower panel leaves "Extract" to the menu of the pages. */
const ALL_ACTIONS_WIDTH = 290;

/** The pages of the drawing as thumbnails, and what can be done to them. */
export function PagesPanel() {
  const shown = useShownPages();
  const count = shown.pages.length;
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const facts = usePagePanelStore((state) => state.facts);
  // When both are set, factsError is the one shown. Either of them turns editing off through
  // `note`.
  const note = usePagePanelStore(({ factsError, pagesLocked }) => factsError ?? pagesLocked);
  const isFailed = usePagePanelStore(({ factsError }) => factsError !== null);
  const { busy, progress, menu, selected } = usePagePanelStore((state) => state);
  const labels = useMemo(() => pageLabelsOrNumbers(facts, count), [facts, count]);
  const list = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  // Hooks have to run before the early return below, so with no pages there is no list element
  // yet. The flag makes the hook measure once the list appears.
  const width = useListWidth(list, count > 0);
  // A running change counts as editable even if the document isn't ready meanwhile: the action
  // buttons stay where they are and are disabled through `busy` instead of vanishing.
  const isEditable = (isReady || busy !== null) && !note;
  if (count === 0) return <Empty text="Open a drawing to see its pages here." />;

  const onPaste = (event: ClipboardEvent) => {
    // Only files are taken. Pasted text goes on to whatever has the focus, such as the page list
    // field.
    const hasFile = [...event.clipboardData.items].some(({ kind }) => kind === "file");
    if (!hasFile || !isEditable) return;
    event.preventDefault();
    event.stopPropagation();
    // The new pages go behind the last entry of the selection, or behind the current page without
    // one: with 2 and 5 selected they start at 6. The items are handed over during the event,
    // because the browser empties the list afterwards.
    void insertFromClipboard((selected.at(-1) ?? appStore.get().page) + 1, event.clipboardData.items);
  };
  return (
    <section className="pages" aria-label="Pages" onPaste={onPaste}>
      <PagesBar count={count} width={width} isEditable={isEditable} />
      {note && <Notice tone={isFailed ? "error" : "info"} text={note} />}
      {busy && <Progress label={busy} {...progress} />}
      <ThumbnailList {...shown} list={list} width={width} labels={labels} isEditable={isEditable} />
      <div className="under">
        <PageListField ref={field} labels={labels} disabled={!isEditable} />
        <ThumbSize width={width} />
      </div>
      {menu && (
        <PageMenu
          at={menu}
          targets={selectionForPage(selected, menu.page)}
          onClose={() => pagePanelStore.set({ menu: null })}
          onSelectRange={() => {
            // Focused and then selected, so that typing replaces the list of pages shown there.
            field.current?.focus();
            field.current?.select();
          }}
        />
      )}
    </section>
  );
}

/**
 * Measures the room for thumbnails and follows its changes. FIRST_WIDTH holds until the first
 * measurement, and a hidden list, whose clientWidth is 0, keeps the last width.
 */
function useListWidth(list: RefObject<HTMLElement | null>, isThere: boolean): number {
  const [width, setWidth] = useState(FIRST_WIDTH);
  useLayoutEffect(() => {
    const element = list.current;
    if (!element || !isThere) return;
    // The room of the scroll bar does for the blank edge beside it.
    const measure = () =>
      element.clientWidth > 0 && setWidth(Math.min(element.clientWidth + EDGE, element.offsetWidth));
    // If EDGE were 10, a list 300 wide with a scroll bar of 15 would give 285 + 10 = 295. Without
    // the bar, 310 is cut back to the 300 the list really has.
    measure();
    const resized = new ResizeObserver(() => flushSync(measure)); // the same frame shows the panel and its pictures
    resized.observe(element);
    return () => resized.disconnect();
  }, [list, isThere]);
  return width;
}

interface PagesBarProps {
  readonly count: number;
  readonly width: number;
  readonly isEditable: boolean;
}

function PagesBar({ count, width, isEditable }: PagesBarProps) {
  const { selected, selecting, busy, undo, thumbWidth } = usePagePanelStore((state) => state);
  const more = useRef<HTMLButtonElement>(null);
  // For the actions on the pages themselves. Clearing the selection and switching the grid change
  // only the panel and stay usable.
  const isOff = !isEditable || busy !== null;
  // Grid or single column isn't stored but follows from both widths, so resizing the panel can
  // change it without a click.
  const isGrid = thumbsInGrid(width, thumbWidth);
  // The newest change is at the end. Its button is shown only while nothing is selected.
  const lastChange = undo.at(-1);
  const chosen = selected.length;
  // Depends on the number alone: going from 1 page to 4 announces "4 pages selected.", while
  // swapping one page for another says nothing.
  useEffect(() => {
    if (chosen > 1) announceLive(`${chosen} pages selected.`); // a single one tells it itself
  }, [chosen]);
  const openMenu = () => {
    const { left, bottom } = more.current!.getBoundingClientRect();
    // One page is enough to stand for the selection, as PagesPanel widens it with
    // selectionForPage. With nothing selected, the menu is for the current page.
    openThumbnailMenu(selected[0] ?? appStore.get().page, { x: left, y: bottom });
  };
  return (
    <div className="head">
      {selected.length > 0 ? (
        <>
          <BarButton icon="close" label="Clear selection" onClick={clearPageSelection} />
          <h2>{selected.length} selected</h2>
          <span className="fill" />
          <BarButton
            icon="rotatePageCcw"
            label="Rotate counter-clockwise"
            disabled={isOff}
            onClick={() => void rotatePages(selected, -90)}
          />
          <BarButton
            icon="rotatePageCw"
            label="Rotate clockwise"
            disabled={isOff}
            onClick={() => void rotatePages(selected, 90)}
          />
          {width >= ALL_ACTIONS_WIDTH && (
            <BarButton
              icon="extract"
              label="Extract"
              disabled={isOff}
              onClick={() => openPageDialog("extract", selected)}
            />
          )}
          <BarButton
            icon="trash"
            label="Delete pages"
            help="Delete"
            disabled={isOff}
            onClick={() => openPageDialog("delete", selected)}
          />
        </>
      ) : (
        <>
          <h2>{countText(count, "page")}</h2>
          <span className="fill" />
          {lastChange && (
            <BarButton
              icon="undo"
              label={`Undo ${lastChange.what.toLowerCase()}`}
              disabled={busy !== null}
              onClick={() => void undoPageChange()}
            />
          )}
          <BarButton
            icon="pageGrid"
            label="Grid view"
            help={isGrid ? "One page a row" : "Grid view"}
            pressed={isGrid}
            onClick={() => setThumbWidth(gridThumbWidth(width, thumbWidth))}
          />
          <BarButton
            icon="multiSelect"
            label="Select pages"
            pressed={selecting}
            disabled={!isEditable}
            onClick={() => pagePanelStore.set({ selecting: !selecting })}
          />
          <BarButton
            icon="linkSheets"
            label="Batch Link"
            help="Batch Link: link sheet numbers to their sheets"
            disabled={isOff}
            onClick={openBatchLink}
          />
        </>
      )}
      <BarButton ref={more} icon="more" label="More page actions" disabled={!isEditable} onClick={openMenu} />
    </div>
  );
}

function ThumbSize({ width }: { readonly width: number }) {
  const thumbWidth = usePagePanelStore((state) => state.thumbWidth);
  // The stored width can be more than a narrowed panel has room for. The slider then stands at its
  // end: 300 stored with 220 possible shows 220.
  const most = maxThumbWidth(width);
  // Buttons and slider both pass through the clamp, so a full step can be added or taken without a
  // look at the limits.
  const change = (next: number) => setThumbWidth(clampThumbWidth(next, width));
  return (
    <>
      <BarButton
        small
        icon="zoomOut"
        label="Smaller thumbnails"
        disabled={thumbWidth <= LEAST_THUMB}
        onClick={() => change(thumbWidth - SIZE_STEP)}
      />
      <input
        type="range"
        aria-label="Thumbnail size"
        min={LEAST_THUMB}
        max={most}
        step={2}
        value={Math.min(thumbWidth, most)}
        onChange={(event) => change(event.target.valueAsNumber)}
      />
      <BarButton
        small
        icon="zoomIn"
        label="Larger thumbnails"
        disabled={thumbWidth >= most}
        onClick={() => change(thumbWidth + SIZE_STEP)}
      />
    </>
  );
}
