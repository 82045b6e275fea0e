import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { readSpaces } from "@app/measure/spaces/analysis/readSpaces";
import type { ScaleInfo, SpaceContents, SpaceInfo, SpaceRow } from "@app/measure/spaces/analysis/spaceAnalysis";
import { nextNumber, withSpace } from "@app/measure/spaces/analysis/spaceRecord";
import { numberFormat, scaleInfoOf, spaceAreaText, spaceLengthText } from "@app/measure/spaces/analysis/spaceTexts";
import { applySpaceLabels, spaceLabelsState } from "@app/measure/spaces/spaceLabels";
import { isFixed } from "@app/model/markupRow";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { TypedField } from "@app/widgets/field/TypedField";
import { Notice } from "@app/widgets/notices";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import { useMemo, useState } from "react";

const MAX_NUMBER = 40;
const MAX_NAME = 120;
const INDENT = 14;

/** The rooms and areas of the drawing, with what lies in each. */
export function SpacesPopup() {
  return (
    <PopupButton popup="spaces" icon="spaces" label="Spaces" className="spaces">
      <div className="sets">
        <Spaces />
      </div>
    </PopupButton>
  );
}

/** Makes an outline a space, renames it, or makes it a plain outline again. */
function setSpace(id: string, space: SpaceInfo | null): void {
  callEngine("Changing the space", (adapter) => {
    const store = adapter.annotationStore();
    const markup = store?.get(id);
    if (markup) store!.update(id, { data: withSpace(markup.data, space) }, { origin: "user", source: "spaces" });
  });
}

function Spaces() {
  const markups = useAppStore((state) => state.markups);
  const selection = useAppStore((state) => state.selection);
  const [picked, setPicked] = useState<string | null>(null);
  const { result, candidates } = useMemo(() => readSpaces(markups), [markups]);
  const fixed = useMemo(() => new Set(markups.filter(isFixed).map(({ id }) => id)), [markups]);
  const free = candidates.filter(({ id }) => !fixed.has(id));
  const { rows, unassigned, limited } = result;
  const chosen = [picked, ...selection].find((id) => free.some((candidate) => candidate.id === id)) ?? free[0]?.id;
  const makeSpace = () => {
    const number = String(nextNumber(rows.map((row) => row.number)));
    if (chosen) setSpace(chosen, { name: `Space ${number}`, number });
  };
  const showsGross = rows.some(({ depth }) => depth > 0);
  const columnCount = showsGross ? 6 : 5;
  return (
    <>
      {chosen ? (
        <div className="new-space">
          <Choice
            label="Outline to make a space"
            value={chosen}
            choices={free.map(({ id, label }) => ({ value: id, label }))}
            onChange={setPicked}
          />
          <Button onClick={makeSpace}>Make space</Button>
        </div>
      ) : (
        rows.length === 0 && <p className="quiet">Draw a rectangle or polygon round a room first.</p>
      )}
      {rows.length > 0 && (
        <>
          <table className="table" aria-label="Spaces list">
            <thead>
              <tr>
                <th scope="col">Space</th>
                <th scope="col" className="number">
                  {showsGross ? "Net area" : "Area"}
                </th>
                {showsGross && (
                  <th scope="col" className="number">
                    Gross
                  </th>
                )}
                <th scope="col" className="number">
                  Perimeter
                </th>
                <th scope="col">Inside</th>
                <th scope="col" aria-label="Actions" />
              </tr>
            </thead>
            <tbody>
              {rows.map((row) => (
                <SpaceLine
                  key={row.id}
                  row={row}
                  scale={scaleInfoOf(row)}
                  showsGross={showsGross}
                  isFixed={fixed.has(row.id)}
                />
              ))}
              {unassigned.count > 0 && (
                <tr>
                  <td colSpan={columnCount - 2}>Unassigned</td>
                  <td colSpan={2}>
                    <Inside contents={unassigned} />
                  </td>
                </tr>
              )}
            </tbody>
          </table>
          <LabelChoices />
        </>
      )}
      {limited && <Notice tone="warn" text="Very many spaces or markups: some were not compared." />}
    </>
  );
}

interface SpaceLineProps {
  readonly row: SpaceRow;
  readonly scale: ScaleInfo;
  readonly showsGross: boolean;
  readonly isFixed: boolean;
}

function SpaceLine({ row, scale, showsGross, isFixed }: SpaceLineProps) {
  const { id, name, number, depth, notes, netPt2, grossPt2, perimeterPt } = row;
  const shownName = name || "space";
  const gross = spaceAreaText(grossPt2, scale);
  const read = (typed: string) => typed;
  return (
    <tr>
      <td style={{ paddingLeft: 4 + INDENT * depth }}>
        <span className="space-name">
          <TypedField
            small
            label={`Number of ${shownName}`}
            value={number}
            maxLength={MAX_NUMBER}
            disabled={isFixed}
            read={read}
            onCommit={(typed) => setSpace(id, { name, number: typed })}
          />
          <TypedField
            small
            label={`Name of ${shownName}`}
            value={name}
            maxLength={MAX_NAME}
            disabled={isFixed}
            read={read}
            onCommit={(typed) => setSpace(id, { name: typed, number })}
          />
        </span>
        {notes.length > 0 && <span className="detail">{notes.join(". ")}</span>}
      </td>
      <td className="number" title={gross && `Gross ${gross}`}>
        {spaceAreaText(netPt2, scale) || "No scale"}
      </td>
      {showsGross && <td className="number">{gross}</td>}
      <td className="number">{spaceLengthText(perimeterPt, scale)}</td>
      <td>
        <Inside contents={row} />
      </td>
      <td>
        <span className="cell">
          <BarButton
            small
            icon="crosshair"
            label={`Go to ${shownName}`}
            help="Go to it"
            onClick={() => selectMarkups([id], true)}
          />
          <BarButton
            small
            icon="trash"
            label={`Delete space ${shownName}`}
            help="Delete space (the outline stays as a markup)"
            disabled={isFixed}
            onClick={() => setSpace(id, null)}
          />
        </span>
      </td>
    </tr>
  );
}

function Inside({ contents: { count, groups, totals } }: { readonly contents: SpaceContents }) {
  return (
    <>
      {[count, groups.map(({ group, count: each }) => `${group} ${each}`).join(", ")].join(" ")}
      {totals.length > 0 && (
        <span className="detail">
          {totals.map(({ label, value, unit }) => `${label} ${numberFormat.format(value)} ${unit}`).join(", ")}
        </span>
      )}
    </>
  );
}

function LabelChoices() {
  const { on, perimeter } = spaceLabelsState();
  const apply = (isOn: boolean, withPerimeter?: boolean) =>
    callEngine("Labelling the spaces", () => applySpaceLabels(isOn, withPerimeter));
  return (
    <div>
      <CheckRow label="Label spaces on the sheet" value={on} onChange={(isOn) => apply(isOn)} />
      <CheckRow
        label="With perimeter"
        value={perimeter}
        disabled={!on}
        onChange={(withPerimeter) => apply(true, withPerimeter)}
      />
    </div>
  );
}
