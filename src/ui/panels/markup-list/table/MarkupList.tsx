/*
 * Shows the drawing's markups as a wide panel that switches between a list and a summary of
 * measured totals. The list expands the markups into measured members, filters and groups them
 * into contents, and turns those into lines that respect the collapsed groups; the summary totals
 * them by subject or by zone. The outer component holds the mode and the collapsed groups, since
 * each view is unmounted when the other is shown. Both views share one toolbar layout. Custom
 * column definitions live in a store of their own, changed from the menus and by reordering.
 */
import { usePreviewPick } from "@app/adapter/view/selection-and-search/previewPick";
import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import { setNotesWide } from "@app/commands/markup-and-view/panels";
import { downloadMarkupsCsv, downloadMeasurementSummary } from "@app/drawings/exporting/summaries";
import { setCommentFilter, useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { leftOutByFilter } from "@app/markuplist/comments/comments";
import { appendSummaryPages } from "@app/markuplist/outputs/appendSummary";
import { exportMarkupsXml } from "@app/markuplist/outputs/markupsXml";
import { displayRows, NO_CONTENTS } from "@app/markuplist/table-model/contents";
import { applySavedFilter } from "@app/markuplist/table-model/savedFilters";
import { visibleColumns } from "@app/markuplist/table-model/storedList";
import { customFilterCount, NO_CUSTOM_FILTERS, NO_LIST_FILTER } from "@app/markuplist/table-model/tableFilters";
import { HiddenInTotals } from "@app/measure/quantities-panel/HiddenInTotals";
import { measuredIds } from "@app/measure/quantities-panel/quantities";
import type { CustomColumn } from "@app/model/custom-columns/columnTypes";
import type { MarkupRow } from "@app/model/markupRow";
import { measurementTotalsBySubject, withMeasuredMembers } from "@app/model/measuring/rules/totals";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { useSessionAllows } from "@app/state/engine-access/useEngineAccess";
import { setColumnDefs } from "@app/state/panel-stores/columnDefs";
import { useColumnDefs } from "@app/state/panel-stores/hooks";
import { typeAhead } from "@app/state/typeAhead";
import { useAwaitsRows } from "@app/state/useAwaitsRows";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { SearchField } from "@app/widgets/field/choices";
import { Empty, Notice, useSpokenAtRest } from "@app/widgets/notices";
import {
  type Dispatch,
  type ReactNode,
  type SetStateAction,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { CustomColumnsMenu } from "../custom-columns/CustomColumnsMenu";
import { SavedFiltersMenu } from "../custom-columns/SavedFiltersMenu";
import { CsvAskBar } from "../import-and-grouping/CsvAskBar";
import { type CsvQuestion, importCsvFile } from "../import-and-grouping/csvImport";
import { CountRegionsPopup } from "../quantity-views/CountRegionsPopup";
import { SpacesPopup } from "../quantity-views/SpacesPopup";
import { ZoneTotals } from "../quantity-views/ZoneTotals";
import { FilterMenu } from "../toolbar/FilterMenu";
import { GroupMenu } from "../toolbar/GroupMenu";
import { MarkupTable } from "./MarkupTable";
import { SummaryTable } from "./SummaryTable";
import { useGroupLevels, useListContents, useListState, useListView } from "./useListState";
import "./markupList.css";

const MODES = [
  { mode: "list", label: "List", help: undefined },
  { mode: "summary", label: "Summary", help: "Totals by subject and scale" },
] as const;
/**
 * Derived from the table above, so a mode added there is part of the type at once.
 */
type Mode = (typeof MODES)[number]["mode"];

/** The wide table of all markups, with their measured totals. */
export function MarkupList() {
  const [mode, setMode] = useState<Mode>("list");
  // Kept here rather than in the list view, so that closed groups stay closed after a visit to the
  // summary.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const markups = useAppStore((state) => state.markups);
  const section = useRef<HTMLElement>(null);
  const choose = (next: Mode) => {
    // Draws the other view right now; otherwise the query below would still find the old view's
    // button, which is removed a moment later and takes the focus with it.
    flushSync(() => setMode(next));
    // The other view has buttons of its own.
    section.current?.querySelector<HTMLElement>("[aria-label='View'] [aria-pressed='true']")?.focus();
  };
  // Made here and handed to whichever view is shown, so both bars carry the same buttons.
  const modes = <Modes mode={mode} onMode={choose} />;
  return (
    <section ref={section} className="panel markup-list" aria-label="Markups">
      {mode === "list" ? (
        <ListView markups={markups} modes={modes} collapsed={collapsed} onCollapsed={setCollapsed} />
      ) : (
        <SummaryView markups={markups} modes={modes} />
      )}
    </section>
  );
}

interface ModesProps {
  readonly mode: Mode;
  readonly onMode: (mode: Mode) => void;
}

function Modes({ mode, onMode }: ModesProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: two buttons of a bar are no set of fields
    <div className="choice" role="group" aria-label="View">
      {MODES.map((choice) => (
        <button
          key={choice.mode}
          type="button"
          title={choice.help}
          aria-pressed={choice.mode === mode}
          onClick={() => onMode(choice.mode)}
        >
          {choice.label}
        </button>
      ))}
    </div>
  );
}

interface ViewProps {
  readonly markups: readonly MarkupRow[];
  readonly modes: ReactNode;
}

interface ListBarProps {
  /** "3 of 10". */
  readonly count: string;
  readonly modes: ReactNode;
  /** Beside the modes. */
  readonly actions?: ReactNode;
  /** The second line of tools. */
  readonly children?: ReactNode;
}

/**
 * The second line is left out when there are no tools for it, as in the summary.
 */
function ListBar({ count, modes, actions, children }: ListBarProps) {
  return (
    <div role="toolbar" aria-label="Markups table">
      <div className="head">
        <BarButton icon="backward" label="Back to the comments panel" help="Back to comments" onClick={leaveTable} />
        <h2 tabIndex={-1}>Markups</h2>
        <span className="count">{count}</span>
        {modes}
        <span className="fill" />
        {actions}
      </div>
      {children && <div className="find">{children}</div>}
    </div>
  );
}

/** The keys go on at the button that leads back. */
function leaveTable(): void {
  setNotesWide(false);
  typeAhead('.panel [aria-label="Table view"]');
}

interface ListViewProps extends ViewProps {
  /** The paths of groups. */
  readonly collapsed: ReadonlySet<string>;
  readonly onCollapsed: Dispatch<SetStateAction<ReadonlySet<string>>>;
}

function ListView({ markups, modes, collapsed, onCollapsed }: ListViewProps) {
  const phase = useAppStore(({ doc }) => doc.phase);
  // Tells a list that is still loading from one without markups; it helps to pick the text shown
  // when there are none.
  const areAwaited = useAwaitsRows(markups.length);
  const picked = usePreviewPick(phase === "preview");
  const defs = useColumnDefs();
  const [state, setState] = useListState();
  const [view, setView] = useListView();
  const [levels, setLevels] = useGroupLevels();
  const [question, setQuestion] = useState<CsvQuestion | null>(null);
  const { filter, customFilters } = state;
  // Each room of a group has its own rate and cost.
  const listed = useMemo(() => withMeasuredMembers(markups), [markups]);
  // Works on the expanded rows, so the counts below are about members, not about the markups as
  // stored.
  const contents = useListContents({ markups: listed, ...state, defs, levels });
  // Closing a group changes only this step; the contents are not worked out again.
  const lines = useMemo(() => displayRows(contents, collapsed), [contents, collapsed]);
  const columns = useMemo(() => visibleColumns(view), [view]);
  // Only the order changes; the other parts of the definitions are spread in as they were.
  const { moveNote, onReorder } = useColumnMoves((ordered) => setColumnDefs({ ...defs, columns: ordered }));

  // `delete` returns false when the path wasn't in the set, and then it is added. A copy is
  // changed because React compares sets by identity, and the updater form keeps the callback the
  // same between renders, so memoised lines needn't be drawn again for it.
  const toggleGroup = useCallback(
    (path: string) =>
      onCollapsed((before) => {
        const next = new Set(before);
        if (!next.delete(path)) next.add(path);
        return next;
      }),
    [onCollapsed],
  );
  const shown = contents.rows.length;
  // `NO_CONTENTS` is told apart by identity from contents in which a filter left no rows. While it
  // stands, the bar shows just the total and no table is drawn. With 10 rows the bar says "10",
  // and "3 of 10" once a filter leaves 3.
  const isFiltered = contents !== NO_CONTENTS && shown < listed.length;
  useSpokenAtRest(isFiltered ? `${shown} of ${listed.length} shown` : "");
  // With no markups at all a message takes the table's place. Searching, filtering and saved
  // filters write into the one list state, and clearing resets both kinds of filter together.
  return (
    <>
      <ListBar count={isFiltered ? `${shown} of ${listed.length}` : String(listed.length)} modes={modes}>
        <SearchField
          label="Search markups"
          value={filter.query}
          onChange={(query) => setState({ filter: { ...filter, query } })}
        />
        <GroupMenu levels={levels} onChange={setLevels} />
        <CountRegionsPopup />
        <SpacesPopup />
        <i className="divider" />
        <FilterMenu
          markups={markups}
          filter={filter}
          onFilter={(next) => setState({ filter: next })}
          customCount={customFilterCount(customFilters, defs.columns)}
          onClear={() => setState({ filter: NO_LIST_FILTER, customFilters: NO_CUSTOM_FILTERS })}
          view={view}
          onView={setView}
        />
        <SavedFiltersMenu
          defs={defs}
          onChange={setColumnDefs}
          current={state}
          onApply={(saved) => setState(applySavedFilter(filter, saved))}
        />
        <CustomColumnsMenu defs={defs} onChange={setColumnDefs} />
        <i className="divider" />
        <BarButton icon="download" label="Export CSV" disabled={markups.length === 0} onClick={downloadMarkupsCsv} />
        <ImportButton disabled={markups.length === 0} onQuestion={setQuestion} />
      </ListBar>
      <HiddenOnSheet markups={markups} />
      {question && <CsvAskBar question={question} onClose={() => setQuestion(null)} />}
      {markups.length === 0 ? (
        <Empty text={phase === "preview" || areAwaited ? "Loading markups..." : "No markups yet."} />
      ) : (
        contents !== NO_CONTENTS && (
          <MarkupTable
            lines={lines}
            columns={columns}
            showsFilters={view.columnFilters}
            state={state}
            onState={setState}
            defs={defs}
            onReorder={onReorder}
            onToggleGroup={toggleGroup}
            picked={picked}
          />
        )
      )}
      <p className="unseen" role="status">
        {moveNote}
      </p>
    </>
  );
}

/** The comments panel's filter may keep some off the sheets that the table lists. */
function HiddenOnSheet({ markups }: Pick<ViewProps, "markups">) {
  const filter = useCommentPanelStore((state) => state.filter);
  // The markups left out are worked out only while hiding on the sheet is on; otherwise the count
  // is 0 and no notice shows.
  const count = useMemo(() => (filter.hideOnSheet ? leftOutByFilter(markups, filter).size : 0), [markups, filter]);
  if (count === 0) return null;
  const text = `The filter of the comments hides ${countText(count, "markup")} on the sheet.`;
  const show = () => setCommentFilter({ hideOnSheet: false });
  return <Notice tone="info" text={text} action={{ label: count === 1 ? "Show it" : "Show them", run: show }} />;
}

/** Says where a moved column went, and leaves the focus on it. */
function useColumnMoves(store: (columns: readonly CustomColumn[]) => void) {
  const [moveNote, setMoveNote] = useState("");
  const moved = useRef<string | null>(null);
  // Without a dependency list this runs after each render, and the null check ends it early unless
  // a column was just moved. The heading has its new place in the page by then, so it can be
  // focused before the browser paints. Clearing the ref keeps later renders from pulling the focus
  // back.
  useLayoutEffect(() => {
    if (moved.current === null) return;
    // Ids may hold characters with a meaning in selectors, hence the escape.
    const heading = `.markup-list th[data-column="${CSS.escape(moved.current)}"] button`;
    document.querySelector<HTMLElement>(heading)?.focus();
    moved.current = null;
  });
  const onReorder = (columns: readonly CustomColumn[], movedId: string) => {
    // `movedId` has to be one of `columns`: a place of -1 would have no name to read. The note
    // counts from 1, so index 2 of 5 reads "position 3 of 5".
    const place = columns.findIndex(({ id }) => id === movedId);
    setMoveNote(`${columns[place]!.name} moved to position ${place + 1} of ${columns.length}`);
    // Set before the columns are stored, so that the render this brings about finds it.
    moved.current = movedId;
    store(columns);
  };
  return { moveNote, onReorder };
}

const IMPORT_HELP =
  "Import an edited markups CSV: matched by Id, changes subject, comment, status and custom columns; " +
  "rows that are not in the document can be added as notes";

interface ImportButtonProps {
  readonly disabled: boolean;
  readonly onQuestion: (question: CsvQuestion) => void;
}

function ImportButton({ disabled, onQuestion }: ImportButtonProps) {
  const pick = () => {
    const drawing = frontDrawing(); // another one may come while the person looks for the file
    // The import runs on without being awaited; what it needs to ask comes back through
    // `onQuestion` and is shown in a bar of the list view.
    pickFiles({ accept: ".csv,text/csv" }, ([file]) => void importCsvFile(file!, onQuestion, drawing));
  };
  return (
    <BarButton icon="upload" label="Import CSV" help={IMPORT_HELP} disabled={disabled} onClick={onFirstClick(pick)} />
  );
}

function SummaryView({ markups, modes }: ViewProps) {
  const phase = useAppStore(({ doc }) => doc.phase);
  // Needed for the PDF pages and the XML file, while the CSV goes without it.
  const maySave = useSessionAllows("saveCopy");
  // Held in this view, so the choice is gone after a switch to the list and back.
  const [isByZone, setIsByZone] = useState(false);
  const rows = useMemo(() => measurementTotalsBySubject(markups), [markups]);
  // Goes by the totals, not the markups, because a drawing may have markups and still no
  // measurements.
  const areAwaited = useAwaitsRows(rows.length);
  // The first two need measured rows; the XML takes every markup, so one markup of any kind is
  // enough for it.
  const actions = (
    <>
      <BarButton
        icon="download"
        label="Export CSV"
        help="Export summary CSV"
        disabled={rows.length === 0}
        onClick={downloadMeasurementSummary}
      />
      <BarButton
        icon="insertFile"
        label="Append to PDF"
        help="Add this table as pages at the end of the drawing"
        disabled={rows.length === 0 || !maySave}
        onClick={appendSummaryPages}
      />
      <BarButton
        icon="extract"
        label="Export XML"
        help="Save every markup as an XML file"
        disabled={markups.length === 0 || !maySave}
        onClick={exportMarkupsXml}
      />
    </>
  );
  // The number is of markups with their members, not of the totals in the table. The subject table
  // and its empty message give way when the zone view is on.
  return (
    <>
      <ListBar count={String(withMeasuredMembers(markups).length)} modes={modes} actions={actions} />
      {/* A count has one row, though some of its markers may be hidden. */}
      <HiddenInTotals idsOf={measuredIds} />
      <ZoneTotals markups={markups} isOn={isByZone} onChange={setIsByZone} />
      {!isByZone && rows.length === 0 && (
        <Empty text={phase === "preview" || areAwaited ? "Loading markups..." : "No measurements yet."} />
      )}
      {!isByZone && rows.length > 0 && <SummaryTable rows={rows} />}
    </>
  );
}
