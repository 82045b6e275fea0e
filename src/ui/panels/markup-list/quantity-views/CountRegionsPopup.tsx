import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine, storeInFront } from "@app/state/engine-access/adapterAccess";
import { CheckRow } from "@app/widgets/field/choices";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { useMemo, useState } from "react";
import {
  chooseRegions,
  chosenRegionIds,
  countInRegions,
  countMarksOf,
  countRegionsOf,
  type RegionCount,
} from "./countRegions";

/** Counts what lies inside chosen outlines. */
export function CountRegionsPopup() {
  return (
    <PopupButton popup="count-regions" icon="countRegions" label="Count regions" className="count-regions">
      <RegionsInFront />
    </PopupButton>
  );
}

function RegionsInFront() {
  const store = storeInFront();
  return <div className="sets">{store && <Regions store={store} />}</div>;
}

function Regions({ store }: { readonly store: AnnotationStore }) {
  const rows = useAppStore(({ markups }) => markups);
  const name = useAppStore(({ doc }) => doc.name);
  // A choice that only this browser keeps changes no markup.
  const [choices, setChoices] = useState(0);
  const regions = useMemo(() => countRegionsOf(rows, store), [rows, store]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each choice is read anew
  const chosen = useMemo(() => chosenRegionIds(rows, store, name), [rows, store, name, choices]);
  const counted = useMemo(() => {
    const ofChoice = chosen.flatMap((id) => regions.find((region) => region.id === id) ?? []);
    return ofChoice.length > 0 ? countInRegions(ofChoice, countMarksOf(rows, store)) : null;
  }, [chosen, regions, rows, store]);

  if (regions.length === 0) return <p className="quiet">Draw a rectangle or polygon round an area first.</p>;
  const choose = (id: string, isChosen: boolean) => {
    const others = chosen.filter((other) => other !== id);
    const ids = isChosen ? [...others, id] : others;
    callEngine("Choosing the region", () => chooseRegions(ids, rows, store, name));
    setChoices(choices + 1);
  };
  return (
    <>
      <fieldset>
        <legend>Regions</legend>
        <div className="region-ticks">
          {regions.map(({ id, label }) => (
            <CheckRow
              key={id}
              label={label.replace(/page (\d+)$/, "p $1")}
              value={chosen.includes(id)}
              onChange={(isChosen) => choose(id, isChosen)}
            />
          ))}
        </div>
      </fieldset>
      {counted && <Counts counts={counted} />}
    </>
  );
}

function Counts({ counts }: { readonly counts: readonly RegionCount[] }) {
  if (counts.length === 0) return <p className="quiet">No count marks or stamps inside.</p>;
  return (
    <table className="table" aria-label="Counts by region">
      <thead>
        <tr>
          <th scope="col">Region</th>
          <th scope="col">Symbol</th>
          <th scope="col" className="number">
            Count
          </th>
        </tr>
      </thead>
      <tbody>
        {counts.map(({ regionId, region, group, count }) => (
          <tr key={`${regionId} ${group}`}>
            <td>{region}</td>
            <td>{group}</td>
            <td className="number">{count}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
