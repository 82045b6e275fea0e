/*
 * Draws the outline as a tree that is worked with pointer, keyboard and drag, and turns each
 * change into a new outline that is saved as a whole. The parent owns the active, marked and
 * renamed ids and gets them back through callbacks; only scrolling and dragging have state here.
 * The outline is flattened into rows of one fixed height, so a row's position follows from its
 * index, and only a slice around the view is rendered. Following a bookmark is separate from
 * changing it and works while changes are off.
 */
import { saveOutline } from "@app/commands/pages/bookmarks/bookmarks";
import { outlineStore } from "@app/commands/pages/bookmarks/outlineStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { followRemoteTarget } from "@app/ui/sheet/links/following";
import { placeAfterKey } from "@app/widgets/arrowKeys";
import { classNames } from "@app/widgets/classNames";
import { NameField } from "@app/widgets/field/NameField";
import { Icon } from "@app/widgets/Icon";
import {
  flattenOutline,
  isWithin,
  moveOutlineItem,
  updateOutlineItem,
} from "@quorvel/editing/pages/navigation/outlines/editing";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { type DragEvent, type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { bookmarkTitle, type DropPlace, dropPlaceAt, newTitle, targetText } from "./bookmarkTexts";

const EDGE = 4;
const INDENT = 16;
/**
 * Scrolling, the rendered slice and the row style all reckon with this height in pixels: row 100
 * starts at 2400. A row of another height would put them out of step.
 */
const ROW_HEIGHT = 24;
const ROWS_BEYOND = 20;

interface BookmarkTreeProps {
  readonly outline: readonly OutlineItem[];
  readonly labels: readonly string[];
  /** Nothing can be changed now. */
  readonly isOff: boolean;
  /** The drawing's password never allows it. */
  readonly isLocked: boolean;
  readonly activeId: string | null;
  /**
   * Either empty or at least two ids, as `pick` leaves it; a single choice is `activeId` alone.
   */
  readonly marked: readonly string[];
  readonly renamed: string | null;
  readonly onActivate: (id: string) => void;
  readonly onMark: (ids: readonly string[]) => void;
  /**
   * Null ends the renaming.
   */
  readonly onRename: (id: string | null) => void;
  readonly onDelete: () => void;
}

interface DropMark {
  readonly id: string;
  readonly place: DropPlace;
}

/** Only the rows near the view are there: drawings have up to 20,000 bookmarks. */
export function BookmarkTree(props: BookmarkTreeProps) {
  const { outline, labels, isOff, isLocked, activeId, marked, renamed, onActivate, onMark, onRename, onDelete } = props;
  const rows = useMemo(() => flattenOutline(outline, true), [outline]);
  const tree = useRef<HTMLDivElement>(null);
  const [first, setFirst] = useState(0);
  const [dragged, setDragged] = useState<string | null>(null);
  const [mark, setMark] = useState<DropMark | null>(null);
  // It is -1 when nothing is active or the active bookmark isn't among the rows. The scrolling and
  // the keys below allow for that.
  const activeRow = rows.findIndex(({ item }) => item.id === activeId);
  const clicked = useRef<string | null>(null);

  // A row that becomes the active one, by the keyboard or because it is new, comes into view. One that was clicked stays
  // under the pointer, for the second click.
  useEffect(() => {
    const element = tree.current!;
    // Read and then cleared, so that one click holds back the scrolling for one change only.
    const wasClicked = clicked.current === activeId;
    clicked.current = null;
    if (activeRow < 0 || wasClicked) return;
    const top = activeRow * ROW_HEIGHT;
    // Scrolls just as far as needed: a row above the view goes to its top edge, one below it to
    // its bottom edge. With a view of 480 pixels scrolled to 0, row 30 ends at 744, so scrollTop
    // becomes 264.
    if (top < element.scrollTop) element.scrollTop = top;
    else if (top + ROW_HEIGHT > element.scrollTop + element.clientHeight) {
      element.scrollTop = top + ROW_HEIGHT - element.clientHeight;
    }
  }, [activeRow, activeId]);

  const fold = (item: OutlineItem) => {
    const folded = updateOutlineItem(outline, item.id, { open: !item.open });
    // This has to come before the test of `isOff`, which the panel also sets for a locked drawing;
    // the other way round, nothing could be unfolded there.
    if (isLocked) {
      // The drawing can't take it along, but the tree must still open.
      outlineStore.set({ items: folded });
      return;
    }
    if (isOff) return;
    const what = item.open ? "Collapse bookmark" : "Expand bookmark";
    void saveOutline(folded, what);
  };
  const pick = (item: OutlineItem, isToggled: boolean) => {
    if (!isToggled) {
      onActivate(item.id);
      onMark([]);
      goToBookmark(item);
      return;
    }
    // With nothing marked, the active bookmark counts as the first of the selection. If A is
    // active, toggling B marks A and B; toggling A then leaves B, which becomes active with no
    // marks. Toggling the only active one keeps it active.
    const before = marked.length > 0 ? marked : activeId ? [activeId] : [];
    const next = before.includes(item.id) ? before.filter((id) => id !== item.id) : [...before, item.id];
    // What is done to one bookmark is done to the active one: it has to be the one that is left.
    onActivate(next.length === 1 ? next[0]! : item.id);
    onMark(next.length > 1 ? next : []);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const row = rows[activeRow];
    const next = placeAfterKey(event.key, activeRow, rows.length, "down");
    // Moving only makes a row active; Enter follows the bookmark. This test comes before the one
    // for a missing row, so that the keys can also enter a tree where nothing is active.
    if (next !== null && !event.ctrlKey && !event.altKey && !event.metaKey) onActivate(rows[next]!.item.id);
    else if (!row) return;
    else if (event.key === "Enter") pick(row.item, false);
    else if (event.key === " ") pick(row.item, true);
    else if (event.key === "F2" && !isOff) onRename(row.item.id);
    else if ((event.key === "Delete" || event.key === "Backspace") && !isOff) onDelete();
    else if (event.key === "ArrowRight" && row.item.children.length > 0 && !row.item.open) fold(row.item);
    else if (event.key === "ArrowLeft" && row.item.children.length > 0 && row.item.open) fold(row.item);
    else return;
    // Only keys that did something get here. The others have returned and go on to the browser and
    // the handlers further up.
    event.preventDefault();
    event.stopPropagation();
  };

  const onDragOver = (event: DragEvent<HTMLElement>, id: string) => {
    // A drag that began elsewhere, or one over a row that isWithin matches to the dragged one,
    // gets no mark. Returning before preventDefault makes the browser refuse a drop there.
    if (dragged === null || isWithin(outline, dragged, id)) return setMark(null);
    event.preventDefault();
    const { top, height } = event.currentTarget.getBoundingClientRect();
    // The pointer's place as a share of the row: 6 pixels down a row of 24 gives 0.25.
    const place = dropPlaceAt((event.clientY - top) / height);
    // This event repeats while the pointer rests, and handing back the same object spares a render
    // each time.
    setMark((before) => (before?.id === id && before.place === place ? before : { id, place }));
  };
  const endDrag = () => {
    setDragged(null);
    setMark(null);
  };
  const drop = (event: DragEvent) => {
    event.preventDefault();
    // Clearing the state first is fine, because `dragged` and `mark` below are still the values of
    // this render.
    endDrag();
    if (dragged === null || !mark) return;
    void saveOutline(moveOutlineItem(outline, dragged, mark.id, mark.place), "Move bookmark");
  };

  // `first` moves in steps of 10 rows, so most scrolling causes no render. Scrolled to 2500 pixels
  // in a view of 480, it is 100 and rows 80 to 139 are rendered. ROWS_BEYOND must stay above that
  // step, or the view could run past the last rendered row.
  const start = Math.max(0, first - ROWS_BEYOND);
  // On the first render there is no element to measure yet, so a height of 800 is taken, which
  // makes 34 rows.
  const shownRows = Math.ceil((tree.current?.clientHeight || 800) / ROW_HEIGHT);
  const end = Math.min(rows.length, first + shownRows + ROWS_BEYOND);
  return (
    <div
      ref={tree}
      className="body tree"
      role="tree"
      aria-label="Bookmarks"
      aria-multiselectable="true"
      aria-activedescendant={activeRow >= start && activeRow < end ? `bookmark-${activeId}` : undefined}
      tabIndex={0}
      onKeyDown={onKeyDown}
      onScroll={({ currentTarget }) => setFirst(Math.floor(currentTarget.scrollTop / ROW_HEIGHT / 10) * 10)}
    >
      <div role="none" style={{ height: rows.length * ROW_HEIGHT, paddingTop: start * ROW_HEIGHT }}>
        {rows.slice(start, end).map(({ item, depth }) => {
          // Marks take precedence: once several are marked, the active row looks chosen only if it
          // is one of them.
          const isSelected = marked.length > 0 ? marked.includes(item.id) : item.id === activeId;
          const isRenamed = item.id === renamed;
          const target = targetText(item, labels);
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the tree itself has the keys
            <div
              key={item.id}
              id={`bookmark-${item.id}`}
              className={classNames("bookmark", isSelected && "chosen", dragged === item.id && "dragged")}
              role="treeitem"
              aria-level={depth + 1}
              aria-selected={isSelected}
              aria-expanded={item.children.length > 0 ? item.open : undefined}
              tabIndex={-1}
              style={{ height: ROW_HEIGHT, paddingLeft: EDGE + INDENT * depth }}
              data-drop={mark?.id === item.id ? mark.place : undefined}
              draggable={!isRenamed && !isOff}
              onClick={(event) => {
                // Has to be noted before `pick` changes the active row, because the scrolling
                // effect reads it after that.
                clicked.current = item.id;
                // The row goes away when the tree scrolls, and would take the focus with it.
                tree.current?.focus({ preventScroll: true });
                pick(item, event.ctrlKey || event.metaKey);
              }}
              onDoubleClick={() => !isOff && onRename(item.id)}
              onDragStart={(event) => {
                // This text is what other drop targets receive. A drop in the tree goes by
                // `dragged` instead.
                event.dataTransfer.setData("text/plain", item.title);
                event.dataTransfer.effectAllowed = "move";
                setDragged(item.id);
              }}
              onDragOver={(event) => onDragOver(event, item.id)}
              onDrop={drop}
              onDragEnd={endDrag}
            >
              {item.children.length > 0 ? (
                <button
                  type="button"
                  className="twist"
                  aria-label={`${item.open ? "Collapse" : "Expand"} ${bookmarkTitle(item)}`}
                  tabIndex={-1}
                  disabled={isOff && !isLocked}
                  onClick={(event) => {
                    // Otherwise the click would reach the row, which would make the bookmark
                    // active and go to its page.
                    event.stopPropagation();
                    fold(item);
                  }}
                  onDoubleClick={(event) => event.stopPropagation()}
                >
                  <Icon name={item.open ? "chevronDown" : "chevronRight"} size={14} />
                </button>
              ) : (
                <i className="twist" />
              )}
              {isRenamed ? (
                <NameField
                  small
                  label="Bookmark name"
                  name={item.title}
                  onClose={(typed) => {
                    onRename(null);
                    // Who has gone on to something else has the keys there.
                    if (tree.current?.contains(document.activeElement)) tree.current.focus();
                    // Null from the field, or no usable title from newTitle, ends the renaming
                    // without saving.
                    const title = typed === null ? null : newTitle(typed, item.title);
                    if (title) void saveOutline(updateOutlineItem(outline, item.id, { title }), "Rename bookmark");
                  }}
                />
              ) : (
                <>
                  {target.icon && <Icon name={target.icon} size={14} />}
                  <span
                    className="cut fill"
                    title={item.title}
                    style={{
                      fontWeight: item.bold ? 600 : undefined,
                      fontStyle: item.italic ? "italic" : undefined,
                    }}
                  >
                    {bookmarkTitle(item)}
                  </span>
                  <span className={target.isWord ? "quiet" : "count"} title={target.help}>
                    {target.text}
                  </span>
                </>
              )}
            </div>
          );
        })}
      </div>
    </div>
  );
}

/** Goes where a bookmark leads: to a place of the drawing, to another file, or to a web page. */
function goToBookmark({ dest, remote, uri }: Pick<OutlineItem, "dest" | "remote" | "uri">): void {
  // The first kind of target found wins: a place in this drawing, then another file, then an
  // address. Pages in `dest` count from 0 and goToPoint counts from 1, so 4 becomes 5. Of the
  // addresses only http and https are opened; a mailto one, for example, gets the message.
  if (dest) callEngine("Go to bookmark", (adapter) => adapter.goToPoint(dest.page + 1, dest.left, dest.top));
  else if (remote) followRemoteTarget(remote.file, remote.page ?? 0);
  else if (uri === null) showToast("This bookmark has no page to go to.", "error");
  else if (/^https?:/i.test(uri)) window.open(uri, "_blank", "noopener,noreferrer");
  else showToast(`This bookmark opens ${uri}, which is not a web address.`, "error");
}
