import { readSpaceMarkups } from "@app/measure/spaces/analysis/spaceMarkups";
import { numberFormat } from "@app/measure/spaces/analysis/spaceTexts";
import { readZoneShares } from "@app/measure/spaces/zones/readZoneShares";
import type { ZoneShareResult, ZoneShares } from "@app/measure/spaces/zones/zoneInfo";
import { zoneShareText, zoneSummaryRows } from "@app/measure/spaces/zones/zoneSummary";
import type { MarkupRow } from "@app/model/markupRow";
import { twoPlaces } from "@app/model/measuring/quantity-units/quantityTexts";
import { showToast } from "@app/state/app-store/toasts";
import { Pill } from "@app/widgets/status";
import { useEffect, useMemo, useRef } from "react";

interface ZoneTotalsProps {
  readonly markups: readonly MarkupRow[];
  readonly isOn: boolean;
  readonly onChange: (isOn: boolean) => void;
}

const NO_SHARES: ZoneShares = { zones: [], items: [], limited: false, overlap: false };

/** Counts stand as they are: "7", "2.5"; everything else as "1,250.0". */
function zoneNumberText(value: number, measureLabel: string): string {
  if (measureLabel !== "Count") return numberFormat.format(value);
  return Number.isInteger(value) ? String(value) : twoPlaces(value);
}

/** The measured totals parted by the spaces that the markups lie in. */
export function ZoneTotals({ markups, isOn, onChange }: ZoneTotalsProps) {
  const hasZones = useMemo(() => isOn || readSpaceMarkups(markups).spaces.length > 0, [markups, isOn]);
  const shares = useMemo(() => (isOn ? readZoneShares(markups) : NO_SHARES), [markups, isOn]);
  const rows = useMemo(() => zoneSummaryRows(shares), [shares]);
  useLimitNote(shares.limited);
  const { zones, items, overlap } = shares;
  if (!hasZones) return null;
  return (
    <div className={isOn ? "zones body" : "zones"}>
      <Pill
        text="By zone"
        pressed={isOn}
        help="Totals by zone: each part of a markup counts in the zone it lies in"
        onClick={() => onChange(!isOn)}
      />
      {isOn && zones.length === 0 && <p className="quiet">No zones yet. Make a space in the Spaces list.</p>}
      {isOn && zones.length > 0 && rows.length === 0 && <p className="quiet">Nothing measured yet.</p>}
      {rows.length > 0 && zones.length > 0 && (
        <>
          {overlap && <p className="quiet">Zones overlap: the overlap counts in both.</p>}
          <table className="table summary" aria-label="Totals by zone">
            <thead>
              <tr>
                <th scope="col">Zone</th>
                <th scope="col">Subject</th>
                <th scope="col">Measurement</th>
                <th scope="col" className="number">
                  Items
                </th>
                <th scope="col" className="number">
                  Total
                </th>
              </tr>
            </thead>
            <tbody>
              {rows.map(({ zone, zoneId, subject, measureLabel, scale, unit, count, total }) => (
                <tr key={[zoneId, subject, measureLabel, scale, unit].join("|")}>
                  <td>{zone}</td>
                  <td>{subject}</td>
                  <td>{measureLabel}</td>
                  <td className="number">{count}</td>
                  <td className="number">
                    {zoneNumberText(total, measureLabel)} {unit}
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
          <details>
            <summary>Items</summary>
            <ul>
              {items.filter(isParted).map((result) => {
                const { id, subject, value, unit, measureLabel } = result.item;
                const format = (part: number) => zoneNumberText(part, measureLabel);
                return (
                  <li key={id}>
                    {subject} {format(value)} {unit}: {zoneShareText(result, zones, format)}
                  </li>
                );
              })}
            </ul>
          </details>
        </>
      )}
    </div>
  );
}

function isParted({ item, shares, none }: ZoneShareResult): boolean {
  return item.measureLabel !== "Angle" && (shares.length > 0 || none > 0);
}

/** Says it once for as long as it holds. */
function useLimitNote(isLimited: boolean): void {
  const wasTold = useRef(false);
  useEffect(() => {
    if (isLimited && !wasTold.current) {
      showToast("Some outlines are too big to cut by zone, so each goes whole to the zone at its centre.", "error");
    }
    wasTold.current = isLimited;
  }, [isLimited]);
}
