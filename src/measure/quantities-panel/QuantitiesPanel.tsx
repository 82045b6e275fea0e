/*
 * Shows the measured totals of the drawing in a side panel, with a section for each subject and
 * one for imported numbers that have no drawn figure. Both come from the markups in the app store
 * and are worked out again when those change. Totals are grouped by subject and passed row by row
 * to a table, where a total can be followed by the parts of its run. The same two lists decide
 * whether the panel is empty and whether the CSV buttons work.
 */
import "./quantitiesPanel.css";
import { hexColourOf } from "@app/adapter/markups/styles/styleOfMarkup";
import { areaUnitText, twoPlaces, valueText } from "@app/model/measuring/quantity-units/quantityTexts";
import type { IconName } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showRightPanel } from "@app/state/sidePanels";
import { useAwaitsRows } from "@app/state/useAwaitsRows";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Icon } from "@app/widgets/Icon";
import { Empty } from "@app/widgets/notices";
import { PanelHead, Section } from "@app/widgets/Panel";
import { groupBy } from "@quorvel/core/groupBy";
import { useMemo } from "react";
import type { QuantityTotal } from "../matchlines/runQuantities";
import {
  type ImportedQuantity,
  importedTotals,
  readImportedQuantities,
  takeoffDimensions,
  takeoffQuantityText,
  takeoffSources,
} from "../takeoff-import/report/importedQuantities";
import { HiddenInTotals } from "./HiddenInTotals";
import { drawingQuantities, exportQuantitiesCsv } from "./quantities";

const EMPTY = "Measure something to see its totals here.";

/** The totals of everything that is measured in the drawing, by subject. */
export function QuantitiesPanel() {
  const markups = useAppStore((state) => state.markups);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the quantities are those of the markups
  const { totals, items, counts } = useMemo(() => drawingQuantities(), [markups]);
  // Kept apart from the drawn totals: these numbers never enter the sums above them.
  const imported = useMemo(() => readImportedQuantities(markups), [markups]);
  // Keyed in lower case because the sections are grouped that way. With "Door" and "door" both
  // counted there is one section, with one dot, and the colour that comes last in the counts wins.
  const colours = new Map(counts.map(({ subject, colour }) => [subject.toLowerCase(), hexColourOf(colour)]));
  // Imported numbers alone are enough to show the body and enable the export buttons.
  const hasNothing = items.length + imported.length === 0;
  // Tells an empty drawing from one whose markups are still loading, so the hint to measure
  // something doesn't show too early.
  const areAwaited = useAwaitsRows(items.length + imported.length);
  // A section takes its title from its first row, so subjects that differ only in case share that
  // spelling. The row key includes the id of the first run part, as two runs may agree in
  // dimension, scale and unit. The hint about rounding appears only if some total other than a
  // count adds up more than one item.
  return (
    <aside className="panel quantities" aria-label="Quantities">
      <PanelHead title="Quantities" onClose={() => showRightPanel(null)}>
        <BarButton
          icon="csv"
          label="Totals as CSV"
          face={<>CSV</>}
          disabled={hasNothing}
          onClick={() => exportQuantitiesCsv(false)}
        />
        <BarButton
          icon="csv"
          label="Items CSV"
          help="Every item as CSV"
          face={<>Items CSV</>}
          disabled={hasNothing}
          onClick={() => exportQuantitiesCsv(true)}
        />
      </PanelHead>
      {hasNothing ? (
        <Empty text={areAwaited ? "Loading markups..." : EMPTY} />
      ) : (
        <div className="body">
          <HiddenInTotals idsOf={() => items.map(({ id }) => id)} />
          {Array.from(
            groupBy(totals, ({ subject }) => subject.toLowerCase()),
            ([key, rows]) => (
              <Section key={key} title={<Subject name={rows[0].subject} colour={colours.get(key)} />}>
                <table className="totals">
                  <tbody>
                    {rows.map((row) => (
                      <TotalRows
                        key={`${row.dimension} ${row.scaleText} ${row.unitText} ${row.runParts?.[0]?.id}`}
                        row={row}
                      />
                    ))}
                  </tbody>
                </table>
              </Section>
            ),
          )}
          {totals.some(({ items: count, dimension }) => count > 1 && dimension !== "count") && (
            <p className="hint">Totals are sums of the exact values, not of the rounded labels.</p>
          )}
          {imported.length > 0 && <Imported quantities={imported} />}
        </div>
      )}
    </aside>
  );
}

/** What is counted has the colour of its markers. */
function Subject({ name, colour }: { readonly name: string; readonly colour: string | undefined }) {
  // Subjects without counted markers have no colour, and then the name stands without a dot.
  return (
    <>
      {colour && <i className="dot" style={{ background: colour }} />} {name}
    </>
  );
}

type Dimension = QuantityTotal["dimension"];

/**
 * Imported quantities supply the names of the other dimensions, and the angle is added for drawn
 * ones.
 */
const dimensionNames = { ...takeoffDimensions, angle: "Angle" } as const;

function DimensionIcon({ dimension }: { readonly dimension: Dimension }) {
  // A dimension doubles as the name of its icon. The type makes a new dimension without an icon of
  // that name fail to compile.
  const name: IconName = dimension;
  return (
    <td title={dimensionNames[dimension]}>
      <Icon name={name} size={14} />
      <span className="unseen">{dimensionNames[dimension]}</span>
    </td>
  );
}

/**
 * Gives one row for the total and a quiet row for each part of a run, with its sheet. If the value
 * has no text, the number of items stands in, as in "3 measured". A count shows the summed length
 * and area of its symbols in the third column, where other dimensions show how many items were
 * added, as in "3 x".
 */
function TotalRows({ row }: { readonly row: QuantityTotal }) {
  // The units fall back to metres only when the row has none.
  const { dimension, total, unitText, items, length, lengthUnit = "m", area, areaUnit = "m", scaleText } = row;
  return (
    <>
      <tr>
        <DimensionIcon dimension={dimension} />
        <td className="number">{valueText(total, unitText, dimension, row.places) || `${items} measured`}</td>
        {dimension === "count" ? (
          <td>
            {length !== undefined && (
              <span title="Total length of the symbols' length each">
                {twoPlaces(length)} {lengthUnit}{" "}
              </span>
            )}
            {area !== undefined && (
              <span title="Total area of the symbols' area each">
                {twoPlaces(area)} {areaUnitText(areaUnit)}
              </span>
            )}
          </td>
        ) : (
          <td>{items} x</td>
        )}
        <td className="cut" title={scaleText}>
          {scaleText}
        </td>
      </tr>
      {row.runParts?.map(({ id, value, sheet }) => (
        <tr key={id} className="quiet">
          <td />
          <td className="number">
            {twoPlaces(value)} {unitText}
          </td>
          <td colSpan={2}>Sheet {sheet}</td>
        </tr>
      ))}
    </>
  );
}

/**
 * Lists the sums by type and unit first, then each quantity in a quiet row with its label. A
 * quantity that isn't placed says "No page" instead of a page number.
 */
function Imported({ quantities }: { readonly quantities: readonly ImportedQuantity[] }) {
  // The names go through a set, so ten quantities from one source mention it once. They keep the
  // order in which they first occur.
  const sources = [...new Set(quantities.map(({ source }) => takeoffSources[source]))];
  return (
    <Section title="Imported, not drawn">
      <p className="quiet">Numbers from {sources.join(" and ")}. Nothing is drawn for them.</p>
      <table className="totals">
        <tbody>
          {importedTotals(quantities).map(({ type, unit, total, rows }) => (
            <tr key={`${type} ${unit}`}>
              <DimensionIcon dimension={type} />
              <td className="number">
                {takeoffQuantityText(type, total)} {unit}
              </td>
              <td>{rows} x</td>
              <td>imported</td>
            </tr>
          ))}
          {quantities.map(({ id, label, type, quantity, unit, placed, page }) => (
            <tr key={id} className="quiet">
              <td />
              <td className="number">
                {takeoffQuantityText(type, quantity)} {unit}
              </td>
              <td className="cut" title={label}>
                {label}
              </td>
              <td>{placed ? `Page ${page}` : "No page"}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </Section>
  );
}
