/*
 * Asks before a scale is deleted, naming the pages, measurements and viewports that scaleUsage
 * finds for its key. Cancel and Escape both end in onClose; Delete closes the question and then
 * calls deleteScale.
 */
import { scaleDeletionNote } from "@app/commands/measuring/scaleMenu";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { useEscape } from "@app/widgets/popup/escape";
import { deleteScale, scaleUsage } from "../../scale/deleteScale";

interface DeleteScaleQuestionProps {
  readonly scaleKey: string;
  readonly text: string;
  readonly onClose: () => void;
}

/** Says what goes with the scale before it goes. */
export function DeleteScaleQuestion({ scaleKey, text, onClose }: DeleteScaleQuestionProps) {
  useEscape(true, onClose);
  // Read anew at each render. Without a result the question still stands, just without the note on
  // what else goes.
  const usage = callEngine("Reading the scale", () => scaleUsage(scaleKey));
  const names = usage?.viewports.map(({ name }) => name) ?? [];
  return (
    <div className="notice question" role="alertdialog" aria-label={`Delete scale ${text}`}>
      <p>
        Delete {text}? {usage && scaleDeletionNote(usage.pages, usage.measurements.length, names)}
      </p>
      <div className="answers">
        <Button onClick={onClose}>Cancel</Button>
        <Button
          kind="danger"
          ref={takeFocus}
          onClick={onFirstClick(() => {
            onClose();
            deleteScale(scaleKey, text);
          })}
        >
          Delete
        </Button>
      </div>
    </div>
  );
}

/**
 * Kept outside the component so that the ref stays the same function: React then calls it on
 * mounting and, with null, on unmounting. An inline one would pull the focus back at each render.
 */
function takeFocus(button: HTMLButtonElement | null): void {
  button?.focus();
}
