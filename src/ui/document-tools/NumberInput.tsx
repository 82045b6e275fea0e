import type { FieldAria } from "@app/widgets/field/Field";
import { clamp } from "@quorvel/core/geometry/numbers";
import { useState } from "react";

interface NumberInputProps extends FieldAria {
  readonly label: string;
  readonly value: number;
  readonly least: number;
  readonly most: number;
  readonly step?: number | "any";
  readonly disabled?: boolean;
  readonly onChange: (value: number) => void;
}

/** A number that counts while it is typed. What isn't one changes nothing, and gives way to the last one when it is left. */
export function NumberInput({ label, value, least, most, step = 1, disabled, onChange, ...aria }: NumberInputProps) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <input
      {...aria}
      type="number"
      className="input"
      aria-label={label}
      min={least}
      max={most}
      step={step}
      disabled={disabled}
      value={typed ?? String(value)}
      onChange={({ target }) => {
        setTyped(target.value);
        if (Number.isFinite(target.valueAsNumber)) onChange(clamp(target.valueAsNumber, least, most));
      }}
      onBlur={() => setTyped(null)}
    />
  );
}
