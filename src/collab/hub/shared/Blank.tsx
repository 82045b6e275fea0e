import "./hub.css";
import type { ReactNode } from "react";

interface BlankProps {
  readonly title: string;
  readonly text: string;
  /** The next step. */
  readonly children?: ReactNode;
}

/** Stands in the place of a list that has nothing yet. */
export function Blank({ title, text, children }: BlankProps) {
  return (
    <div className="empty blank">
      <div>
        <h2>{title}</h2>
        <p>{text}</p>
      </div>
      {children}
    </div>
  );
}
