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
  /** The numbers are printed on the pages. Else files are named after them, which can't be as long. */
  readonly isStamp?: boolean;
}

export function BatesFields({ value, onChange, isStamp = false }: BatesFieldsProps) {
  /** Among the fields of a dialog about files it says what they number. */
  const named = (label: string) => (isStamp ? label : `Bates ${label.toLowerCase()}`);
  const affix = (key: "prefix" | "suffix", label: string) => (
    <Field label={label}>
      <input
        className="input"
        aria-label={named(label)}
        maxLength={isStamp ? undefined : BATES_NAME_LIMITS.affix}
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
          label={named("Start number")}
          value={value.start}
          least={0}
          most={isStamp ? Number.MAX_SAFE_INTEGER : BATES_NAME_LIMITS.start}
          onChange={(start) => onChange({ ...value, start })}
        />
      </Field>
      <Field label="Digits">
        <NumberInput
          label={named("Digits")}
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
