import "./hub.css";
import type { ReactNode } from "react";

interface ScreenProps {
  readonly title: ReactNode;
  /** Beside the title; the main one last. */
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/** One screen of the home area: its title with what can be done there, then what scrolls. */
export function Screen({ title, actions, children }: ScreenProps) {
  return (
    <div className="hub-screen">
      <header>
        {typeof title === "string" ? <h1 className="cut">{title}</h1> : title}
        <span className="fill" />
        {actions}
      </header>
      <div className="content">{children}</div>
    </div>
  );
}

interface HubSectionProps {
  readonly title: string;
  readonly actions?: ReactNode;
  /** One sentence under the title. */
  readonly lead?: string;
  readonly children: ReactNode;
}

export function HubSection({ title, actions, lead, children }: HubSectionProps) {
  return (
    <section className="hub-section" aria-label={title}>
      <header>
        <h2>{title}</h2>
        {actions}
      </header>
      {lead && <p className="quiet">{lead}</p>}
      {children}
    </section>
  );
}
