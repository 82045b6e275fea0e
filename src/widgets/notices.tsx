import type { IconName } from "@app/model/tool-registry/icons";
import { useEffect, useRef } from "react";
import { Button } from "./button/Button";
import { classNames } from "./classNames";
import { Icon } from "./Icon";
import { announceLive } from "./view-aids/announceLive";

export interface NoticeAction {
  readonly label: string;
  readonly run: () => void;
}

interface EmptyProps {
  readonly text: string;
  /** The one next step, where there is one. */
  readonly action?: NoticeAction;
}

/** While a drawing opens, lists are empty for a moment, and while somebody types, what they find changes. */
const REST_MS = 400;

/** Has screen readers say what a list has come to, once it stays so. */
export function useSpokenAtRest(text: string): void {
  useEffect(() => {
    const rest = setTimeout(() => announceLive(text), REST_MS);
    return () => clearTimeout(rest);
  }, [text]);
}

/** What a list shows when it has nothing: one sentence that names the next step. Loading stands in the same place. */
export function Empty({ text, action }: EmptyProps) {
  useSpokenAtRest(text);
  return (
    <div className={classNames("empty", text.endsWith("...") && "waits")} role="status" aria-live="off">
      <p>{text}</p>
      {action && <Button onClick={action.run}>{action.label}</Button>}
    </div>
  );
}

export type NoticeTone = "info" | "warn" | "error";

const TONE_ICONS: { readonly [tone in NoticeTone]: IconName } = { info: "info", warn: "warning", error: "warning" };

interface NoticeProps {
  readonly tone: NoticeTone;
  readonly text: string;
  readonly action?: NoticeAction;
}

/** A sentence above what still works. An error says what failed, then what to do, and comes into view. */
export function Notice({ tone, text, action }: NoticeProps) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (tone === "error" && text) element.current?.scrollIntoView({ block: "nearest" });
  }, [tone, text]);
  return (
    <div
      ref={element}
      className={classNames("notice", tone !== "info" && tone)}
      role={tone === "error" ? "alert" : "status"}
    >
      <Icon name={TONE_ICONS[tone]} />
      <p className="fill">{text}</p>
      {action && (
        <Button kind="link" onClick={action.run}>
          {action.label}
        </Button>
      )}
    </div>
  );
}

interface ProgressProps {
  readonly label: string;
  readonly done?: number;
  readonly total?: number;
  /** Instead of "3 of 12". */
  readonly text?: string;
  readonly onCancel?: () => void;
}

/** How far a job is; without a total only that it goes on. It shows from 300 ms on, since short jobs need none. */
export function Progress({ label, done = 0, total, text, onCancel }: ProgressProps) {
  return (
    <div className="progress">
      {total === undefined && <Icon name="saving" spin />}
      <span role="status">{label}</span>
      <span className="count">{text ?? (total === undefined ? "" : `${done} of ${total}`)}</span>
      {onCancel && (
        <Button kind="link" onClick={onCancel}>
          Cancel
        </Button>
      )}
      {total !== undefined && <progress value={done} max={Math.max(1, total)} aria-label={label} />}
    </div>
  );
}
