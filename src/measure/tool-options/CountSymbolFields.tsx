/*
 * Edits the angle, size factor, length each and area each of a count symbol, without keeping any
 * state of its own. Typed text goes through a `read` function that gives a number or a refusal;
 * NumberField shows a refusal as a toast and passes a good value up through `onChange`. The caller
 * then supplies new `values`. ScaleHint adds a line when a changed size could be mistaken for a
 * changed quantity.
 */
import { areaUnitText } from "@app/model/measuring/quantity-units/quantityTexts";
import {
  countAngle,
  countLengthEach,
  countSizeFactor,
  sizeAsDecimals,
  type TypedNumber,
} from "@app/model/measuring/quantity-units/typedNumbers";
import { type Refusal, refuse } from "@app/model/refusal";
import { showToast } from "@app/state/app-store/toasts";
import type { CountSymbolEdit } from "@app/state/engine-access/operations/styles";
import { Choice } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { TypedField } from "@app/widgets/field/TypedField";
import { COUNT_AREA_UNITS, COUNT_LENGTH_UNITS } from "@quorvel/annotations/model/data-records/countStyle";
import { useInputUnit } from "./optionParts";

interface CountSymbolFieldsProps {
  readonly values: CountSymbolEdit;
  /**
   * Gets just the edited fields, with null for a plain value. A typed length or area comes with
   * its unit, while a newly chosen unit comes alone, so the number is not converted here.
   */
  readonly onChange: (change: CountSymbolEdit) => void;
}

const lengthUnits = COUNT_LENGTH_UNITS.map((value) => ({ value, label: value }));
const areaUnits = COUNT_AREA_UNITS.map((value) => ({ value, label: areaUnitText(value) }));

/** How a count symbol is turned and sized, and the length and the area that each one stands for. */
export function CountSymbolFields({ values, onChange }: CountSymbolFieldsProps) {
  const pageUnit = useInputUnit();
  // A unit that was never chosen follows the scale of the page. Sending it along with the number
  // fixes it, so 8.5 typed in ft does not turn into 8.5 m on a page with another scale.
  const { rotation, scale, lengthEach, lengthUnit = pageUnit, areaEach, areaUnit = pageUnit } = values;
  return (
    <>
      <FieldRow label="Angle">
        <NumberField
          label="Symbol angle"
          help="Turn each new symbol, in degrees (counter-clockwise)"
          value={rotation}
          plain={0}
          unit="°"
          read={readAngle}
          onCommit={(angle) => onChange({ rotation: angle })}
        />
      </FieldRow>
      <FieldRow label="Size">
        <NumberField
          label="Symbol size factor"
          help="Size of each new symbol as a factor of the marker size (0.25 to 8). Length each and Area each stay as typed."
          value={scale}
          plain={1}
          read={countSizeFactor}
          onCommit={(factor) => onChange({ scale: factor })}
        />
      </FieldRow>
      <FieldRow label="Length each">
        <span className="with-choice">
          <NumberField
            label="Length each"
            help="Length each symbol stands for (a run, a drop, an allowance); empty for a plain count"
            value={lengthEach}
            plain={0}
            read={(text) => countLengthEach(sizeAsDecimals(text, lengthUnit))}
            onCommit={(length) => onChange({ lengthEach: length, lengthUnit })}
          />
          <Choice
            label="Length each unit"
            value={lengthUnit}
            choices={lengthUnits}
            onChange={(unit) => onChange({ lengthUnit: unit })}
          />
        </span>
      </FieldRow>
      <FieldRow label="Area each">
        <span className="with-choice">
          <NumberField
            label="Area each"
            help="Area each symbol stands for; empty for none"
            value={areaEach}
            plain={0}
            read={readAreaEach}
            onCommit={(area) => onChange({ areaEach: area, areaUnit })}
          />
          <Choice
            label="Area each unit"
            value={areaUnit}
            choices={areaUnits}
            onChange={(unit) => onChange({ areaUnit: unit })}
          />
        </span>
      </FieldRow>
      <ScaleHint {...values} />
    </>
  );
}

/** People could take the bigger drawing for a bigger quantity. */
function ScaleHint({ scale, lengthEach, lengthUnit = "m", areaEach, areaUnit = "m" }: CountSymbolEdit) {
  // Zero, null and unset amounts become empty strings, which the filter drops.
  const kept = [
    lengthEach ? `Length each stays ${lengthEach} ${lengthUnit}` : "",
    areaEach ? `Area each stays ${areaEach} ${areaUnitText(areaUnit)}` : "",
  ].filter(Boolean);
  // A factor of 1 or a plain count leaves nothing to confuse. With scale 2 and 3 m each, the hint
  // reads "Drawn 2 times the size; Length each stays 3 m."
  if (!scale || scale === 1 || kept.length === 0) return null;
  return (
    <p className="quiet">
      Drawn {scale} times the size; {kept.join(" and ")}.
    </p>
  );
}

interface NumberFieldProps {
  readonly label: string;
  readonly help: string;
  readonly value: number | null | undefined;
  /** Shown as an empty field. */
  readonly plain: number;
  readonly unit?: string;
  readonly read: (text: string) => TypedNumber;
  /** Null for the plain value. */
  readonly onCommit: (value: number | null) => void;
}

function NumberField({ label, help, value, plain, unit, read, onCommit }: NumberFieldProps) {
  // Null means refused here, whereas the value inside the object may itself be null for a plain
  // field. Without the wrapping object, an emptied field could not be told from a bad one.
  const readOrTell = (text: string) => {
    const typed = read(text);
    if (typed.ok) return { value: typed.value };
    showToast(typed.reason, "error");
    return null;
  };
  // A value equal to `plain` is shown as an empty field with that number as its placeholder, so a
  // scale of 1 looks the same as one that was never set.
  return (
    <TypedField
      label={label}
      title={help}
      value={value == null || value === plain ? "" : String(value)}
      placeholder={String(plain)}
      inputMode="decimal"
      unit={unit}
      read={readOrTell}
      onCommit={(typed) => onCommit(typed.value)}
    />
  );
}

function readAngle(text: string): TypedNumber {
  const angle = countAngle(text);
  // Compared with null, not by truthiness, since 0 is a valid angle.
  return angle === null ? refuse("Enter an angle in degrees.") : { ok: true, value: angle };
}

/**
 * Areas are read by the same function as lengths, so its own reason would speak of the wrong
 * quantity; this one replaces it.
 */
const NO_AREA: Refusal = refuse("Enter an area above 0, or leave it empty for none.");

function readAreaEach(text: string): TypedNumber {
  // The text goes in as typed, without the sizeAsDecimals step that lengths take for feet and
  // inches.
  const typed = countLengthEach(text);
  return typed.ok ? typed : NO_AREA;
}
