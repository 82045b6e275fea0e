/*
 * Draws the side panel that lists a drawing's markups with their comments. The rows come from the
 * app store, the sort, filter and multi-select state from the comment panel store. useGroups turns
 * them into groups, which Contents passes to CommentList. The search field and the order switch
 * only write to the store, and their changes reach the list through the hooks. Those hooks read
 * deferred values, so a control shows its new state before a long list has been worked out again.
 */
import "./comments.css";
import { markAllRead, useUnreadIds } from "@app/collab/session/client/forPanels";
import { deleteSelection, selectMarkups, updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import { setNotesWide } from "@app/commands/markup-and-view/panels";
import {
  COMMENT_SORTS,
  commentPanelStore,
  resetCommentFilter,
  setCommentFilter,
  setMultiSelect,
  useCommentPanelStore,
} from "@app/markuplist/comments/commentPanelStore";
import {
  type CommentGroup,
  countNews,
  groupComments,
  listedByPlace,
  numberComments,
} from "@app/markuplist/comments/comments";
import type { MarkupRow } from "@app/model/markupRow";
import { colourName } from "@app/model/measuring/quantity-units/colourNames";
import type { appStore } from "@app/state/app-store/appStore";
import { ownPageLabel } from "@app/state/app-store/pageLabels";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { typeAhead } from "@app/state/typeAhead";
import { useAwaitsRows } from "@app/state/useAwaitsRows";
import { CommandButton } from "@app/ui/menus/commands/CommandButton";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { SearchField } from "@app/widgets/field/choices";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Empty, useSpokenAtRest } from "@app/widgets/notices";
import { PanelHead } from "@app/widgets/Panel";
import type { MarkupSortKey } from "@quorvel/annotations/markup-list/markupListRow";
import { REVIEW_STATUS_NAMES, REVIEW_STATUSES } from "@quorvel/annotations/model/markupRecord";
import { useDeferredValue, useMemo } from "react";
import { CommentFilterButton } from "./CommentFilter";
import { CommentList } from "./CommentList";

/** Every markup of the drawing with what people say about it. */
export function CommentsPanel({ side = "right" }: { readonly side?: "left" | "right" }) {
  const rows = useRows();
  const areAwaited = useAwaitsRows(rows.length);
  const phase = useAppStore(({ doc }) => doc.phase);
  const multi = useCommentPanelStore((state) => state.multi);
  // One unread id is enough for the button, even where countNews finds nothing: with 3 unread ids
  // and a count of 0, news is max(0, min(3, 1)) = 1.
  const unread = useUnreadIds();
  // What no comment shows, as a reaction, can be marked as read all the same.
  const news = useMemo(() => Math.max(countNews(rows, new Set(unread)), Math.min(unread.length, 1)), [rows, unread]);
  // A long list comes once the panel is there: both at once would hold up the page.
  const isListed = useDeferredValue(true, rows.length <= LONG_LIST);
  // The groups and Contents both get this deferred value, so the list never pairs one order's
  // groups with another order's numbers. OrderSwitch reads the store directly and shows the choice
  // at once.
  const sort = useDeferredValue(useCommentPanelStore((state) => state.sort));
  const groups = useGroups(rows, isListed, sort);
  // While isListed is false the groups are empty and this sum is 0. The head then shows
  // rows.length instead, or it would say "0 of 5000" for a moment.
  const shown = groups.reduce((sum, group) => sum + group.rows.length, 0);
  const hasDrawing = phase === "ready" || phase === "preview";

  return (
    <section className="panel comments" aria-label="Comments" data-side={side}>
      <PanelHead
        title="Comments"
        count={!areAwaited && <Count shown={isListed ? shown : rows.length} total={rows.length} />}
        onClose={() => showRightPanel(null)}
      >
        {news > 0 && (
          <button
            type="button"
            className="badge"
            title="Mark all read"
            aria-label={`${news} new; mark all read`}
            onClick={markAllRead}
          >
            {news} new
          </button>
        )}
        <CommentFilterButton rows={rows} />
        <BarButton
          icon="multiSelect"
          label="Select several"
          pressed={multi}
          disabled={rows.length === 0}
          onClick={() => setMultiSelect(!multi)}
        />
        <BarButton icon="table" label="Table view" disabled={!hasDrawing} onClick={showTable} />
      </PanelHead>
      <div className="find">
        <SearchQuery />
        <OrderSwitch />
      </div>
      {multi && <PickedBar />}
      {isListed ? <Contents {...{ phase, rows, areAwaited, groups, sort }} /> : <div className="body" />}
    </section>
  );
}

/** The keys go on at the button that leads back. */
function showTable(): void {
  setNotesWide(true);
  // The attribute selector matches the whole label, so this text must stay equal to the aria-label
  // of the button in the table view.
  typeAhead('.panel [aria-label="Back to the comments panel"]');
}

/** From here on a change of the list may show a little after what made it. */
const LONG_LIST = 2000;

/**
 * Up to 2000 markups the current array is returned; above that, the deferred one, which can lag
 * behind the store for a render. The test on later.length covers the first load: going from 0 to
 * 5000 markups, the deferred array is still empty, and returning it would make the panel look as
 * if the drawing had no markups.
 */
function useRows(): readonly MarkupRow[] {
  const markups = useAppStore((state) => state.markups);
  const later = useDeferredValue(markups);
  return markups.length > LONG_LIST && later.length > 0 ? later : markups;
}

/**
 * The visible figure is hidden from screen readers, which get the full sentence instead: 12 of 50
 * rows give "12 of 50" on the screen and "12 of 50 shown" in the unseen text.
 */
function Count({ shown, total }: { readonly shown: number; readonly total: number }) {
  const isFiltered = shown < total;
  const text = isFiltered ? `${shown} of ${total} shown` : `${total} in all`;
  useSpokenAtRest(isFiltered && shown > 0 ? text : ""); // an empty list speaks for itself
  return (
    <>
      <span aria-hidden="true">{isFiltered ? `${shown} of ${total}` : total}</span>
      <span className="unseen">{text}</span>
    </>
  );
}

/** Typing in the search field and choosing an order don't wait for a long list. */
function useGroups(rows: readonly MarkupRow[], isListed: boolean, sort: MarkupSortKey): readonly CommentGroup[] {
  // SearchQuery reads the same filter without deferring it, so the field keeps up with the typing
  // while the groups follow.
  const filter = useDeferredValue(useCommentPanelStore((state) => state.filter));
  const pages = useAppStore(({ doc }) => doc.pages);
  return useMemo(() => {
    // This empty result doesn't mean that nothing matched. The panel draws a blank body until
    // isListed is true, so Contents never gets it and can't report "Nothing matches."
    if (!isListed) {
      listedByPlace(rows); // the longest part of it is done by then
      return [];
    }
    // The time is read when the memo runs and stays the same until one of the dependencies
    // changes.
    return groupComments(rows, sort, filter, {
      now: Date.now(),
      // A page without a label of its own goes by its number as text.
      labelOf: (page) => ownPageLabel({ pages }, page) ?? String(page),
      colourName,
    });
  }, [rows, isListed, sort, filter, pages]);
}

function SearchQuery() {
  const text = useCommentPanelStore(({ filter }) => filter.text);
  return <SearchField label="Search comments" value={text} onChange={(typed) => setCommentFilter({ text: typed })} />;
}

/**
 * "as const" keeps the ids as literal types, which choose needs to accept them as sort keys.
 */
const SWITCHED = [
  { id: "created", label: "Made", help: "In the order made" },
  { id: "position", label: "Position", help: "By position on the sheet" },
] as const;

/** The two orders that people change between, and a menu with all. */
function OrderSwitch() {
  const sort = useCommentPanelStore((state) => state.sort);
  // A click on the pressed button goes to the other order: with "position" set, Position sets
  // "created". With a third order set, neither is pressed and a click sets the button's own id.
  const choose = (id: MarkupSortKey) => commentPanelStore.set({ sort: id });
  // Every key that the store can hold needs an entry in COMMENT_SORTS, since destructuring a
  // missing one would throw.
  const { label } = COMMENT_SORTS.find(({ id }) => id === sort)!;
  // With an order outside the two buttons, the menu button shows that order's label in place of
  // the sort icon, as no pressed button tells it.
  const isOther = SWITCHED.every(({ id }) => id !== sort);
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields */}
      <div className="choice" role="group" aria-label="Order">
        {SWITCHED.map(({ id, label: name, help }) => (
          <button
            key={id}
            type="button"
            title={help}
            aria-pressed={id === sort}
            onClick={() => choose(id === sort ? (id === "position" ? "created" : "position") : id)}
          >
            {name}
          </button>
        ))}
      </div>
      <MenuButton
        icon={isOther ? undefined : "sort"}
        face={isOther ? label : undefined}
        label={isOther ? "Sort" : `Sort: ${label}`}
        help="All orders"
        rows={[
          { heading: "Sort by" },
          ...COMMENT_SORTS.map((entry) => ({ ...entry, radio: true, checked: entry.id === sort })),
        ]}
        onPick={choose}
      />
    </>
  );
}

interface ContentsProps {
  readonly phase: ReturnType<typeof appStore.get>["doc"]["phase"];
  readonly rows: readonly MarkupRow[];
  readonly areAwaited: boolean;
  readonly groups: readonly CommentGroup[];
  /** In which the groups stand. */
  readonly sort: MarkupSortKey;
}

function Contents({ phase, rows, areAwaited, groups, sort }: ContentsProps) {
  // Numbered from all rows and not from the filtered groups, so a search doesn't change the number
  // of a comment.
  const numbers = useMemo(() => (sort === "number" ? numberComments(rows) : null), [rows, sort]);
  const isOpening = phase === "preview" || phase === "loading";
  // The order of these tests matters. Each message for an empty list assumes that the cases above
  // it are ruled out, so waiting comes first; otherwise a drawing that is still loading would be
  // told to have no markups.
  if (areAwaited || (isOpening && rows.length === 0)) return <Empty text="Loading comments..." />;
  if (phase !== "ready" && rows.length === 0) return <Empty text="Open a drawing to see its comments." />;
  if (rows.length === 0) return <Empty text="No markups yet. Draw one and it shows here." />;
  // There are rows here, so it was the search or the filters that left no group.
  if (groups.length === 0) {
    const clear = () => {
      resetCommentFilter();
      setCommentFilter({ text: "" });
    };
    return <Empty text="Nothing matches." action={{ label: "Clear search and filters", run: clear }} />;
  }
  return <CommentList groups={groups} numbers={numbers} sort={sort} onSelect={selectMarkups} />;
}

/** What can be done with the markups that are picked in the list. */
function PickedBar() {
  // Counts the selection of the whole app, so a selected markup that the filter hides from the
  // list is included.
  const count = useAppStore(({ selection }) => selection.length);
  // Grouping needs two: with one markup picked, Group alone stays disabled.
  const isNone = count === 0;
  return (
    <div className="picked-bar" role="toolbar" aria-label="Picked markups">
      <span className="fill">{count} picked</span>
      <MenuButton
        label="Status"
        word="Status"
        disabled={isNone}
        rows={REVIEW_STATUSES.map((status) => ({ id: status, label: REVIEW_STATUS_NAMES[status] }))}
        onPick={(status) => updateSelectedMarkups({ status })}
      />
      <CommandButton id="style" icon="palette" disabled={isNone} />
      <CommandButton id="group" icon="group" disabled={count < 2} />
      <BarButton icon="trash" label="Delete" disabled={isNone} onClick={deleteSelection} />
      <Button onClick={() => setMultiSelect(false)}>Done</Button>
    </div>
  );
}
