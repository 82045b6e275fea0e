import { sizeAsDecimals } from "@app/model/measuring/quantity-units/typedNumbers";
import type { Refusal } from "@app/model/refusal";
import { showToast } from "@app/state/app-store/toasts";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { classNames } from "@app/widgets/classNames";
import { useEscape } from "@app/widgets/popup/escape";
import { isLengthUnit } from "@quorvel/measure/units/units";
import { useId, useState } from "react";

interface CheckedFieldProps<Value> {
  readonly label: string;
  readonly help?: string;
  readonly value: string;
  readonly unit?: string;
  readonly placeholder?: string;
  readonly read: (text: string) => { readonly ok: true; readonly value: Value } | Refusal;
  readonly onTake: (value: Value) => void;
  /** What can't be read stays until it is mended, with the reason under it. Else the value comes back, and a message says why. */
  readonly explains?: boolean;
}

/**
 * A field that checks what is typed at once, and takes it on Enter or when it is left. One of lengths takes other units and
 * fractions as well: `8'-1 1/2"`.
 */
export function CheckedField<Value>({
  label,
  help,
  value,
  unit,
  placeholder = "0",
  read,
  onTake,
  explains,
}: CheckedFieldProps<Value>) {
  const noteId = useId();
  const [typing, setTyping] = useState<{ readonly text: string; readonly over: string } | null>(null);
  const putBack = () => setTyping(null);
  // Another value that comes meanwhile counts for more than what is being typed over the old one.
  const typed = typing && typing.over === value ? typing.text : null;
  const isSize = isLengthUnit(unit) && unit !== "ft-in";
  const result = typed === null ? null : read(isSize ? sizeAsDecimals(typed, unit) : typed);
  const problem = result && !result.ok ? result.reason : null;
  useEscape(typed !== null && typed !== value, putBack);
  const store = () => {
    if (result?.ok && typed !== value) onTake(result.value);
  };
  const take = () => {
    if (!result || (problem && explains)) return;
    putBack();
    if (problem && typed !== value) showToast(`${label} was not changed. ${problem}.`, "error");
    store();
  };
  useKeepWhenTypingEnds(typed !== null, store);
  return (
    <span className="checked-field">
      <span className={classNames("typed", unit && "with-unit")}>
        <input
          className="input"
          inputMode="decimal"
          autoComplete="off"
          spellCheck={false}
          placeholder={placeholder}
          aria-label={label}
          title={help}
          aria-invalid={problem !== null || undefined}
          aria-describedby={problem && explains ? noteId : undefined}
          value={typed ?? value}
          onChange={(event) => setTyping({ text: event.target.value, over: value })}
          onFocus={({ target }) => target.select()}
          onBlur={take}
          // The next key may be that of a tool, or the one to undo this.
          onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
        />
        {unit && <span className="quiet">{unit}</span>}
      </span>
      {problem && explains && (
        <span id={noteId} className="error" role="alert">
          {problem}
        </span>
      )}
    </span>
  );
}
