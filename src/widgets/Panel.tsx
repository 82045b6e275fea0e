import { type ReactNode, useId } from "react";
import { BarButton } from "./bar-controls/BarButton";
import { Icon } from "./Icon";

interface PanelHeadProps {
  readonly title: string;
  /** A number, or how many of how many. */
  readonly count?: ReactNode;
  /** The panel's actions, as icon buttons. */
  readonly children?: ReactNode;
  readonly onClose?: () => void;
}

/** The head of a side panel: title, count, actions, and Close last. Its title can be given the focus as the panel opens. */
export function PanelHead({ title, count, children, onClose }: PanelHeadProps) {
  return (
    <div className="head">
      <h2 tabIndex={-1}>{title}</h2>
      {count !== undefined && <span className="count">{count}</span>}
      <span className="fill" />
      {children}
      {onClose && <BarButton icon="close" label={`Close ${title.toLowerCase()}`} onClick={onClose} />}
    </div>
  );
}

interface SectionProps {
  readonly title: ReactNode;
  readonly actions?: ReactNode;
  /** Given with `onToggle` for a section that folds. */
  readonly open?: boolean;
  readonly onToggle?: () => void;
  readonly children: ReactNode;
}

/** A part of a panel under a heading of its own. */
export function Section({ title, actions, open = true, onToggle, children }: SectionProps) {
  const titleId = useId();
  return (
    <section className="section" aria-labelledby={titleId}>
      <div className="group-head">
        <h3 id={titleId}>
          {onToggle ? (
            <button type="button" aria-expanded={open} onClick={onToggle}>
              <Icon name={open ? "chevronDown" : "chevronRight"} size={14} />
              {title}
            </button>
          ) : (
            title
          )}
        </h3>
        {actions}
      </div>
      {open && children}
    </section>
  );
}
