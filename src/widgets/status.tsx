import type { StatusTone } from "@app/model/review-statuses/statusTone";
import type { CSSProperties } from "react";

/** A status in its colour; its word stands beside it. */
export function StatusDot({ tone }: { readonly tone: StatusTone }) {
  return <i className={`dot tone-${tone}`} />;
}

interface PillProps {
  readonly text: string;
  readonly tone?: StatusTone;
  readonly pressed?: boolean;
  readonly onClick?: () => void;
  readonly help?: string;
}

export function Pill({ text, tone, pressed, onClick, help }: PillProps) {
  const content = (
    <>
      {tone && <StatusDot tone={tone} />}
      {text}
    </>
  );
  if (!onClick) {
    return (
      <span className="chip" title={help}>
        {content}
      </span>
    );
  }
  return (
    <button type="button" className="chip" title={help} aria-pressed={pressed} onClick={onClick}>
      {content}
    </button>
  );
}

/** A key combination as shown: "Ctrl+D" as two caps. A plus at the end is the plus key. */
export function KeyCaps({ keys }: { readonly keys: string }) {
  return (
    <span className="key-caps">
      {keys.split(/\+(?!$)/).map((key) => (
        <kbd key={key} className="cap">
          {key}
        </kbd>
      ))}
    </span>
  );
}

interface AvatarProps {
  readonly name: string;
  readonly colour: string;
}

/** A person by the first letters of their name. */
export function Avatar({ name, colour }: AvatarProps) {
  return (
    <span className="avatar" style={{ "--person": colour } as CSSProperties} title={name}>
      <span aria-hidden="true">{initials(name)}</span>
      <span className="unseen">{name}</span>
    </span>
  );
}

/** Those of its first two words. People without a name are known by their e-mail address. */
function initials(name: string): string {
  const words = name
    .replace(/@.*/s, "")
    .split(/[\s._-]+/)
    .filter(Boolean);
  const letters = words.slice(0, 2).map((word) => [...word][0]!.toLocaleUpperCase());
  return letters.join("") || "?";
}
