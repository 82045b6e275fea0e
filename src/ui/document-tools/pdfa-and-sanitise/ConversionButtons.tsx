import { Button } from "@app/widgets/button/Button";
import { useState } from "react";

/** The check or conversion that runs, which the person can stop. It goes on while the dialog is closed. */
export function useStandardRun() {
  const [run] = useState(() => ({ control: new AbortController() }));
  return {
    start(): AbortSignal {
      run.control = new AbortController();
      return run.control.signal;
    },
    cancel: () => run.control.abort(),
  };
}

interface ConversionButtonsProps {
  /** The drawing was converted. */
  readonly isDone: boolean;
  readonly isReady: boolean;
  readonly isChecking: boolean;
  readonly isBusy: boolean;
  readonly mayConvert: boolean;
  readonly onClose: () => void;
  readonly onCheck: () => Promise<void>;
  readonly onConvert: () => Promise<void>;
}

/** The footer of a dialog that checks the drawing against a standard, and converts it. */
export function ConversionButtons(props: ConversionButtonsProps) {
  const { isDone, isReady, isChecking, isBusy, mayConvert, onClose, onCheck, onConvert } = props;
  return (
    <>
      <span className="fill" />
      <Button onClick={onClose}>{isDone ? "Close" : "Cancel"}</Button>
      {!isDone && (
        <>
          <Button busy={isChecking} disabled={isBusy || !isReady} onClick={() => void onCheck()}>
            Check
          </Button>
          <Button
            kind="primary"
            busy={isBusy}
            disabled={!isReady || isChecking || !mayConvert}
            onClick={() => void onConvert()}
          >
            Convert
          </Button>
        </>
      )}
    </>
  );
}
