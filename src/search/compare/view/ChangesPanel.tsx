/*
 * Shows the changes of a comparison as a list under sheet headings, with a search, report buttons
 * and lines on what the list lacks. What it shows comes from the compare state, which is filtered
 * by the query, grouped by sheet and drawn as rows. Clicks and typing go back through
 * changeCompare and the functions of the running comparison, so the panel holds no copy of that
 * state. Its one state of its own marks the PDF as being saved.
 */
import { countText } from "@app/model/wording";
import type { CompareChange, CompareState } from "@app/state/viewer-store/compareState";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { CheckRow, SearchField } from "@app/widgets/field/choices";
import { Empty, Progress } from "@app/widgets/notices";
import { PanelHead, Section } from "@app/widgets/Panel";
import { memo, useMemo, useState } from "react";
import { changeCompare } from "../comparison/comparison";
import { listWordByWord, selectChange, showMoreText } from "../comparison/runningComparison";
import { saveChangeList } from "../comparison/saveChangeList";
import { changedSheets, sheetHeading, titleOfChange } from "../report/changeLines";

/**
 * Must equal the limit of the same name in changeReportPdf.ts, or the hint under the buttons
 * promises another number of pages than the PDF has.
 */
const MAX_SHEET_PAGES = 40;

/** What changed, sheet by sheet. */
export function ChangesPanel({ compare }: { readonly compare: CompareState }) {
  const { changes, query, busy, selected, listView, highlight } = compare;
  const isMaximised = listView === "maximised";
  // Filtered before grouping, so a sheet without a match has no section, and the number in a
  // section's title counts matches. The number in the panel's head still counts all listed
  // changes.
  const sheets = useMemo(() => changedSheets(changes.filter((change) => isFound(change, query))), [changes, query]);
  return (
    <section className="panel changes-panel" aria-label="Changes" data-maximised={isMaximised || undefined}>
      <PanelHead title="Changes" count={changes.length}>
        <BarButton
          icon={isMaximised ? "collapse" : "expand"}
          label={isMaximised ? "Restore" : "Maximise"}
          onClick={() => changeCompare({ listView: isMaximised ? "side" : "maximised" })}
        />
      </PanelHead>
      <div className="changes-tools">
        <CheckRow label="Highlight changes" value={highlight} onChange={(isOn) => changeCompare({ highlight: isOn })} />
        <ReportButtons compare={compare} />
        <SearchField
          label="Find a change"
          placeholder="Find a change"
          value={query}
          onChange={(text) => changeCompare({ query: text })}
        />
        {busy && <ComparedSheets compare={compare} />}
        <StatusLines compare={compare} />
      </div>
      <div className="body">
        {sheets.map((sheet) => (
          <Section key={sheet.sheet} title={`${sheetHeading(sheet)} (${sheet.changes.length})`}>
            <ul>
              {sheet.changes.map((change) => (
                <ChangeRow key={change.id} change={change} isSelected={change.id === selected} />
              ))}
            </ul>
          </Section>
        ))}
        {sheets.length === 0 && !busy && !compare.error && <Empty text={emptyListText(compare)} />}
      </div>
    </section>
  );
}

/**
 * The order matters. Listed changes mean that the search hid them, and no sheets means that
 * nothing was compared. "No differences found" is left for the case where no sheet failed and no
 * text is held back or outside the shared area, as it would be untrue otherwise.
 */
function emptyListText({ changes, heldText, outsideText, sheets, failedSheets }: CompareState): string {
  if (changes.length > 0) return "No change has these words.";
  if (sheets === 0) return "No sheets were compared.";
  if (failedSheets.length > 0) return "No changes in the list.";
  return heldText + outsideText > 0 ? "No changes in the list." : "No differences found.";
}

/**
 * Ignores case and spaces around the query, and an empty query finds everything. The title is
 * searched too, so "removed" finds a deleted text whose own words don't contain it. The query has
 * to stand in one of these texts as a whole: its words aren't looked up one by one.
 */
function isFound(change: CompareChange, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  if (wanted === "") return true;
  return [titleOfChange(change), change.before, change.after, change.label, change.place ?? ""].some((text) =>
    text.toLowerCase().includes(wanted),
  );
}

function ReportButtons({ compare }: { readonly compare: CompareState }) {
  const [saving, setSaving] = useState(false);
  const { busy, error, changes, heldChanges, outsideChanges } = compare;
  // Changes that the list holds back count as well, so a report can be saved while the list itself
  // is empty.
  const all = useMemo(() => [...changes, ...heldChanges, ...outsideChanges], [changes, heldChanges, outsideChanges]);
  // Counts different sheets, not changes: a sheet with one listed and two held changes counts
  // once.
  const sheetCount = useMemo(() => new Set(all.map(({ sheet }) => sheet)).size, [all]);
  // After a failure the list lacks sheets, which no report would tell.
  const isOff = busy || error !== null || all.length === 0;
  // The button stays busy until the save has ended. The CSV button has no such state.
  const savePdf = async () => {
    setSaving(true);
    await saveChangeList("pdf");
    setSaving(false);
  };
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a field set is for forms */}
      <div className="changes-report" role="group" aria-label="Change report">
        <Button disabled={isOff} busy={saving} help="Save the list of changes as a PDF" onClick={savePdf}>
          Report (PDF)
        </Button>
        <Button
          disabled={isOff}
          help="Save the list of changes as a table for Excel"
          onClick={() => void saveChangeList("csv")}
        >
          Report (CSV)
        </Button>
      </div>
      {sheetCount > MAX_SHEET_PAGES && (
        <p className="hint">
          The PDF shows sheet pages for the first {MAX_SHEET_PAGES} of {sheetCount} sheets.
        </p>
      )}
    </>
  );
}

function ComparedSheets({ compare }: { readonly compare: CompareState }) {
  const { changes, comparedSheets, sheets } = compare;
  const found = changes.length > 0 ? ` (${countText(changes.length, "change")} so far)` : "";
  // With a single sheet no total is passed, as "0 of 1" would tell nothing until the end.
  return <Progress label={`Comparing${found}`} done={comparedSheets} total={sheets > 1 ? sheets : undefined} />;
}

function StatusLines({ compare }: { readonly compare: CompareState }) {
  const { busy, error, changes, heldText, outsideText, wordByWord, coarseText, failedSheets, wordLimit, sheetInfo } =
    compare;
  // Sheets count from 1 but their infos from 0, so sheet 3 reads entry 2. Without an info the
  // sheet's own number is shown.
  const numberOf = (sheet: number) => sheetInfo[sheet - 1]?.number ?? sheet;
  // Sheets that stayed too long even word by word have a line of their own below. Left in here,
  // they would be offered the same action again.
  const coarse = coarseText.filter((sheet) => !wordLimit.includes(sheet));
  return (
    <div className="changes-status" role="status">
      {failedSheets.length > 0 && <p>Could not be compared: {sheetList(failedSheets.map(numberOf))}</p>}
      {heldText > 0 && (
        <StatusLine
          text="Different drawings: text not listed"
          action={`Show ${heldText}`}
          onAction={() => showMoreText("showHeldText")}
        />
      )}
      {outsideText > 0 && (
        <StatusLine
          text={`${countText(outsideText, "change")} outside the shared area hidden`}
          action="Show"
          onAction={() => showMoreText("showOutsideText")}
        />
      )}
      {wordByWord && (
        <p>
          Listing sheet {numberOf(wordByWord.sheet)} word by word
          {wordByWord.total > 1 && ` (${wordByWord.done} of ${wordByWord.total})`}
        </p>
      )}
      {!busy && !wordByWord && coarse.length > 0 && (
        <StatusLine
          text={`Too many word changes: text listed by line on ${sheetList(coarse.map(numberOf))}`}
          action="List word by word"
          onAction={listWordByWord}
        />
      )}
      {wordLimit.length > 0 && (
        <p>Still too many word changes: text listed by line on {sheetList(wordLimit.map(numberOf))}</p>
      )}
      {!busy && !error && (
        <p>
          {/* Others see it above. An empty list speaks for itself. */}
          {changes.length > 0 && <span className="unseen">{countText(changes.length, "change")}. </span>}
          Comments and other markups are not compared.
        </p>
      )}
    </div>
  );
}

interface StatusLineProps {
  readonly text: string;
  readonly action: string;
  readonly onAction: () => void;
}

function StatusLine({ text, action, onAction }: StatusLineProps) {
  return (
    <p>
      {text}{" "}
      <Button kind="link" onClick={onAction}>
        {action}
      </Button>
    </p>
  );
}

/**
 * Gives "sheet 3" for one and "sheets 3, 5" for more.
 */
function sheetList(sheets: readonly number[]): string {
  return `${sheets.length === 1 ? "sheet" : "sheets"} ${sheets.join(", ")}`;
}

/**
 * These titles leave out the words, because the row shows them below as before and after. Other
 * kinds fall back on the full title.
 */
const TEXT_TITLES: { readonly [kind in CompareChange["kind"]]?: string } = {
  inserted: "Text added",
  deleted: "Text removed",
  replaced: "Text changed",
};
/** They tell the kinds apart without their colours. */
const SIGNS = { inserted: "+", deleted: "−", replaced: "~" } as const;

/**
 * Finds one of three signs for every kind. A sheet counts as deleted when it has no new page. Line
 * work goes by its pixels: 5 removed and 7 added make "replaced", 7 added alone "inserted", and
 * anything else "deleted", also when both counts are missing.
 */
function dotOf({ kind, newPage, removed = 0, added = 0 }: CompareChange): keyof typeof SIGNS {
  if (kind === "sheet") return newPage === null ? "deleted" : "inserted";
  if (kind !== "drawing") return kind;
  if (removed > 0 && added > 0) return "replaced";
  return added > 0 ? "inserted" : "deleted";
}

interface ChangeRowProps {
  readonly change: CompareChange;
  readonly isSelected: boolean;
}

/**
 * With memo, a new selection redraws the row that loses it and the row that gets it, not the whole
 * list, as long as the change objects stay the same.
 */
const ChangeRow = memo(function ChangeRow({ change, isSelected }: ChangeRowProps) {
  const { kind, before, after, place } = change;
  const dot = dotOf(change);
  // A maximised list goes back to the side first, and then the change is selected.
  const select = () => {
    changeCompare({ listView: "side" });
    selectChange(change);
  };
  return (
    <li>
      <button
        type="button"
        className="list-row change-row"
        aria-current={isSelected || undefined}
        onClick={onFirstClick(select)}
      >
        <i className={`change-dot ${dot}`} aria-hidden="true">
          {SIGNS[dot]}
        </i>
        <span className="change-card">
          <span>{TEXT_TITLES[kind] ?? titleOfChange(change)}</span>
          {place && <span className="change-words quiet">{place}</span>}
          {before && <Words label="Before" sign="-" text={before} />}
          {after && <Words label="After" sign="+" text={after} />}
        </span>
      </button>
    </li>
  );
});

/**
 * Counts words by splitting at single spaces, so "4000 mm" as the old text is headed "Before -2".
 * An empty text would count as one word, but the row leaves those out.
 */
function Words({ label, sign, text }: { readonly label: string; readonly sign: "+" | "-"; readonly text: string }) {
  return (
    <span className="change-words">
      <span className="quiet">
        {label} {sign}
        {text.split(" ").length}
      </span>{" "}
      {text}
    </span>
  );
}
