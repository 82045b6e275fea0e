/*
 * Builds the card for the measurement that useShownMeasurement gives, or nothing when there is
 * none. Details turns its fields into rows: scale and precision get their own choices, and the
 * others go to DetailRow. Below the rows come the controls that depend on the kind of markup and
 * on whether it is selected and editable. Asking to delete a scale starts in ScaleChoice, but the
 * question is held here and shown at the foot of the card.
 */
import "./detailsCard.css";
import { detailFieldsFor } from "@app/commands/measuring/detailFields";
import { choosePrecision } from "@app/commands/measuring/measuringChoices";
import { precisionOptions } from "@app/commands/measuring/precisionOptions";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { chosenLabelUnits } from "@app/model/measuring/quantity-units/labelUnits";
import { type IconName, icons } from "@app/model/tool-registry/icons";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { useUntilReady } from "@app/state/useOfDrawing";
import { CardHead, FactRow } from "@app/widgets/Card";
import { Choice } from "@app/widgets/field/choices";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { type ComponentType, useState } from "react";
import { FloatGrip } from "../../floating/FloatSlot";
import { NoScaleNote } from "../../scale/scale-control/ScaleControl";
import { CountSymbolFields } from "../../tool-options/CountSymbolFields";
import { SegmentsButton } from "../../tool-options/pathOptions";
import { NameFromSheet } from "../name-from-sheet/NameFromSheet";
import { DeleteScaleQuestion } from "./DeleteScaleQuestion";
import { DetailRow } from "./DetailRow";
import { islandRows } from "./islands";
import { ScaleChoice } from "./ScaleChoice";
import { type ShownMeasurement, useShownMeasurement } from "./shownMeasurement";

interface MeasureDetailsCardProps {
  /** The fields for width and depth, openings and rise, which the style panel has, too. */
  readonly EditFields: ComponentType<{ readonly record: MarkupRow; readonly where: "card" }>;
}

/** The figures of one measurement, while it is drawn and whenever it is selected. */
export function MeasureDetailsCard({ EditFields }: MeasureDetailsCardProps) {
  const tool = useAppStore((state) => state.tool);
  const shown = useUntilReady(useShownMeasurement());
  if (!shown) return null;
  // What was being asked or typed was about another measurement.
  return <Details key={`${tool} ${shown.markup?.id ?? ""}`} {...shown} EditFields={EditFields} />;
}

/**
 * Its state lasts as long as the key that MeasureDetailsCard gives it. Another tool or another
 * markup mounts it afresh, which closes an open question about deleting a scale and drops
 * half-typed figures.
 */
function Details({ details, markup, row, EditFields }: ShownMeasurement & MeasureDetailsCardProps) {
  // `markup` is null when there is no stored one yet. One that is shown but not in the selection
  // counts as unselected, and then a chosen scale is not written to it.
  const isSelected = useAppStore(({ selection }) => markup !== null && selection.includes(markup.id));
  // The tool for runs has the button in its options.
  const needsSegments = useAppStore(({ tool }) => tool === "select") && isSelected && details.editable;
  const [isDeleting, setIsDeleting] = useState(false);
  const { title, icon, editable, ground, scaleKey, scaleText } = details;
  const id = markup?.id ?? null;
  // A selected measurement that can't be edited still shows its scale and precision, but both
  // choices are disabled. An unselected one isn't held back by this.
  const isKept = isSelected && !editable;
  // For counts this stands in for `editable` below: it decides on naming from the sheet as well as
  // on the symbol fields.
  const canChangeSymbol = row?.kind === "count" && isSelected && !isFixed(row);
  const islands = markup ? islandRows(markup) : [];
  return (
    <section aria-label="Measurement details">
      <CardHead icon={iconOf(icon)} title={title}>
        <FloatGrip />
      </CardHead>
      <dl>
        {detailFieldsFor(details).map((field) => {
          if (field.key === "scale") {
            // Gets the id just for a selected measurement. With null, ScaleChoice applies the
            // picked scale through applyScaleChoice instead of changing this measurement. Ground
            // disables the choice even where the precision stays open.
            const choice = (
              <ScaleChoice
                details={details}
                id={isSelected ? id : null}
                disabled={ground === true || isKept}
                onDelete={() => setIsDeleting(true)}
              />
            );
            return <FactRow key="scale" label={field.label} value={choice} />;
          }
          if (field.key === "precision") {
            return (
              <FactRow
                key="precision"
                label={field.label}
                value={<PrecisionChoice current={details.precision} measured={markup} disabled={isKept} />}
              />
            );
          }
          // Unlike ScaleChoice, this gets the id whether or not the markup is selected, since
          // DetailRow takes null to mean a draft.
          return <DetailRow key={field.key} field={field} details={details} id={id} />;
        })}
        {islands.map(({ label, text }) => (
          <FactRow key={label} label={label} value={text} />
        ))}
      </dl>
      <div className="more">
        {row?.measurement?.noScale && <NoScaleNote />}
        {row && markup && (row.kind === "count" ? canChangeSymbol : editable) && (
          <NameFromSheet key={row.id} markup={markup} />
        )}
        {row && <EditFields record={row} where="card" />}
        {needsSegments && <SegmentsButton />}
        {row?.props?.countSymbol && canChangeSymbol && (
          <CountSymbolFields
            values={row.props.countSymbol}
            onChange={(countSymbol) =>
              callEngine("Changing the symbol", (adapter) =>
                adapter.editMarkupStyles(appStore.get().selection, { countSymbol }),
              )
            }
          />
        )}
        {isDeleting && (
          <DeleteScaleQuestion scaleKey={scaleKey} text={scaleText} onClose={() => setIsDeleting(false)} />
        )}
      </div>
    </section>
  );
}

/**
 * "arcLength" has an icon under another name. A kind that `icons` lacks gets the one for lengths,
 * so the card head has an icon in each case.
 */
function iconOf(kind: string): IconName {
  if (kind === "arcLength") return "arc";
  return kind in icons ? (kind as IconName) : "length";
}

interface PrecisionChoiceProps {
  readonly current: number;
  /** Its page may be another than the one in view. */
  readonly measured: Annotation | null;
  readonly disabled: boolean;
}

/** Holds for all measurements of the page's scale. */
function PrecisionChoice({ current, measured, disabled }: PrecisionChoiceProps) {
  const measure = useAppStore((state) => state.measure);
  // Markups count pages from 0, the store from 1: a markup with page 4 reads scales[5]. Without a
  // markup the page in view counts. The same number goes to choosePrecision, so the precision
  // shown and the one changed belong to one page.
  const page = useAppStore((state) => (measured ? measured.page + 1 : state.page));
  const scale = useAppStore(({ scales }) => scales[page]);
  // `unitsChosen` is false unless `measure` brings its own value, which wins because it is spread
  // later. A page may have no scale, and then no world unit is passed.
  const units = chosenLabelUnits({ unitsChosen: false, ...measure }, scale?.worldUnit);
  return (
    <Choice<number>
      small
      label="Precision"
      value={current}
      choices={precisionOptions(units, current)}
      disabled={disabled}
      onChange={(precision) => choosePrecision(precision, page)}
    />
  );
}
