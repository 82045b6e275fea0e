import { positiveNumber } from "@app/model/measuring/quantity-units";
import { Button } from "@app/widgets/button";
import { Choice } from "@app/widgets/field";
import { customScale, type DrawingScale, type DrawingUnit } from "@quorvel/measure/scales";
import { useState } from "react";

const unitChoices = (units: readonly DrawingUnit[]) => units.map((value) => ({ value, label: value }));
const sheetUnits = unitChoices(["mm", "cm", "in", "pt"]);
const realUnits = unitChoices(["mm", "cm", "m", "km", "in", "ft", "yd", "mi"]);

/** A length on the sheet and what it is in reality. */
export function CustomScaleForm({ onSet }: { readonly onSet: (scale: DrawingScale) => void }) {
  const [sheet, setSheet] = useState<Side>({ text: "1", unit: "mm" });
  const [real, setReal] = useState<Side>({ text: "100", unit: "mm" });
  const sheetLength = positiveNumber(sheet.text);
  const realLength = positiveNumber(real.text);
  // The scale as it stands on the sheet, "1:50", may be typed in one go.
  const typeReal = (next: Side) => {
    const [, before, after] = /^(.*\d)\s*:\s*(.*)$/.exec(next.text) ?? [];
    if (before === undefined) return setReal(next);
    setSheet({ text: before.trim(), unit: "mm" });
    setReal({ text: after, unit: "mm" });
  };
  return (
    <form
      className="custom-scale"
      onSubmit={(event) => {
        event.preventDefault();
        if (sheetLength && realLength) onSet(customScale(sheetLength, sheet.unit, realLength, real.unit));
      }}
    >
      <SideFields name="Sheet" side={sheet} units={sheetUnits} isValid={sheetLength !== null} onChange={setSheet} />
      <span aria-hidden="true">=</span>
      <SideFields
        name="Real"
        side={real}
        units={realUnits}
        isValid={realLength !== null}
        onChange={typeReal}
        takesFocus
      />
      <Button submits kind="primary" disabled={!sheetLength || !realLength}>
        Set
      </Button>
    </form>
  );
}

interface Side {
  readonly text: string;
  readonly unit: DrawingUnit;
}

interface SideFieldsProps {
  readonly name: string;
  readonly side: Side;
  readonly units: ReturnType<typeof unitChoices>;
  readonly isValid: boolean;
  readonly takesFocus?: boolean;
  readonly onChange: (side: Side) => void;
}

function SideFields({ name, side, units, isValid, takesFocus, onChange }: SideFieldsProps) {
  return (
    <span className="side">
      <input
        className="input"
        inputMode="decimal"
        autoComplete="off"
        aria-label={`${name} length`}
        aria-invalid={!isValid || undefined}
        value={side.text}
        // What the person will type next: most scales are 1 mm to so many.
        ref={takesFocus ? focusText : undefined}
        onChange={(event) => onChange({ ...side, text: event.target.value })}
      />
      <Choice
        label={`${name} unit`}
        value={side.unit}
        choices={units}
        onChange={(unit) => onChange({ ...side, unit })}
      />
    </span>
  );
}

function focusText(input: HTMLInputElement | null): void {
  input?.focus();
  input?.select();
}
