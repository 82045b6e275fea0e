/*
 * Shows the choices for a legend in a popup and applies them in one of two ways. When a legend is
 * among the selected markups, the controls show its settings and each change goes to the engine at
 * once. Otherwise they show the choices for the next legend, which the parent keeps, and a button
 * places it. A placed legend becomes the selected one, so the same controls then change that
 * legend.
 */
import "./legendPopup.css";
import { type OtherDrawings, otherDrawingsOfSet } from "@app/commands/drawing-set/open-set/openSet";
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { legendEntry, placeLegend, refreshLegend } from "@app/markuplist/legend/legendMarkups";
import {
  isLegend,
  isRowOff,
  isSameRow,
  type LegendRow,
  legendName,
  legendRowsAll,
} from "@app/markuplist/legend/legendRows";
import {
  DEFAULT_LEGEND_SETTINGS,
  type LegendColumn,
  type LegendSettings,
  legendColumnLabels,
} from "@app/markuplist/legend/legendSettings";
import { legendSources } from "@app/markuplist/legend/legendSources";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { closePopup } from "@app/state/namedPopup";
import { Button } from "@app/widgets/button/Button";
import { CheckRow, RadioRows } from "@app/widgets/field/choices";
import { Popup } from "@app/widgets/popup/Popup";
import { type RefObject, useMemo } from "react";

interface LegendPopupProps {
  readonly anchor: RefObject<HTMLElement | null>;
  /** What was chosen for the next legend. */
  readonly settings: LegendSettings | null;
  /**
   * Gets a complete settings object, and is called only while no legend is selected.
   */
  readonly onChange: (settings: LegendSettings) => void;
}

/** Places legends, and changes the selected one. */
export function LegendPopup({ anchor, settings, onChange }: LegendPopupProps) {
  return (
    <Popup anchor={anchor} label={legendName} onClose={closePopup} className="legend-popup">
      <LegendChoices own={settings ?? DEFAULT_LEGEND_SETTINGS} onOwnChange={onChange} />
    </Popup>
  );
}

/**
 * The key order of the labels sets the order of the checkboxes and of the lists that withColumn
 * returns.
 */
const columns = Object.keys(legendColumnLabels) as readonly LegendColumn[];

interface LegendChoicesProps {
  /** Those of the next legend. */
  readonly own: LegendSettings;
  readonly onOwnChange: (settings: LegendSettings) => void;
}

function LegendChoices({ own, onOwnChange }: LegendChoicesProps) {
  const markups = useAppStore((state) => state.markups);
  const selection = useAppStore((state) => state.selection);
  const page = useAppStore((state) => state.page);
  // The legend's settings are read again only when the markups or the selection change, so a
  // refreshed legend shows its new choices here once the store holds a new markups array.
  const selected = useMemo(() => selectedLegend(markups, selection), [markups, selection]);
  // A selected legend keeps its own page. For the next one the page in view replaces whatever page
  // the kept choices have, so turning the page also changes where it will go.
  const settings = { ...(selected?.settings ?? own), page: selected?.page ?? page };
  const isKept = selected?.isKept === true;
  // The page is named only when the legend is out of view: with page 5 shown and the legend on
  // page 3 the text says "on page 3".
  const where = selected && selected.page !== page ? ` on page ${selected.page}` : "";
  const others = otherDrawingsOfSet();
  const change = (patch: Partial<LegendSettings>) => {
    // Only the changed fields are sent for an existing legend, whereas the parent gets the whole
    // object, because it replaces what it holds.
    if (selected) callEngine("Changing the legend", () => refreshLegend(selected.id, patch));
    else onOwnChange({ ...settings, ...patch });
  };
  const place = () => {
    const id = callEngine("Placing the legend", () => placeLegend(settings));
    // Without an id no legend was placed, so the tool and the selection stay as they are.
    if (!id) return;
    // It is moved to its place next: with the count tool that would count.
    chooseTool("select");
    // From here on the popup's controls act on the new legend instead of the choices for the next
    // one.
    selectMarkups([id]);
  };
  return (
    <>
      <fieldset className="legend-choices" disabled={isKept}>
        <RadioRows<LegendSettings["scope"]>
          label="List"
          value={settings.scope}
          choices={[
            { value: "page", label: "This page" },
            { value: "file", label: "Whole file" },
            ...(others || settings.scope === "set"
              ? [{ value: "set", label: "Whole Set", note: unknownNote(others) } as const]
              : []),
          ]}
          onChange={(scope) => change({ scope })}
        />
        <fieldset>
          <legend>Columns</legend>
          {columns.map((column) => (
            <CheckRow
              key={column}
              label={legendColumnLabels[column]}
              value={settings.columns.includes(column)}
              onChange={(isOn) => {
                const chosen = withColumn(settings.columns, column, isOn);
                // The last column can't be turned off: an empty list is dropped and the checkbox
                // stays ticked.
                if (chosen.length > 0) change({ columns: chosen });
              }}
            />
          ))}
        </fieldset>
        <RadioRows<LegendSettings["sort"]>
          label="Sort by"
          value={settings.sort}
          choices={[
            { value: "name", label: "Name" },
            { value: "total", label: "Total" },
          ]}
          onChange={(sort) => change({ sort })}
        />
        <RowChoices markups={markups} settings={settings} onChange={(off) => change({ off })} />
      </fieldset>
      {selected ? (
        <p className="quiet">
          {isKept ? "This legend is locked." : `The selected legend${where} follows these choices.`}
        </p>
      ) : (
        <Button kind="primary" onClick={place}>
          Place legend
        </Button>
      )}
    </>
  );
}

/** Nothing is known of drawings that weren't opened. */
function unknownNote(others: OtherDrawings | null): string | undefined {
  // Without other drawings this choice is listed only because the scope is already "set", so the
  // note says how to renew it.
  if (!others) return "Open the set to bring it up to date";
  return others.unknown > 0 ? `Without ${countText(others.unknown, "drawing")} not opened yet` : undefined;
}

/** The first legend among the selected markups. */
function selectedLegend(markups: readonly MarkupRow[], selection: readonly string[]) {
  // The search follows the order of the markups, not the order of selecting. A legend row without
  // an entry is passed over and the search goes on.
  const ids = new Set(selection);
  for (const row of markups) {
    const entry = ids.has(row.id) && isLegend(row) ? legendEntry(row.id) : null;
    if (entry) {
      return { id: row.id, page: row.page, settings: entry.settings, isKept: isFixed(row) };
    }
  }
  return null;
}

function withColumn(chosen: readonly LegendColumn[], column: LegendColumn, isOn: boolean): LegendColumn[] {
  // Filtering the full list keeps the column order fixed, whatever the order of the clicks. With
  // columns A, B, C and only C chosen, turning A on gives A, C.
  return columns.filter((one) => (one === column ? isOn : chosen.includes(one)));
}

interface RowChoicesProps {
  readonly markups: readonly MarkupRow[];
  readonly settings: LegendSettings;
  /**
   * Gets the whole new list of rows that are off: ticking a row drops the keys that isSameRow
   * matches to it, and unticking one appends its key.
   */
  readonly onChange: (off: readonly string[]) => void;
}

function RowChoices({ markups, settings, onChange }: RowChoicesProps) {
  // `off` is left out of what the rows are built from, so an unticked row stays in the list and
  // can be ticked again.
  const { off, scope, page, sort } = settings;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rows are chosen from the markups
  const rows = useMemo(
    () => legendRowsAll(legendSources({ scope }), { ...DEFAULT_LEGEND_SETTINGS, scope, page, sort }),
    [markups, scope, page, sort],
  );
  return (
    <fieldset>
      <legend>Rows</legend>
      {rows.length === 0 && <p className="quiet">Nothing to list yet.</p>}
      <div className="legend-rows">
        {rows.map((row) => (
          <CheckRow
            key={row.key}
            label={row.name}
            note={rowNote(row)}
            value={!isRowOff(off, row.key)}
            onChange={(isOn) => onChange(isOn ? off.filter((key) => !isSameRow(key, row.key)) : [...off, row.key])}
          />
        ))}
      </div>
    </fieldset>
  );
}

function rowNote({ joined, reason }: LegendRow): string | undefined {
  // A joined count goes before a reason, so a row that has both shows only the count, such as
  // "from 3 groups". With neither there is no note.
  if (joined) return `from ${joined} groups`;
  return reason && `Separate row: ${reason}`;
}
