import type { IconName } from "@app/model/tool-registry/icons";
import type { ReactNode } from "react";
import { Icon } from "./Icon";

interface CardHeadProps {
  readonly icon: IconName;
  readonly title: string;
  /** Actions, and the grip last. */
  readonly children?: ReactNode;
}

/** The head of a card over the drawing. */
export function CardHead({ icon, title, children }: CardHeadProps) {
  return (
    <div className="head">
      <Icon name={icon} />
      <h2 className="cut">{title}</h2>
      <span className="fill" />
      {children}
    </div>
  );
}

interface FactRowProps {
  readonly label: string;
  /** A text, or the field in which it is changed. */
  readonly value: ReactNode;
  readonly unit?: string;
  /** What the card is there for: the measured value, say. */
  readonly isResult?: boolean;
}

/** One row of a card's `dl`. */
export function FactRow({ label, value, unit, isResult }: FactRowProps) {
  return (
    <>
      <dt>{label}</dt>
      <dd className={isResult ? "result" : undefined}>
        {value}
        {unit && <span className="quiet">{unit}</span>}
      </dd>
    </>
  );
}
