import { summaryTotalText } from "@app/markuplist/table-model";
import { areaUnitText, cubicUnit, twoPlaces } from "@app/model/measuring/quantity-units";
import { fromGroupsText, type MeasurementTotalRow, type TotalPart } from "@app/model/measuring/rules";
import { formatNumber } from "@quorvel/measure/units";
import { Fragment, useState } from "react";

function keyOf({ subject, measureLabel, scale, unit }: MeasurementTotalRow): string {
  return [subject, measureLabel, scale, unit].join("|");
}

/** What the whole drawing measures, by subject. */
export function SummaryTable({ rows }: { readonly rows: readonly MeasurementTotalRow[] }) {
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set());
  const toggle = (key: string) => {
    const next = new Set(open);
    if (!next.delete(key)) next.add(key);
    setOpen(next);
  };
  return (
    <div className="body">
      <table className="table summary" aria-label="Measurement summary">
        <thead>
          <tr>
            <th scope="col">Subject</th>
            <th scope="col">Measurement</th>
            <th scope="col">Scale</th>
            <th scope="col" className="number">
              Items
            </th>
            <th scope="col" className="number">
              Total
            </th>
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => {
            const key = keyOf(row);
            return (
              <Fragment key={key}>
                <SummaryLine row={row} isOpen={open.has(key)} onToggle={() => toggle(key)} />
                {open.has(key) &&
                  row.parts?.map((part) => (
                    <PartLine key={`${part.scale}|${part.unit}`} part={part} measureLabel={row.measureLabel} />
                  ))}
              </Fragment>
            );
          })}
        </tbody>
      </table>
    </div>
  );
}

interface SummaryLineProps {
  readonly row: MeasurementTotalRow;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

function SummaryLine({ row, isOpen, onToggle }: SummaryLineProps) {
  const groups = fromGroupsText(row);
  return (
    <tr>
      <td>
        {row.subject}
        {row.reason && <span className="detail">Separate row: {row.reason}</span>}
      </td>
      <td>{row.measureLabel}</td>
      <td>
        {groups ? (
          <button
            type="button"
            className="btn link"
            aria-label={`${groups} for ${row.subject}`}
            aria-expanded={isOpen}
            onClick={onToggle}
          >
            {groups}
          </button>
        ) : (
          row.scale || "None"
        )}
      </td>
      <td className="number">{row.count}</td>
      <td className="number measured">
        {summaryTotalText(row, row.measureLabel)}
        {extraTotals(row).map((text) => (
          <span key={text} className="detail">
            {text}
          </span>
        ))}
      </td>
    </tr>
  );
}

/** What the markups stand for besides. */
function extraTotals({ area, areaUnit, length, lengthUnit, volume, volumeUnit, unit }: MeasurementTotalRow): string[] {
  return [
    area === undefined ? "" : `Area ${formatNumber(area, 2)} ${areaUnitText(areaUnit ?? "m")}`,
    length === undefined ? "" : `Length ${formatNumber(length, 2)} ${lengthUnit ?? "m"}`,
    volume === undefined ? "" : `${twoPlaces(volume)} ${volumeUnit ?? cubicUnit(unit === "ft" ? "ft" : "m")}`,
  ].filter(Boolean);
}

function PartLine({ part, measureLabel }: { readonly part: TotalPart; readonly measureLabel: string }) {
  return (
    <tr className="part">
      <td colSpan={2}>
        {part.scale || "No scale"}, {part.unit}
      </td>
      <td>{Number.isFinite(part.share) && `${Math.round(100 * part.share)}%`}</td>
      <td className="number">{part.count}</td>
      <td className="number">{summaryTotalText(part, measureLabel)}</td>
    </tr>
  );
}
