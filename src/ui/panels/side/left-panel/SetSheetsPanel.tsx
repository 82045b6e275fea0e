/*
 * Shows the open drawing set as one list of sheets, with buttons that act on the whole set and on
 * the file at the current position. Long lists draw only a window of rows that follows the
 * scrolling, with spacers that keep the full height. At most one row is a form at a time: the list
 * holds that row's key, and the row reports back through one callback. Because scrolling can take
 * the row away, the form stores its text on submit, on losing focus and on unmounting; Escape
 * alone drops it.
 */
import {
  closeDrawingSet,
  mayLeaveSet,
  useDrawingSet,
  useSetPosition,
} from "@app/commands/drawing-set/open-set/openSet";
import {
  editSheetInfo,
  moveSetFile,
  pickFilesToAdd,
  pickMissingSetFiles,
  removeSetFile,
} from "@app/commands/drawing-set/open-set/picking";
import { saveSetFile, saveSetFiles } from "@app/commands/drawing-set/open-set/saveSetFiles";
import { goToSetPage } from "@app/commands/drawing-set/open-set/visiting";
import type { SetEntry, SetPage } from "@app/model/drawing-set/set-file/setFile";
import { canMeanText } from "@app/model/shortcuts/shortcutKeys";
import { countText } from "@app/model/wording";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { classNames } from "@app/widgets/classNames";
import { FileName } from "@app/widgets/FileName";
import { Form } from "@app/widgets/field/Form";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { memo, useCallback, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { issuesInSet } from "./issuesInSet";
import { FIRST_SET_VIEW, SET_ROW_HEIGHT, type SetWindow, setWindow, topToShowRow } from "./setWindow";

/**
 * Limits what is typed or pasted into a field; a longer value that the set already holds is still
 * shown uncut.
 */
const MAX_SHEET_TEXT = 120;

/**
 * The set stays open unless mayLeaveSet resolves to true, so nothing may be closed before the
 * await.
 */
const closeIfWanted = async () => {
  if (await mayLeaveSet()) closeDrawingSet();
};

/** The sheets of the open drawing set, all its files in one list. */
export function SetSheetsPanel() {
  const { set, rows } = useDrawingSet();
  const { setPage, entry } = useSetPosition();
  if (!set) return null;
  // Undefined when the position points at no entry; the row of file buttons is then left out.
  const file = set.entries[entry];
  const isMissing = rows.some(({ missing }) => missing);
  return (
    <section className="set-sheets" aria-label="Drawing set">
      <div className="head">
        <h2 className="cut" title={set.name}>{`${set.name} - ${countText(rows.length, "sheet")}`}</h2>
        <span className="fill" />
        {isMissing && <BarButton icon="search" label="Find files" onClick={pickMissingSetFiles} />}
        <BarButton icon="zoomIn" label="Add files to the set" onClick={pickFilesToAdd} />
        <BarButton icon="save" label="Save the set's changed files" onClick={() => void saveSetFiles()} />
        <BarButton icon="download" label="Save set file" onClick={() => void saveSetFile()} />
        <BarButton icon="close" label="Close set" onClick={closeIfWanted} />
      </div>
      {file && (
        <div className="set-file">
          <FileName name={file.path} title={file.path} />
          <BarButton
            small
            icon="up"
            label="Move file up"
            disabled={entry === 0}
            onClick={() => moveSetFile(entry, -1)}
          />
          <BarButton
            small
            icon="down"
            label="Move file down"
            disabled={entry === set.entries.length - 1}
            onClick={() => moveSetFile(entry, 1)}
          />
          <BarButton small icon="trash" label="Remove file from the set" onClick={() => removeSetFile(entry)} />
        </div>
      )}
      <SetRows rows={rows} entries={set.entries} current={setPage} />
    </section>
  );
}

interface SetRowsProps {
  readonly rows: readonly SetPage[];
  readonly entries: readonly SetEntry[];
  readonly current: PageNumber | null;
}

function SetRows({ rows, entries, current }: SetRowsProps) {
  const list = useRef<HTMLUListElement>(null);
  // Nothing is laid out at the first render, so the window starts from a guessed height: of 300
  // rows, 0 to 40 are drawn until the effect below measures the list.
  const [{ start, end }, setShown] = useState<SetWindow>(() => setWindow(rows.length, 0, FIRST_SET_VIEW));
  const [edited, setEdited] = useState<string | null>(null);
  const count = rows.length;
  // Compares all sheets of the set, so it must not run again each time scrolling changes the
  // window.
  const issues = useMemo(() => issuesInSet(rows, entries), [rows, entries]);

  useEffect(() => {
    const element = list.current!;
    const follow = () => {
      // An element without layout has a height of 0, for which the guess stands in.
      const next = setWindow(count, element.scrollTop, element.clientHeight || FIRST_SET_VIEW);
      // Handing back the old object lets React skip the render. Scroll events come often, while
      // the window moves only in steps of ten rows.
      setShown((before) => (before.start === next.start && before.end === next.end ? before : next));
    };
    // The observer and the scroll listener report later changes; a new count needs a window at
    // once.
    follow();
    const resized = new ResizeObserver(follow);
    resized.observe(element);
    element.addEventListener("scroll", follow, { passive: true });
    return () => {
      resized.disconnect();
      element.removeEventListener("scroll", follow);
    };
  }, [count]);
  useEffect(() => {
    const element = list.current!;
    // A row that was clicked stays under the pointer, for the second click.
    if (element.querySelector("[aria-current]:focus")) return;
    // Set pages count from 1 and rows from 0; without a current page nothing scrolls.
    const row = current === null ? -1 : current - 1;
    const top = row < 0 ? null : topToShowRow(row, element.scrollTop, element.clientHeight || FIRST_SET_VIEW);
    // This also raises a scroll event, through which the effect above draws the row. From the top
    // with a view of 400, page 100 is row 99, ends at 2200 and scrolls the list to 1800.
    if (top !== null) element.scrollTop = top;
  }, [current]);

  // Keeps its identity between renders; a new function each time would defeat the memo of SetRow.
  const edit = useCallback((row: SetPage | null) => setEdited(row && sheetKey(row)), []);
  const isWindowed = end - start < count;
  return (
    <ul ref={list} className="set-rows">
      {start > 0 && <li aria-hidden="true" style={{ height: start * SET_ROW_HEIGHT }} />}
      {rows.slice(start, end).map((row) => (
        <SetRow
          key={sheetKey(row)}
          {...row}
          path={entries[row.entry]?.path ?? ""}
          issue={issues.get(row.setPage) ?? ""}
          isCurrent={row.setPage === current}
          isEdited={sheetKey(row) === edited}
          total={isWindowed ? count : null}
          onEdit={edit}
        />
      ))}
      {end < count && <li aria-hidden="true" style={{ height: (count - end) * SET_ROW_HEIGHT }} />}
    </ul>
  );
}

/** Its place in the set changes when the pages of an earlier drawing become known. */
function sheetKey({ entry, page }: SetPage): string {
  // The space keeps pairs apart: entry 1 page 12 and entry 11 page 2 would both be 112 without it.
  return `${entry} ${page}`;
}

interface SetRowProps extends SetPage {
  readonly path: string;
  /** What tells it from other issues of the same sheet. */
  readonly issue: string;
  readonly isCurrent: boolean;
  readonly isEdited: boolean;
  /** Of the whole set, told to assistive technology while only some rows are there. */
  readonly total: number | null;
  readonly onEdit: (row: SetPage | null) => void;
}

/**
 * The fields of the row arrive spread, so memo compares them one by one, and scrolling redraws no
 * row whose values stayed the same.
 */
const SetRow = memo(function SetRow({ path, issue, isCurrent, isEdited, total, onEdit, ...row }: SetRowProps) {
  const { setPage, number, name, missing } = row;
  const place = total === null ? {} : { "aria-posinset": setPage, "aria-setsize": total };
  return (
    <li {...place} style={{ height: SET_ROW_HEIGHT }}>
      {isEdited ? (
        <SheetForm row={row} onClose={() => onEdit(null)} />
      ) : (
        <button
          type="button"
          className={classNames("list-row", missing && "quiet")}
          aria-current={isCurrent ? "page" : undefined}
          title={missing ? `${path} was not picked` : name}
          onClick={() => (missing ? pickMissingSetFiles() : goToSetPage(setPage))}
          onDoubleClick={() => onEdit(row)}
          onKeyDown={(event) => {
            // Other keys go on to the button and to handlers further up; F2 is used up here.
            if (event.key !== "F2") return;
            event.preventDefault();
            event.stopPropagation();
            onEdit(row);
          }}
        >
          <span className="count">{setPage}</span>
          {number && <b>{number}</b>}
          <span className="cut">{name}</span>
          {issue && <span className="quiet">{issue}</span>}
        </button>
      )}
    </li>
  );
});

function SheetForm({ row, onClose }: { readonly row: SetPage; readonly onClose: () => void }) {
  const form = useRef<HTMLFormElement>(null);
  // Closing the form can itself raise a blur, and unmounting commits too. The first way out sets
  // this, and the later ones do nothing.
  const isDone = useRef(false);
  const store = () => {
    const values = new FormData(form.current!);
    const [number, name] = ["number", "name"].map((field) => String(values.get(field)).trim());
    // Unchanged text, compared after trimming, causes no edit of the set.
    if (number !== row.number || name !== row.name) editSheetInfo(row, { number: number!, name: name! });
  };
  const commit = () => {
    if (isDone.current) return;
    isDone.current = true;
    store();
    onClose();
  };
  // Takes store and not commit: the text is kept while the form stays open, so typing can go on
  // and be stored again.
  useKeepWhenTypingEnds(true, store);
  // The cleanup below is created once, yet must commit with the row of the latest render.
  const leave = useEffectEvent(commit);
  // Must be a layout effect: its cleanup runs while form.current still holds the form that store
  // reads. After a plain effect's wait the ref would be null.
  useLayoutEffect(() => () => leave(), []); // its row may be scrolled away
  return (
    <Form
      ref={form}
      onSubmit={commit}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Moving between the two fields keeps the form open. A null target, when focus goes
        // nowhere, counts as leaving.
        if (!currentTarget.contains(relatedTarget as Node | null)) commit();
      }}
      onKeyDown={(event) => {
        if (canMeanText(event)) event.stopPropagation();
        if (event.key !== "Escape") return;
        // Set before closing, or the blur or unmount that follows would store the text Escape
        // gives up.
        isDone.current = true;
        onClose();
      }}
    >
      <input
        className="input small"
        name="number"
        aria-label="Sheet number"
        maxLength={MAX_SHEET_TEXT}
        defaultValue={row.number}
      />
      <input
        ref={focusField}
        className="input small"
        name="name"
        aria-label="Sheet name"
        maxLength={MAX_SHEET_TEXT}
        defaultValue={row.name}
      />
      <button type="submit" hidden />
    </Form>
  );
}

/**
 * Stands outside the component so that React calls it on mounting and not on each render, which
 * would pull focus back from the number field.
 */
function focusField(field: HTMLInputElement | null): void {
  field?.focus();
}
