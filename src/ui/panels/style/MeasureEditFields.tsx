/*
 * Shows the typed sizes of a measurement and writes new ones back to its takeoff inputs. The
 * record decides which fields appear: width and depth where it can carry a thickness, openings for
 * a wall, a rise for a slope, and a height or depth where there is a size to share. The number
 * fields go through one wrapper, which takes a reader for the text and a setter for the number, so
 * no typed text is held here.
 */
import { CheckedField } from "@app/measure/CheckedField";
import {
  canCarryThickness,
  setLabelVolume,
  setSlopeRise,
  setThickness,
  setWallOpenings,
  setWallOrVolumeSize,
  sharedSizeOf,
  type TakeoffDetails,
  takeoffDetails,
} from "@app/measure/details/edits/takeoffInputs";
import { parseOpenings, parseRise, parseSize } from "@app/measure/details/edits/typedInputs";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { areaUnitText, volumeText } from "@app/model/measuring/quantity-units/quantityTexts";
import { parseWidthOrDepth, type TypedNumber } from "@app/model/measuring/quantity-units/typedNumbers";
import { toMetres } from "@app/model/measuring/quantity-units/volumes";
import { CheckRow } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { roundTo } from "@quorvel/core/geometry/numbers";

interface MeasureEditFieldsProps {
  readonly record: MarkupRow;
  /**
   * Decides only the wording of the accessible labels, as in "Width in properties" and "Width in
   * details".
   */
  readonly where: "panel" | "card";
  /** Leaves out width and depth. */
  readonly skipThickness?: boolean;
}

type Unit = TakeoffDetails["unit"];

/** What is typed for one measurement: width and depth, the height and openings of a wall, the rise of a slope. */
export function MeasureEditFields({ record, where, skipThickness }: MeasureEditFieldsProps) {
  const { id, measurement } = record;
  // A fixed record gets no details and therefore no fields at all.
  const details = measurement && !isFixed(record) ? takeoffDetails(id) : null;
  if (!measurement || !details) return null;
  const hasThickness = canCarryThickness(id);
  if (!hasThickness && !details.kind) return null;
  const { thickness } = measurement;
  // This unit serves the openings and the rise. Width and depth use the label's unit, worked out
  // next, and the two may differ.
  const { unit, openings, rise } = details;
  // Lists tell lengths in the label's system, whatever the scale's is.
  const lengthUnit = measurement.unit === "ft" ? "ft" : "m";
  const place = where === "panel" ? "properties" : "details";
  return (
    <>
      {hasThickness && !skipThickness && (
        <>
          <ThicknessField id={id} side="width" value={thickness?.width} unit={lengthUnit} place={place} />
          <ThicknessField id={id} side="depth" value={thickness?.depth} unit={lengthUnit} place={place} />
          {thickness?.volume !== undefined && (
            <FieldRow label="Volume">
              <output>{volumeText(thickness)}</output>
            </FieldRow>
          )}
        </>
      )}
      {hasThickness && (
        <CheckRow label="Volume in label" value={details.labelVolume} onChange={(isOn) => setLabelVolume(id, isOn)} />
      )}
      <SizeField records={[record]} place={place} />
      {details.kind === "wall" && (
        <MeasureNumberField
          label="Openings"
          place={place}
          value={openingsText(openings)}
          unit={areaUnitText(unit)}
          read={(text) => parseOpenings(text, unit)}
          apply={(area) => setWallOpenings(id, area)}
        />
      )}
      {details.kind === "slope" && (
        <MeasureNumberField
          label="Rise"
          place={place}
          value={sizeText(rise)}
          unit={unit}
          read={parseRise}
          apply={(typed) => typed !== null && setSlopeRise(id, typed)}
        />
      )}
    </>
  );
}

interface SizeFieldProps {
  readonly records: readonly MarkupRow[];
  readonly place: string;
}

/** The height of walls or the depth of volumes; nothing for others. */
export function SizeField({ records, place }: SizeFieldProps) {
  const ids = records.map(({ id }) => id);
  // A single fixed record takes the field away from the whole selection, since the setter writes
  // to all the ids at once.
  const shared = records.some(isFixed) ? null : sharedSizeOf(ids);
  if (!shared) return null;
  // A null size leaves the field empty, so that "Varies" shows in it; a number typed there gives
  // all the records that one size.
  const { kind, size, unit } = shared;
  return (
    <MeasureNumberField
      label={kind === "wall" ? "Height" : "Depth"}
      place={place}
      value={sizeText(size)}
      placeholder="Varies"
      unit={unit}
      read={parseSize}
      apply={(typed) => typed !== null && setWallOrVolumeSize(ids, typed)}
    />
  );
}

interface ThicknessFieldProps {
  readonly id: string;
  readonly side: "width" | "depth";
  readonly value: number | undefined;
  readonly unit: Unit;
  readonly place: string;
}

/**
 * Sends only the side that was typed in. The value is shown in the given unit but handed on
 * through a conversion to metres, which has to be told whether the number was in feet.
 */
function ThicknessField({ id, side, value, unit, place }: ThicknessFieldProps) {
  return (
    <MeasureNumberField
      label={side === "width" ? "Width" : "Depth"}
      place={place}
      value={sizeText(value ?? null)}
      unit={unit}
      read={parseWidthOrDepth}
      apply={(typed) => setThickness(id, { [side]: toMetres(typed, unit === "ft") })}
    />
  );
}

interface MeasureNumberFieldProps {
  readonly label: string;
  /** Told apart by it: the same field may stand in the panel and in the card. */
  readonly place: string;
  readonly value: string;
  readonly unit: string;
  readonly placeholder?: string;
  readonly read: (text: string) => TypedNumber;
  /**
   * May get null instead of a number. The height, the depth of a volume and the rise ignore it,
   * while openings and thickness pass it on.
   */
  readonly apply: (value: number | null) => void;
}

/**
 * The place goes only into the label of the checked field; the row itself shows the short one.
 */
function MeasureNumberField({ label, place, apply, ...field }: MeasureNumberFieldProps) {
  return (
    <FieldRow label={label}>
      <CheckedField explains label={`${label} in ${place}`} onTake={apply} {...field} />
    </FieldRow>
  );
}

/** As it was typed, to the tenth of a millimetre: 125 mm are no 0.13 m. */
function sizeText(size: number | null): string {
  // Four decimals also clear away the noise of binary fractions: 0.30000000000000004 becomes 0.3.
  // Zero is shown as 0, and only null leaves the field empty.
  return size === null ? "" : String(roundTo(size, 4));
}

/**
 * Here zero leaves the field empty as null does. An area of 1.256 shows as 1.26.
 */
function openingsText(area: number | null): string {
  return area !== null && area > 0 ? String(roundTo(area, 2)) : "";
}
