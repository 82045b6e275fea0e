/*
 * Edits the units and precision of measurement labels, and the pages that the next scale is given
 * to. Units and precision are read from the app store and changed by commands, while the pages
 * live in scaleScopeStore, which applyScaleChoice reads once a scale is picked. Choosing pages
 * here therefore changes no scale by itself, and the hint says so for any scope but the current
 * page.
 */
import { choosePrecision, chooseUnits } from "@app/commands/measuring/measuringChoices";
import { chosenLabelUnits } from "@app/model/measuring/quantity-units/labelUnits";
import { type PageScope, pageScopeLabels, parsePageRanges } from "@app/model/measuring/rules/pageScopes";
import {
  isDecimalStep,
  isImperialUnits,
  precisionChoices,
  switchPrecisionStyle,
  toImperialPrecision,
} from "@app/model/measuring/rules/precisionChoices";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useStore } from "@app/state/useStore";
import { ChosenSheets } from "@app/widgets/dialog-shell/ChosenSheets";
import { useNumberedRange } from "@app/widgets/dialog-shell/useNumberedRange";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { type LabelUnitChoice, labelUnitChoices } from "@quorvel/measure/geometry/labels";
import { scaleScopeStore } from "../scaleChoice";

/**
 * Object.entries types its keys as plain strings, hence the cast. The order of the labels is the
 * order in the list.
 */
const scopes = Object.entries(pageScopeLabels).map(([value, label]) => ({ value: value as PageScope, label }));

/** How measurements are labelled, and the pages that the next scale is for. */
export function ScaleOptions() {
  const measure = useAppStore((state) => state.measure);
  const scale = useAppStore(({ scales, page }) => scales[page]);
  // The `false` is only a default: a `unitsChosen` in `measure` overrides it because it is spread
  // later. A page without a scale passes undefined as its unit.
  const units = chosenLabelUnits({ unitsChosen: false, ...measure }, scale?.worldUnit);
  // The stored precision is fitted to the units for display, and nothing is written back until the
  // person chooses.
  const precision = toImperialPrecision(measure.precision, units);
  const choices = precisionChoices(units, precision);
  // A precision outside the list would leave the field without a matching choice. The field then
  // shows the third choice, or the last when there are fewer than three, so the list must never be
  // empty.
  const isListed = choices.some(({ value }) => value === precision);
  const setStyle = (toFractions: boolean) => {
    const next = switchPrecisionStyle(toFractions, precision, units);
    // A switch of style that ends at the same precision runs no command.
    if (next !== precision) choosePrecision(next);
  };
  return (
    <div className="scale-options">
      <FieldRow label="Units">
        <Choice<LabelUnitChoice> label="Label units" value={units} choices={labelUnitChoices} onChange={chooseUnits} />
      </FieldRow>
      <FieldRow label="Precision">
        <Choice<number>
          label="Precision"
          value={isListed ? precision : (choices[2] ?? choices.at(-1)!).value}
          choices={choices}
          onChange={choosePrecision}
        />
      </FieldRow>
      {(isImperialUnits(units) || units === "both") && (
        <span title="Inches in fractions; off for decimal inches">
          <CheckRow label="Fractions" value={!isDecimalStep(precision)} onChange={setStyle} />
        </span>
      )}
      <ScopeRow />
      <ScopeHint />
    </div>
  );
}

/** Somebody who has set a scale already may take the list for the place where it is given to all pages. */
function ScopeHint() {
  const applyTo = useStore(scaleScopeStore, (state) => state.applyTo);
  if (applyTo === "page") return null;
  return (
    <p className="hint" role="status">
      Now choose the scale above for {applyTo === "all" ? "all pages" : "these pages"}.
    </p>
  );
}

function ScopeRow() {
  const { applyTo, range } = useStore(scaleScopeStore, (state) => state);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  // Checked against the page count of the open drawing. While it isn't ok, the field is marked
  // invalid with the reason as its title, and the chosen sheets aren't shown.
  const ranges = parsePageRanges(range, pageCount);
  const rangeField = useNumberedRange(range, (typed) => scaleScopeStore.set({ range: typed }));
  return (
    <FieldRow label="Apply to">
      <Choice<PageScope>
        label="Apply scale to"
        value={applyTo}
        choices={scopes}
        onChange={(scope) => scaleScopeStore.set({ applyTo: scope })}
      />
      {applyTo === "pages" && (
        <input
          className="input"
          aria-label="Pages"
          placeholder={`1-${pageCount}`}
          aria-invalid={!ranges.ok || undefined}
          title={ranges.ok ? undefined : ranges.reason}
          {...rangeField}
        />
      )}
      {applyTo === "pages" && ranges.ok && <ChosenSheets pages={ranges.pages} />}
    </FieldRow>
  );
}
