import { unitInText, unreadLengthText } from "@app/commands/measuring/typedLengths";
import { Button } from "@app/widgets/button/Button";
import { Choice } from "@app/widgets/field/choices";
import { Form } from "@app/widgets/field/Form";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { DrawingUnit } from "@quorvel/measure/scales/lengthText";
import { useId, useState } from "react";
import { isHalfScale, type ScaleSideText, sideIn, sideLength, splitTypedScale, typedScale } from "./typedScale";

const unitChoices = (units: readonly DrawingUnit[]) => units.map((value) => ({ value, label: value }));
const sheetUnits = unitChoices(["mm", "cm", "in", "pt"]);
const realUnits = unitChoices(["mm", "cm", "m", "km", "in", "ft", "yd", "mi"]);

interface CustomScaleFormProps {
  /** What was typed before there was a form. */
  readonly typed?: string;
  readonly onSet: (scale: DrawingScale) => void;
}

/** A length on the sheet and what it is in reality. */
export function CustomScaleForm({ typed = "", onSet }: CustomScaleFormProps) {
  const problemId = useId();
  const [sheet, setSheet] = useState<ScaleSideText>(sideIn("mm", "1"));
  const [real, setReal] = useState<ScaleSideText>(sideIn("mm", typed || "100"));
  const scale = typedScale(sheet, real);
  const unread = [sheet, real].find((side) => side.text.trim() !== "" && sideLength(side) === null);
  const half = isHalfScale(sheet, real) ? `Type a scale as ${real.text.trim()} = 1'` : null;
  const problem = unread ? unreadLengthText(unread.text) : half;
  // The scale as it stands on the sheet, "1:50", may be typed in one go.
  const typeReal = (next: ScaleSideText) => {
    const [newSheet, newReal] = splitTypedScale(next.text, next.unit) ?? [sheet, next];
    setSheet(newSheet);
    setReal(newReal);
  };
  return (
    <Form
      className="custom-scale"
      onSubmit={() => {
        if (scale) onSet(scale);
      }}
    >
      <SideFields name="Sheet" side={sheet} units={sheetUnits} problemId={problemId} onChange={setSheet} />
      <span aria-hidden="true">=</span>
      <SideFields
        name="Real"
        side={real}
        units={realUnits}
        problemId={problemId}
        onChange={typeReal}
        focus={typed ? focusEnd : focusText}
      />
      {problem && (
        <p id={problemId} className="error" role="alert">
          {problem}
        </p>
      )}
      <Button submits kind="primary" disabled={!scale}>
        Set
      </Button>
    </Form>
  );
}

interface SideFieldsProps {
  readonly name: string;
  readonly side: ScaleSideText;
  readonly units: ReturnType<typeof unitChoices>;
  readonly problemId: string;
  readonly focus?: (input: HTMLInputElement | null) => void;
  readonly onChange: (side: ScaleSideText) => void;
}

function SideFields({ name, side, units, problemId, focus, onChange }: SideFieldsProps) {
  const isValid = sideLength(side) !== null;
  const type = (text: string) => {
    const found = unitInText(text);
    onChange({ ...side, text, unit: units.find(({ value }) => value === found)?.value ?? side.bareUnit });
  };
  return (
    <span className="side">
      <input
        className="input"
        autoComplete="off"
        spellCheck={false}
        aria-label={`${name} length`}
        aria-invalid={!isValid || undefined}
        aria-describedby={isValid ? undefined : problemId}
        value={side.text}
        // What the person will type next: most scales are 1 mm to so many.
        ref={focus}
        onChange={(event) => type(event.target.value)}
      />
      <Choice
        label={`${name} unit`}
        value={side.unit}
        choices={units}
        onChange={(unit) => onChange({ ...side, unit, bareUnit: unit })}
      />
    </span>
  );
}

function focusText(input: HTMLInputElement | null): void {
  input?.focus();
  input?.select();
}

function focusEnd(input: HTMLInputElement | null): void {
  input?.focus();
  input?.setSelectionRange(input.value.length, input.value.length);
}
