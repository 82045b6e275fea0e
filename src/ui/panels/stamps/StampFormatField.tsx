import type { PatternChoice } from "@app/model/stamps/datePatterns";
import { Choice } from "@app/widgets/field/choices";
import { useState } from "react";

const OTHER = "other";

interface StampFormatFieldProps {
  readonly id: string;
  readonly label: string;
  /** Empty to follow the system. */
  readonly pattern: string;
  readonly presets: readonly PatternChoice[];
  readonly onChange: (pattern: string) => void;
  readonly hint: string;
}

/** How a stamp writes a date or a time: as one of the presets, or by a pattern of one's own. */
export function StampFormatField({ id, label, pattern, presets, onChange, hint }: StampFormatFieldProps) {
  // An emptied field must not go while somebody types in it.
  const [isTyping, setIsTyping] = useState(false);
  const isPreset = presets.some((preset) => preset.pattern === pattern);
  const choices = [
    ...presets.map((preset) => ({ value: preset.pattern, label: preset.label })),
    { value: OTHER, label: "Other format..." },
  ];
  return (
    <div className="field">
      <span>{label}</span>
      <Choice
        label={label}
        value={isPreset ? pattern : OTHER}
        choices={choices}
        aria-describedby={`${id}-hint`}
        onChange={(chosen) => onChange(chosen === OTHER ? pattern || presets[1]!.pattern : chosen)}
      />
      {(pattern !== "" || isTyping) && (
        <input
          id={id}
          className="input"
          aria-label={`${label} pattern`}
          aria-describedby={`${id}-hint`}
          maxLength={30}
          placeholder="DD/MM/YYYY"
          spellCheck={false}
          autoComplete="off"
          value={pattern}
          onFocus={() => setIsTyping(true)}
          onBlur={() => setIsTyping(false)}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
      <p id={`${id}-hint`} className="hint">
        {hint}
      </p>
    </div>
  );
}
