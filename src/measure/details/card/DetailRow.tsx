/*
 * Draws one figure of a measurement, as plain text or as a field. Typed text goes through `read`,
 * which turns it into a number or a refusal, and an accepted number goes to `take`, which changes
 * the stored shape or finishes the line being drawn.
 */
import { type DetailField, detailFieldText, parseAngle } from "@app/commands/measuring/detailFields";
import { parseLengthInput } from "@app/commands/measuring/typedLengths";
import type { MeasureDetails } from "@app/model/measuring/measureDetails";
import { refuseNumber } from "@app/model/measuring/quantity-units/typedNumbers";
import { FactRow } from "@app/widgets/Card";
import { CheckedField } from "../../CheckedField";
import { finishDraftLine, setCircleRadius, setLineAngle, setLineLength } from "../edits/shapeEdits";

interface DetailRowProps {
  readonly field: DetailField;
  readonly details: MeasureDetails;
  /** That of what is measured; null while it is being drawn. */
  readonly id: string | null;
}

/** One figure of a measurement. Lengths and angles of simple shapes are changed by typing another one. */
export function DetailRow({ field, details, id }: DetailRowProps) {
  const { key, label, text, edit } = field;
  const { system, precision, fieldUnit } = details;
  const isResult = key === "value" || key === "length" || key === "count";
  // Without an id there is no stored shape to change, so a field needs a draft that typing can
  // finish.
  if (!edit || (id === null && !details.drafting)) return <FactRow label={label} value={text} isResult={isResult} />;
  const unit = edit === "angle" ? "°" : (fieldUnit ?? (system === "metric" ? "m" : undefined));
  const read = (typed: string) => {
    const value = edit === "angle" ? parseAngle(typed) : parseLengthInput(typed, system, fieldUnit);
    // Compared with null because 0 is a number like others: an angle of 0 must not be refused.
    return value === null ? refuseNumber(typed, "Enter a number") : ({ ok: true, value } as const);
  };
  const take = (value: number) => {
    // A draft knows two cases: an angle gives its degrees, and whatever else is edited counts as
    // metres.
    if (id === null) finishDraftLine(edit === "angle" ? { degrees: value } : { metres: value });
    else if (edit === "angle") setLineAngle(id, value);
    else if (edit === "length") setLineLength(id, value);
    else setCircleRadius(id, value);
  };
  return (
    <FactRow
      label={label}
      value={
        <CheckedField
          label={label}
          value={detailFieldText(field, system, precision, fieldUnit)}
          unit={unit}
          read={read}
          onTake={take}
        />
      }
    />
  );
}
