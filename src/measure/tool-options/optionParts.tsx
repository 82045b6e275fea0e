import { useAppStore } from "@app/state/app-store/useAppStore";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import { isImperialUnit } from "@quorvel/measure/units/units";
import type { ReactNode } from "react";

/** The unit of lengths that are typed: that of the scale which the tool has on the page in view. */
export function useInputUnit(): "ft" | "m" {
  const page = useAppStore((state) => state.page);
  // These decide about that scale.
  useAppStore((state) => state.scales);
  useAppStore((state) => state.activeSavedTool);
  useMeasureStore((state) => state.viewports);
  return isImperialUnit(currentAdapter().settingsForPage(page - 1).scale.world.unit) ? "ft" : "m";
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
