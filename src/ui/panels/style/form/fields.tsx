/*
 * Provides the numeric fields of the style form: width and opacity as a slider beside a typed box,
 * and the hatch as a choice of pattern with typed boxes below it. A slider keeps its own place
 * while it is dragged and reports when it is let go, whereas a typed text first goes through a
 * parse function that may refuse it. Either way the number goes to the caller's onChange and comes
 * back as a prop.
 */
import { parseOpacityPercent, typedNumber } from "@app/adapter/tools/drawing-tools/styleFields";
import { Segments } from "@app/widgets/field/choices";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { TypedField } from "@app/widgets/field/TypedField";
import type { HatchPattern } from "@quorvel/annotations/model/data-records/hatchSettings";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { useLayoutEffect, useRef, useState } from "react";
import { useChosen } from "./choosing";

interface NumberBoxProps {
  readonly label: string;
  readonly value: number;
  readonly unit: string;
  /** Null refuses what was typed. */
  readonly parse: (text: string) => number | null;
  readonly onChange: (value: number) => void;
}

/**
 * Rounding to two decimals is for display, so 0.7071 reads as 0.71. What is typed is not rounded
 * here; it is reported as parse returns it.
 */
function NumberBox({ label, value, unit, parse, onChange }: NumberBoxProps) {
  return (
    <TypedField
      label={label}
      value={String(roundTo(value, 2))}
      unit={unit}
      inputMode="decimal"
      read={parse}
      onCommit={onChange}
    />
  );
}

interface SliderProps {
  readonly label: string;
  readonly value: number;
  readonly onChange: (value: number) => void;
  readonly min: number;
  readonly max: number;
  /** The value as it is read out. */
  readonly text: (value: number) => string;
}

/** In whole steps. It takes hold when it is let go. */
function RangeSlider({ label, value, onChange, min, max, text }: SliderProps) {
  const input = useRef<HTMLInputElement>(null);
  // The place of the thumb during a drag, null at rest. It goes before the value, so the text read
  // out follows the thumb while the caller hears nothing yet.
  const [moving, setMoving] = useState<number | null>(null);
  const shown = moving ?? value;
  // Clearing the place first hands the display back to the value prop. If the caller doesn't take
  // the change, the thumb goes back to where the value is. A place equal to the current value is
  // not reported.
  useChosen(input, (chosen) => {
    setMoving(null);
    if (Number(chosen) !== value) onChange(Number(chosen));
  });
  // With defaultValue React leaves the input alone after mounting, so a value from outside must be
  // written into the element by hand. A layout effect does it before painting, so the old place
  // doesn't flash up.
  useLayoutEffect(() => {
    input.current!.value = String(shown);
  }, [shown]);
  return (
    <input
      ref={input}
      type="range"
      min={min}
      max={max}
      defaultValue={value}
      aria-label={label}
      aria-valuetext={text(shown)}
      title={text(shown)}
      onInput={(event) => setMoving(Number(event.currentTarget.value))}
    />
  );
}

interface WidthFieldProps {
  readonly label: string;
  readonly value: number;
  /** What the slider stops at. Any width can be typed. */
  readonly steps: readonly number[];
  readonly parse: (text: string) => number | null;
  readonly onChange: (width: number) => void;
}

export function WidthField({ label, value, steps, parse, onChange }: WidthFieldProps) {
  // The slider counts places in steps, not points, and stands at the nearest step, the earlier one
  // in a tie. With steps 1, 2 and 4 a width of 3 is 1 away from both 2 and 4 and gives place 1.
  // The typed 3 stays until the slider is let go at another place. The steps must not be empty, or
  // no place is found.
  const distances = steps.map((step) => Math.abs(step - value));
  return (
    <FieldRow label="Width">
      <div className="slider">
        <RangeSlider
          label={label}
          min={0}
          max={steps.length - 1}
          value={distances.indexOf(Math.min(...distances))}
          text={(place) => `${steps[place]} pt`}
          onChange={(place) => onChange(steps[place] ?? value)}
        />
        <NumberBox label={`${label} in points`} value={value} unit="pt" parse={parse} onChange={onChange} />
      </div>
    </FieldRow>
  );
}

interface OpacityFieldProps {
  readonly label: string;
  /** 1 is 100 %. */
  readonly value: number;
  readonly onChange: (opacity: number) => void;
}

/**
 * The slider reports percent and divides by 100 itself. The box hands on the result of
 * parseOpacityPercent as it is, so that function has to return an opacity and not a percent.
 */
export function OpacityField({ label, value, onChange }: OpacityFieldProps) {
  // Whole percent for slider and box alike: 0.456 shows as 46. The slider begins at 5, so a lower
  // opacity stands at its left end while the box still shows the number.
  const percent = Math.round(value * 100);
  return (
    <FieldRow label="Opacity">
      <div className="slider">
        <RangeSlider
          label={label}
          min={5}
          max={100}
          value={percent}
          text={(shown) => `${shown}%`}
          onChange={(chosen) => onChange(chosen / 100)}
        />
        <NumberBox
          label={`${label} in percent`}
          value={percent}
          unit="%"
          parse={parseOpacityPercent}
          onChange={onChange}
        />
      </div>
    </FieldRow>
  );
}

export interface HatchChoice {
  /**
   * "none" is a plain fill and no HatchPattern. It hides the fields for spacing, width and angle.
   */
  readonly pattern: HatchPattern | "none";
  /** In points, like the width. */
  readonly spacing: number;
  readonly width: number;
  /** In degrees. */
  readonly angle: number;
}

export interface HatchFieldsProps extends HatchChoice {
  /**
   * Each field reports its own setting alone, so the receiver must keep the others.
   */
  readonly onChange: (change: Partial<HatchChoice>) => void;
}

const hatchChoices = [
  { value: "none", label: "Solid", icon: "hatchSolid" },
  { value: "diagonal", label: "Diagonal hatch", icon: "hatchDiagonal" },
  { value: "cross", label: "Cross hatch", icon: "hatchCross" },
] as const;

/**
 * Spacing and width are brought into their bounds while being read. The angle goes through
 * typedNumber alone and has no bounds here.
 */
export function HatchFields({ pattern, spacing, width, angle, onChange }: HatchFieldsProps) {
  return (
    <>
      <FieldRow label="Hatch">
        <Segments<HatchChoice["pattern"]>
          label="Hatch"
          value={pattern}
          choices={hatchChoices}
          onChange={(chosen) => onChange({ pattern: chosen })}
        />
      </FieldRow>
      {pattern !== "none" && (
        <>
          <FieldRow label="Spacing">
            <NumberBox
              label="Hatch spacing in points"
              value={spacing}
              unit="pt"
              parse={numberWithin(2, 72)}
              onChange={(value) => onChange({ spacing: value })}
            />
          </FieldRow>
          <FieldRow label="Width">
            <NumberBox
              label="Hatch line width in points"
              value={width}
              unit="pt"
              parse={numberWithin(0.1, 6)}
              onChange={(value) => onChange({ width: value })}
            />
          </FieldRow>
          <FieldRow label="Angle">
            <NumberBox
              label="Hatch angle in degrees"
              value={angle}
              unit="°"
              parse={typedNumber}
              onChange={(value) => onChange({ angle: value })}
            />
          </FieldRow>
        </>
      )}
    </>
  );
}

/** Stored styles keep no hatch beyond these bounds. */
function numberWithin(min: number, max: number): (text: string) => number | null {
  return (text) => {
    const value = typedNumber(text);
    // Zero and negative numbers are refused like unreadable text, not raised to the minimum.
    // Within 2 to 72, "1" gives 2, "100" gives 72 and "0" gives null.
    return value === null || value <= 0 ? null : clamp(value, min, max);
  };
}
