import { useAppStore } from "@app/state/app-store/useAppStore";
import { type MeasureState, measureStore } from "@app/state/panel-stores";
import { useStore } from "@app/state/useStore";
import { isImperialUnit } from "@quorvel/measure/units";
import type { ReactNode } from "react";

export function useMeasureInput<Value>(selector: (state: MeasureState) => Value): Value {
  return useStore(measureStore, selector);
}

/** The unit of lengths that are typed: that of the page's scale. */
export function useInputUnit(): "ft" | "m" {
  return useAppStore(({ scales, page }) => (isImperialUnit(scales[page]?.worldUnit) ? "ft" : "m"));
}

/** A label and its field, side by side in the row. */
export function Option({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <span className="option">
      <span className="quiet">{label}</span>
      {children}
    </span>
  );
}

interface TickProps {
  readonly label: string;
  readonly help: string;
  readonly value: boolean;
  readonly onChange: (isOn: boolean) => void;
}

export function Tick({ label, help, value, onChange }: TickProps) {
  return (
    <label className="tick" title={help}>
      <input type="checkbox" checked={value} onChange={(event) => onChange(event.target.checked)} />
      {label}
    </label>
  );
}
