/*
 * Lets a person type a scale as two lengths, one on the sheet and one in reality, and reads it
 * afresh at each change. Both sides are held as text with a unit, and `readSides` turns them into
 * a scale, a problem to show, or neither. `onType` reports each reading so that the surroundings
 * can act on an unfinished entry, while `onSet` gets a scale once the form is submitted.
 * `begunScale` gives the same reading for a first key that was pressed before the form existed.
 */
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

/**
 * The usual sheet side, so that typing 50 as the real side means 1:50.
 */
const ONE_MM = sideIn("mm", "1");

type Sides = readonly [sheet: ScaleSideText, real: ScaleSideText];

interface CustomScaleFormProps {
  /** What was typed before there was a form. */
  readonly typed?: string;
  /**
   * Called with a scale that could be read, on submitting.
   */
  readonly onSet: (scale: DrawingScale) => void;
  readonly onType?: (typed: TypedScale) => void;
}

/** What a scale is that somebody types; or why it can't be read, where that can be said. */
export interface TypedScale {
  /**
   * Null together with `problem` means that the entry is unfinished rather than wrong.
   */
  readonly scale: DrawingScale | null;
  readonly problem: string | null;
}

function readSides(sheet: ScaleSideText, real: ScaleSideText): TypedScale {
  // A blank side is no problem to report, as the person may be about to fill it. If both sides are
  // unreadable, the sheet side is named.
  const unread = [sheet, real].find((side) => side.text.trim() !== "" && sideLength(side) === null);
  // For an entry that is half of a scale, the hint repeats what was typed: 1/4" gives "Type a
  // scale as 1/4" = 1'". An unreadable side takes precedence over this hint.
  const half = isHalfScale(sheet, real) ? `Type a scale as ${real.text.trim()} = 1'` : null;
  return { scale: typedScale(sheet, real), problem: unread ? unreadLengthText(unread.text) : half };
}

/** What one key begins in the form. */
export function begunScale(key: string): TypedScale {
  // Must match the sides with which the form starts when it gets this key as `typed`: "5" is 1 mm
  // to 5 mm in both.
  return readSides(ONE_MM, sideIn("mm", key));
}

/** A length on the sheet and what it is in reality. */
export function CustomScaleForm({ typed = "", onSet, onType }: CustomScaleFormProps) {
  const problemId = useId();
  // `typed` counts for the first render alone. Without it the form starts at 1 mm to 100 mm, which
  // is 1:100.
  const [[sheet, real], setSides] = useState<Sides>([ONE_MM, sideIn("mm", typed || "100")]);
  const { scale, problem } = readSides(sheet, real);
  // Reads the sides just given, because `sheet` and `real` keep their old values until the next
  // render.
  const type = (...sides: Sides) => {
    setSides(sides);
    onType?.(readSides(...sides));
  };
  return (
    <Form
      className="custom-scale"
      onSubmit={() => {
        if (scale) onSet(scale);
      }}
    >
      <SideFields
        name="Sheet"
        side={sheet}
        units={sheetUnits}
        problemId={problemId}
        onChange={(next) => type(next, real)}
      />
      <span aria-hidden="true">=</span>
      <SideFields
        name="Real"
        side={real}
        units={realUnits}
        problemId={problemId}
        // The scale as it stands on the sheet, "1:50", may be typed in one go.
        onChange={(next) => type(...(splitTypedScale(next.text, next.unit) ?? [sheet, next]))}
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
  /**
   * Both fields point to the same message, which the form shows once.
   */
  readonly problemId: string;
  readonly focus?: (input: HTMLInputElement | null) => void;
  readonly onChange: (side: ScaleSideText) => void;
}

function SideFields({ name, side, units, problemId, focus, onChange }: SideFieldsProps) {
  const isValid = sideLength(side) !== null;
  // A unit in the text wins if this side offers it; otherwise the unit last picked from the list
  // holds. With "mm" picked, typing "5 m" on the real side switches to "m", and deleting the "m"
  // goes back to "mm". Picking from the list sets `bareUnit` as well, so that choice lasts through
  // further typing.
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

/**
 * Selects the suggested number so that the first key replaces it. Being defined outside the
 * component, it remains the same ref between renders; React would call a new function each time
 * and select the text again while someone types.
 */
function focusText(input: HTMLInputElement | null): void {
  input?.focus();
  input?.select();
}

/**
 * Puts the caret behind the key that opened the form, so that the next one continues the number
 * instead of replacing it.
 */
function focusEnd(input: HTMLInputElement | null): void {
  input?.focus();
  input?.setSelectionRange(input.value.length, input.value.length);
}
