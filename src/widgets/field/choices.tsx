import type { IconName } from "@app/model/tool-registry/icons";
import { type KeyboardEvent, type KeyboardEventHandler, type ReactNode, useId, useState } from "react";
import { moveFocus } from "../arrowKeys";
import { BarButton } from "../bar-controls/BarButton";
import { classNames } from "../classNames";
import { Icon } from "../Icon";
import { useEscape } from "../popup/escape";
import type { FieldAria } from "./Field";

export interface FieldChoice<Value extends string | number = string> {
  readonly value: Value;
  readonly label: string;
  /** Stands in place of the label where all choices show at once. */
  readonly icon?: IconName;
  /** A picture that is no icon, in the same place. */
  readonly face?: ReactNode;
  readonly disabled?: boolean;
}

interface ChoiceProps<Value extends string | number> extends FieldAria {
  readonly label: string;
  readonly value: Value;
  readonly choices: readonly FieldChoice<Value>[];
  readonly onChange: (value: Value) => void;
  readonly disabled?: boolean;
  readonly small?: boolean;
  readonly onKeyDown?: KeyboardEventHandler<HTMLSelectElement>;
}

/** A list to choose from. */
export function Choice<Value extends string | number>({
  label,
  value,
  choices,
  onChange,
  disabled,
  small,
  ...others
}: ChoiceProps<Value>) {
  return (
    <select
      {...others}
      className={classNames("input", small && "small")}
      aria-label={label}
      value={value}
      disabled={disabled}
      onChange={(event) => onChange(choices[event.target.selectedIndex]!.value)}
    >
      {choices.map((choice) => (
        <option key={choice.value} value={choice.value} disabled={choice.disabled}>
          {choice.label}
        </option>
      ))}
    </select>
  );
}

const STEPS = ["ArrowDown", "ArrowUp", "ArrowLeft", "ArrowRight", "Home", "End", "PageDown", "PageUp"];

/** For a select that acts at once: a key opens its list, and doesn't take each row on the way to the one that is meant. */
export function openListByKey(event: KeyboardEvent<HTMLSelectElement>): void {
  const { key, target, currentTarget } = event;
  const isOpen = target !== currentTarget;
  const isCommand = event.altKey || event.ctrlKey || event.metaKey;
  const choosesOne = STEPS.includes(key) || (key.length === 1 && key !== " ");
  if (isOpen || isCommand || event.defaultPrevented || !choosesOne) return;
  event.preventDefault();
  currentTarget.showPicker();
}

/** One of a few, all in view: one tab stop, arrow keys choose. */
export function Segments<Value extends string | number>({
  label,
  value,
  choices,
  onChange,
  disabled,
}: Omit<ChoiceProps<Value>, "small" | "onKeyDown">) {
  const tabStop = choices.find((choice) => choice.value === value) ?? choices[0];
  return (
    <div
      className="choice"
      role="radiogroup"
      aria-label={label}
      onKeyDown={(event) => {
        const items = [...event.currentTarget.querySelectorAll<HTMLElement>("button:not(:disabled)")];
        const working = choices.filter((choice) => !(disabled || choice.disabled));
        const reached = moveFocus(event, items, "both");
        if (reached) onChange(working[items.indexOf(reached)]!.value);
      }}
    >
      {choices.map((choice) => (
        // biome-ignore lint/a11y/useSemanticElements: a radio button can't hold an icon
        <button
          key={choice.value}
          type="button"
          role="radio"
          aria-checked={choice.value === value}
          aria-label={choice.icon || choice.face ? choice.label : undefined}
          title={choice.icon || choice.face ? choice.label : undefined}
          tabIndex={choice === tabStop ? 0 : -1}
          disabled={disabled || choice.disabled}
          onClick={() => onChange(choice.value)}
        >
          {choice.icon ? <Icon name={choice.icon} /> : (choice.face ?? choice.label)}
        </button>
      ))}
    </div>
  );
}

interface RadioRowsProps<Value extends string | number> extends Omit<ChoiceProps<Value>, "small" | keyof FieldAria> {
  readonly choices: readonly (FieldChoice<Value> & { readonly note?: string })[];
}

/** One of a few that need a sentence each, one under the other. */
export function RadioRows<Value extends string | number>({
  label,
  value,
  choices,
  onChange,
  disabled,
}: RadioRowsProps<Value>) {
  const name = useId();
  return (
    <fieldset disabled={disabled}>
      <legend>{label}</legend>
      {choices.map((choice) => (
        <label key={choice.value} className="tick">
          <input
            type="radio"
            name={name}
            checked={choice.value === value}
            disabled={choice.disabled}
            onChange={() => onChange(choice.value)}
          />
          <span>
            {choice.label}
            {choice.note && <span className="note">{choice.note}</span>}
          </span>
        </label>
      ))}
    </fieldset>
  );
}

interface RadioRowProps {
  /** The same for all rows of which one is chosen. */
  readonly group: string;
  readonly label: string;
  readonly value: boolean;
  readonly onChoose: () => void;
  /** The id of a field beside it that says more: the word leads there, and what is typed next goes into it. */
  readonly fieldId?: string;
}

/** One of several rows between which there can be others. */
export function RadioRow({ group, label, value, onChoose, fieldId }: RadioRowProps) {
  const radio = { type: "radio", name: group, checked: value, onChange: onChoose };
  return fieldId ? (
    <span className="tick">
      <input {...radio} aria-label={label} />
      <label htmlFor={fieldId}>{label}</label>
    </span>
  ) : (
    <label className="tick">
      <input {...radio} />
      <span>{label}</span>
    </label>
  );
}

interface CheckRowProps {
  readonly label: string;
  readonly value: boolean;
  readonly onChange: (value: boolean) => void;
  readonly disabled?: boolean;
  /** A second, quieter line. */
  readonly note?: string;
}

export function CheckRow({ label, value, onChange, disabled, note }: CheckRowProps) {
  return (
    <label className="tick">
      <input type="checkbox" checked={value} disabled={disabled} onChange={(event) => onChange(event.target.checked)} />
      <span>
        {label}
        {note && <span className="note">{note}</span>}
      </span>
    </label>
  );
}

interface SearchFieldProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly disabled?: boolean;
  readonly placeholder?: string;
}

/** Escape empties it first, and only then closes what it stands in. */
export function SearchField({ label, value, onChange, disabled, placeholder = "Search" }: SearchFieldProps) {
  const [hasFocus, setHasFocus] = useState(false);
  useEscape(hasFocus && value !== "", () => onChange(""));
  return (
    <span className="with-icon">
      <Icon name="search" />
      <input
        className="input"
        aria-label={label}
        value={value}
        placeholder={placeholder}
        disabled={disabled}
        spellCheck={false}
        autoComplete="off"
        onFocus={() => setHasFocus(true)}
        onBlur={() => setHasFocus(false)}
        onChange={(event) => onChange(event.target.value)}
      />
      {value !== "" && <BarButton icon="close" label="Clear" small disabled={disabled} onClick={() => onChange("")} />}
    </span>
  );
}
