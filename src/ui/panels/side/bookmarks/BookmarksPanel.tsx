/*
 * Holds which bookmarks are active, marked, being renamed or about to be deleted, and shows the
 * toolbar, the delete question and the tree that work on them. The outline itself is in a shared
 * store; the state here has only ids, which are looked up again on each render. Each edit makes a
 * new outline from the present one and passes it to saveOutline with a name for the step. Deleting
 * takes two steps: the ids are set aside for the question, and its answer removes them.
 */
import "./bookmarks.css";
import { destForCurrentPage, exportBookmarksCsv, saveOutline } from "@app/commands/pages/bookmarks/bookmarks";
import { followOutline, outlineStore, readOutlineNow } from "@app/commands/pages/bookmarks/outlineStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pageLabelsOrNumbers } from "@app/state/panel-stores/pagePanelStore";
import { useIsComing } from "@app/state/useAwaitsRows";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Question } from "@app/widgets/dialog-shell/Question";
import { Empty, Notice } from "@app/widgets/notices";
import {
  addOutlineItem,
  findOutline,
  indentOutlineItem,
  outdentOutlineItem,
  removeOutlineItems,
  shiftOutlineItem,
  updateOutlineItem,
} from "@quorvel/editing/pages/navigation/outlines/editing";
import { makeOutlineItem, type OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { useEffect, useMemo, useState } from "react";
import { BookmarkTree } from "./BookmarkTree";
import { deleteQuestion } from "./bookmarkTexts";

const NO_BOOKMARKS: readonly OutlineItem[] = [];

/** The drawing's bookmarks, as a tree that can be changed. */
export function BookmarksPanel() {
  const phase = useAppStore(({ doc }) => doc.phase);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const page = useAppStore((state) => state.page);
  const { items, isLarge, error } = useStore(outlineStore, (state) => state);
  const isComing = useIsComing(items !== null, items?.length ?? 0);
  const { facts, busy, pagesLocked } = usePagePanelStore((state) => state);
  const labels = useMemo(() => pageLabelsOrNumbers(facts, pageCount), [facts, pageCount]);
  const [activeId, setActiveId] = useState<string | null>(null);
  const [marked, setMarked] = useState<readonly string[]>([]);
  const [renamed, setRenamed] = useState<string | null>(null);
  /** Those that the question is about, whatever is picked meanwhile. */
  const [askedIds, setAskedIds] = useState<readonly string[]>([]);
  // The empty list makes this run once, when the panel appears; a function that it returns would
  // run when the panel goes.
  useEffect(followOutline, []);

  // The hooks all stand above these early returns, because React needs the same hooks in the same
  // order on every render.
  if (phase !== "ready") return <Empty text="Open a drawing to see its bookmarks." />;
  if (error) return <Notice tone="error" text={error} />;
  if (isLarge) {
    // A large outline is read only when the user asks for it here.
    const read = { label: "Read bookmarks", run: () => void readOutlineNow(true) };
    return <Empty text="This drawing is large: reading its bookmarks takes a moment." action={read} />;
  }

  const outline = items ?? NO_BOOKMARKS; // the buttons above them stay while they are read
  const place = activeId === null ? null : findOutline(outline, activeId);
  const active = place?.item ?? null;
  // Ids that are no longer in the outline drop out. If three were marked and two of those are
  // gone, one is left, which no longer counts as several, and the toolbar returns to the active
  // bookmark.
  const several = marked.flatMap((id) => findOutline(outline, id)?.item ?? []);
  const targets = several.length > 1 ? several : active ? [active] : [];
  // Looked up on each render as well, so the question disappears by itself once none of its
  // bookmarks exist.
  const asked = askedIds.flatMap((id) => findOutline(outline, id)?.item ?? []);
  const askToDelete = () => setAskedIds(targets.map(({ id }) => id));
  // Changes are also off until the items are read: saving before that would start from an empty
  // outline.
  const isOff = busy !== null || pagesLocked !== null || !items;
  // Pages count from 1 and labels from 0, so page 1 has labels[0]. A page without a label shows
  // its number.
  const pageLabel = labels[page - 1] ?? String(page);

  const add = () => {
    // A label that is just the number makes a poor title, so page 4 gives "Page 4", while a page
    // labelled "iv" gives "iv".
    const title = pageLabel === String(page) ? `Page ${page}` : pageLabel;
    const item = makeOutlineItem(title, destForCurrentPage());
    // The id of the new item is known before saving, but it becomes active and opens for renaming
    // only after a successful save. A failed one leaves the selection alone.
    void saveOutline(addOutlineItem(outline, item, active?.id), "Add bookmark").then((isSaved) => {
      if (!isSaved) return;
      setActiveId(item.id);
      setMarked([]);
      setRenamed(item.id);
    });
  };
  const remove = () => {
    // `asked` keeps the value of this render, so emptying the ids here doesn't affect the removal
    // below. The active and marked ids are cleared along with it, as they may belong to what is
    // deleted.
    setAskedIds([]);
    setActiveId(null);
    setMarked([]);
    const what = asked.length > 1 ? "Delete bookmarks" : "Delete bookmark";
    void saveOutline(
      removeOutlineItems(
        outline,
        asked.map(({ id }) => id),
      ),
      what,
    );
  };
  return (
    <section className="bookmarks" aria-label="Bookmarks">
      <div className="head" role="toolbar" aria-label="Bookmark actions">
        {several.length > 1 ? (
          <>
            <h2>{several.length} selected</h2>
            <span className="fill" />
            <BarButton
              icon="trash"
              label={`Delete ${several.length} bookmarks`}
              disabled={isOff}
              onClick={askToDelete}
            />
          </>
        ) : active && place ? (
          <ActiveActions
            outline={outline}
            active={active}
            index={place.index}
            count={(place.parent?.children ?? outline).length}
            isTop={place.parent === null}
            isOff={isOff}
            pageLabel={pageLabel}
            onRename={() => setRenamed(active.id)}
            onDelete={askToDelete}
          />
        ) : (
          <>
            {outline.length > 0 && <h2>Bookmarks</h2>}
            <span className="fill" />
          </>
        )}
        <BarButton
          icon="csv"
          label="Export bookmarks as CSV"
          disabled={outline.length === 0}
          onClick={() => exportBookmarksCsv(outline)}
        />
        <BarButton
          icon="bookmarkAdd"
          label="Add"
          help={`Add a bookmark to page ${pageLabel}`}
          disabled={isOff}
          onClick={add}
        />
      </div>
      {pagesLocked && <Notice tone="info" text={pagesLocked} />}
      {asked.length > 0 && (
        <Question
          danger
          isUndoable
          text={deleteQuestion(asked)}
          action="Delete"
          onAction={remove}
          onCancel={() => setAskedIds([])}
        />
      )}
      {outline.length === 0 ? (
        <Empty text={isComing ? "Loading bookmarks..." : "No bookmarks. Add one for the page in view."} />
      ) : (
        <BookmarkTree
          outline={outline}
          labels={labels}
          isOff={isOff}
          isLocked={pagesLocked !== null}
          activeId={activeId}
          marked={marked}
          renamed={renamed}
          onActivate={setActiveId}
          onMark={setMarked}
          onRename={setRenamed}
          onDelete={askToDelete}
        />
      )}
    </section>
  );
}

/** The bookmark that takes it in unfolds, so that it stays in view. */
function indented(outline: readonly OutlineItem[], id: string): readonly OutlineItem[] {
  // Getting the same array back means that nothing was indented, so no parent is unfolded either.
  const items = indentOutlineItem(outline, id);
  // The parent has to be looked up in the new outline, where the bookmark already stands under the
  // one that took it in.
  const parent = items === outline ? null : findOutline(items, id)?.parent;
  return parent ? updateOutlineItem(items, parent.id, { open: true }) : items;
}

interface ActiveActionsProps {
  readonly outline: readonly OutlineItem[];
  readonly active: OutlineItem;
  /** Its place among the `count` bookmarks beside it. */
  readonly index: number;
  /**
   * Includes the bookmark itself: of 3 siblings the last has index 2, and there "Move down" is
   * off.
   */
  readonly count: number;
  /**
   * A bookmark at the top level has no parent to leave, so it can't be outdented.
   */
  readonly isTop: boolean;
  readonly isOff: boolean;
  readonly pageLabel: string;
  readonly onRename: () => void;
  readonly onDelete: () => void;
}

function ActiveActions(props: ActiveActionsProps) {
  const { outline, active, index, count, isTop, isOff, pageLabel, onRename, onDelete } = props;
  const { id } = active;
  // Returns a click handler for an outline that is already worked out. The edits passed to it
  // below therefore run on every render, even for disabled buttons, and must return a new outline
  // without changing the one they get.
  const save = (items: readonly OutlineItem[], what: string) => () => void saveOutline(items, what);
  // What it led to before, in whatever way, no longer counts.
  const target = {
    ...{ dest: destForCurrentPage(), uri: null, otherAction: false },
    ...{ actionKind: undefined, remote: undefined, nameUsed: undefined, keptAction: undefined },
  };
  return (
    <>
      <BarButton icon="rename" label="Rename" shortcut="F2" disabled={isOff} onClick={onRename} />
      <BarButton
        icon="setDest"
        label={`Point to page ${pageLabel}`}
        disabled={isOff}
        onClick={save(updateOutlineItem(outline, id, target), "Set bookmark page")}
      />
      <BarButton
        icon="up"
        label="Move up"
        disabled={isOff || index === 0}
        onClick={save(shiftOutlineItem(outline, id, -1), "Move bookmark")}
      />
      <BarButton
        icon="down"
        label="Move down"
        disabled={isOff || index === count - 1}
        onClick={save(shiftOutlineItem(outline, id, 1), "Move bookmark")}
      />
      <BarButton
        icon="indentMore"
        label="Indent"
        disabled={isOff || index === 0}
        onClick={save(indented(outline, id), "Indent bookmark")}
      />
      <BarButton
        icon="indentLess"
        label="Outdent"
        disabled={isOff || isTop}
        onClick={save(outdentOutlineItem(outline, id), "Outdent bookmark")}
      />
      <BarButton icon="trash" label="Delete" disabled={isOff} onClick={onDelete} />
      <span className="fill" />
    </>
  );
}
