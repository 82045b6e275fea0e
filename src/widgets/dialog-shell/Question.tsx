import { useEffect, useRef } from "react";
import { Button } from "../button/Button";
import { onFirstClick } from "../button/onFirstClick";
import { classNames } from "../classNames";
import { useEscape } from "../popup/escape";
import { useFocusReturn } from "../popup/useFocusReturn";

interface QuestionProps {
  readonly text: string;
  /** What the acting button does, in its own word: "Delete". */
  readonly action: string;
  readonly danger?: boolean;
  readonly onAction: () => void;
  readonly onCancel: () => void;
  /** The safe answer, which has the focus... */
  readonly keep?: string;
  /** ...unless the other one is easily undone. */
  readonly isUndoable?: boolean;
}

/** Asks where the thing is: in a panel, a card or a dialog. The double click that brought it up doesn't answer it. */
export function Question({ text, action, danger, onAction, onCancel, keep = "Cancel", isUndoable }: QuestionProps) {
  const question = useRef<HTMLFieldSetElement>(null);
  const likelyAnswer = useRef<HTMLButtonElement>(null);
  useFocusReturn(question);
  useEscape(true, onCancel);
  useEffect(() => likelyAnswer.current?.focus(), []);
  return (
    <fieldset ref={question} className={classNames("notice", "question", danger && "error")} aria-label={text}>
      <p>{text}</p>
      <div className="answers">
        <Button ref={isUndoable ? null : likelyAnswer} onClick={onFirstClick(onCancel)}>
          {keep}
        </Button>
        <Button
          ref={isUndoable ? likelyAnswer : null}
          kind={danger ? "danger" : "primary"}
          onClick={onFirstClick(onAction)}
        >
          {action}
        </Button>
      </div>
    </fieldset>
  );
}
