/*
 * Draws one page at the place its cell gives it: a button that picks the page, buttons for it or
 * the whole selection, and the gap menus next to it. It keeps no state of its own; the list hands
 * in what it shows, while its action buttons ask targetsOf for the pages at the moment of the
 * click. The paper element is rendered empty and handed to useThumbnail together with the request.
 */
import { rotatePages } from "@app/commands/pages/pageOrder";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { roundThumbPixels } from "@app/state/panel-stores/thumbnailSizes";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { classNames } from "@app/widgets/classNames";
import { Icon } from "@app/widgets/Icon";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { memo, useRef } from "react";
import { InsertGapMenu } from "./InsertGapMenu";
import type { ThumbCell } from "./thumbLayout";
import { openPageDialog, openThumbnailMenu, pickPage, targetsOf } from "./thumbnailActions";
import { type ThumbnailRequest, useThumbnail } from "./thumbnails";

export type DropSide = "before" | "after";

/**
 * The width is left out because it is worked out from the cell.
 */
interface PageThumbProps extends Omit<ThumbnailRequest, "width"> {
  readonly cell: ThumbCell;
  readonly label: string;
  readonly isCurrent: boolean;
  readonly isSelected: boolean;
  /** How many pages its buttons are for: all selected ones, when it is among them. */
  readonly targetCount: number;
  /** Pages are selected by check boxes. */
  readonly isSelecting: boolean;
  /**
   * Puts the pick button into the Tab order. With false it can still be focused by a click or from
   * code, which is how the arrow keys reach it.
   */
  readonly isTabStop: boolean;
  readonly isEditable: boolean;
  readonly isBusy: boolean;
  /** Where dragged pages would go. */
  readonly dropSide: DropSide | null;
  /**
   * Has to stay the same function between renders, or the memo below is of no use.
   */
  readonly onKey: (event: React.KeyboardEvent, page: PageNumber) => void;
}

/** One page of the pages panel. */
export const PageThumb = memo(function PageThumb({
  cell,
  label,
  isCurrent,
  isSelected,
  targetCount,
  isSelecting,
  isTabStop,
  isEditable,
  isBusy,
  dropSide,
  onKey,
  ...request
}: PageThumbProps) {
  const { page, pageId } = request;
  const paper = useRef<HTMLSpanElement>(null);
  // The picture is asked for at a rounded width, while the paper element keeps the exact size from
  // the cell.
  useThumbnail(paper, { ...request, width: roundThumbPixels(cell.picture.width) });
  // The page number is added only where the label says something else: label "A-101" on page 3
  // gives "Page A-101 3", label "3" just "Page 3".
  const name = label === String(page) ? `Page ${label}` : `Page ${label} ${page}`;
  // Goes into the labels of the rotate and delete buttons, so the count has to agree with what
  // targetsOf(page) returns at the click.
  const targets = targetCount === 1 ? `page ${label}` : countText(targetCount, "page");
  // While selecting, the button acts as a check box and reports `aria-checked`. Otherwise it is a
  // toggle button, and only then does it tell which page is the current one.
  const state = isSelecting
    ? { role: "checkbox", "aria-checked": isSelected }
    : { "aria-pressed": isSelected, "aria-current": isCurrent ? ("page" as const) : undefined };
  const place = { left: cell.left, top: cell.top, width: cell.width, height: cell.height };
  const tabIndex = isTabStop ? 0 : -1;
  return (
    <li
      className={classNames("sheet", isCurrent && "current", isSelected && "selected")}
      style={place}
      data-page={page}
      data-drop={dropSide ?? undefined}
      draggable={isEditable && !isBusy}
    >
      <button
        {...state}
        type="button"
        className="pick"
        aria-label={name}
        aria-keyshortcuts={isEditable ? "Alt+ArrowUp Alt+ArrowDown" : undefined}
        tabIndex={tabIndex}
        onClick={(event) => pickPage(page, { shift: event.shiftKey, ctrl: event.ctrlKey || event.metaKey })}
        onContextMenu={(event) => {
          // The browser's own menu is held back even where pages can't be edited; nothing opens in
          // its place then.
          event.preventDefault();
          if (isEditable) openThumbnailMenu(page, { x: event.clientX, y: event.clientY });
        }}
        onKeyDown={(event) => onKey(event, page)}
      >
        <span className="square">
          <span
            ref={paper}
            className="paper"
            data-page-id={pageId}
            style={{ width: cell.picture.width, height: cell.picture.height }}
          />
          {isSelecting && <span className="box">{isSelected && <Icon name="check" size={14} />}</span>}
        </span>
        <span className="name">
          <b className="cut" title={label}>
            {label}
          </b>{" "}
          {label !== String(page) && <span className="count">{page}</span>}
        </span>
      </button>
      {isEditable && !isSelecting && (
        <span className="acts">
          <BarButton
            small
            icon="rotatePageCw"
            label={`Rotate ${targets} clockwise`}
            disabled={isBusy}
            onClick={() => void rotatePages(targetsOf(page), 90)}
          />
          <BarButton
            small
            icon="trash"
            label={`Delete ${targets}`}
            disabled={isBusy || appStore.get().doc.pages.length === 1}
            onClick={() => openPageDialog("delete", targetsOf(page))}
          />
          <MoreButton page={page} label={label} isBusy={isBusy} />
        </span>
      )}
      {isEditable && page === 1 && <InsertGapMenu after={0} disabled={isBusy} />}
      {isEditable && <InsertGapMenu after={page} disabled={isBusy} />}
    </li>
  );
});

/**
 * Opens the same menu as a right click on the thumbnail, but at the lower left corner of the
 * button instead of at the pointer.
 */
function MoreButton({ page, label, isBusy }: { page: PageNumber; label: string; isBusy: boolean }) {
  const button = useRef<HTMLButtonElement>(null);
  const open = () => {
    // Measured at the click, since scrolling moves the button. The ref is set by then, as only a
    // mounted button can be clicked.
    const { left, bottom } = button.current!.getBoundingClientRect();
    openThumbnailMenu(page, { x: left, y: bottom });
  };
  return <BarButton ref={button} small icon="more" label={`More for page ${label}`} disabled={isBusy} onClick={open} />;
}
