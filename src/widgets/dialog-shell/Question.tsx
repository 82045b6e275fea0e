import { useEffect, useRef } from "react";
import { Button } from "../button";
import { classNames } from "../classNames";
import { useEscape, useFocusReturn } from "../popup";

interface QuestionProps {
  readonly text: string;
  /** What the acting button does, in its own word: "Delete". */
  readonly action: string;
  readonly danger?: boolean;
  readonly onAction: () => void;
  readonly onCancel: () => void;
  /** The safe answer, which has the focus. */
  readonly keep?: string;
}

/** Asks where the thing is: in a panel, a card or a dialog. */
export function Question({ text, action, danger, onAction, onCancel, keep = "Cancel" }: QuestionProps) {
  const question = useRef<HTMLFieldSetElement>(null);
  const safeAnswer = useRef<HTMLButtonElement>(null);
  useFocusReturn(question);
  useEscape(true, onCancel);
  useEffect(() => safeAnswer.current?.focus(), []);
  return (
    <fieldset ref={question} className={classNames("notice", "question", danger && "error")} aria-label={text}>
      <p>{text}</p>
      <div className="answers">
        <Button ref={safeAnswer} onClick={onCancel}>
          {keep}
        </Button>
        <Button kind={danger ? "danger" : "primary"} onClick={onAction}>
          {action}
        </Button>
      </div>
    </fieldset>
  );
}
