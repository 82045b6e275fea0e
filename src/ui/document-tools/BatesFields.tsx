import { BATES_NAME_LIMITS } from "@app/commands/document-tools/batch-runner/outputNames";
import { Field } from "@app/widgets/field/Field";
import { NumberInput } from "./NumberInput";

export interface TypedNumbering {
  readonly prefix: string;
  readonly start: number;
  readonly digits: number;
  readonly suffix: string;
}

export const FIRST_NUMBERING: TypedNumbering = { prefix: "", start: 1, digits: 6, suffix: "" };

interface BatesFieldsProps {
  readonly value: TypedNumbering;
  readonly onChange: (value: TypedNumbering) => void;
}

/** How files are numbered that are named after their pages. */
export function BatesFields({ value, onChange }: BatesFieldsProps) {
  const affix = (key: "prefix" | "suffix", label: string) => (
    <Field label={label}>
      <input
        className="input"
        aria-label={`Bates ${key}`}
        maxLength={BATES_NAME_LIMITS.affix}
        value={value[key]}
        autoComplete="off"
        onChange={({ target }) => onChange({ ...value, [key]: target.value })}
      />
    </Field>
  );
  return (
    <div className="columns">
      {affix("prefix", "Prefix")}
      <Field label="Start">
        <NumberInput
          label="Bates start number"
          value={value.start}
          least={0}
          most={BATES_NAME_LIMITS.start}
          onChange={(start) => onChange({ ...value, start })}
        />
      </Field>
      <Field label="Digits">
        <NumberInput
          label="Bates digits"
          value={value.digits}
          least={1}
          most={BATES_NAME_LIMITS.digits}
          onChange={(digits) => onChange({ ...value, digits })}
        />
      </Field>
      {affix("suffix", "Suffix")}
    </div>
  );
}
