import type { ReactNode } from "react";

interface FieldRowProps {
  readonly label: string;
  /** The control, with a name of its own. */
  readonly children: ReactNode;
}

/** A label with its control beside it, for side panels and cards. */
export function FieldRow({ label, children }: FieldRowProps) {
  return (
    <div className="field-row">
      <span>{label}</span>
      {children}
    </div>
  );
}
