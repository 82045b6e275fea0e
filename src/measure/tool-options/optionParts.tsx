import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import type { SizeUnit } from "@app/state/panel-stores/typedSizes";
import type { ReactNode } from "react";
import { inputUnit } from "../details/edits/toolInputs";

export interface ToolOptionProps {
  /** What the button for arcs says of its key, which the menus know. */
  readonly arcTip: string;
}

/** The unit of lengths that are typed: that of the scale which the tool has on the page in view. */
export function useInputUnit(): SizeUnit {
  useAppStore((state) => state.page);
  // These decide about that scale.
  useAppStore((state) => state.scales);
  useAppStore((state) => state.activeSavedTool);
  useMeasureStore((state) => state.viewports);
  return inputUnit();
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
