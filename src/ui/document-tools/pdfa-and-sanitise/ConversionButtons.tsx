import { Button } from "@app/widgets/button/Button";
import { useEffect, useRef } from "react";

/** The check or conversion of a dialog. It ends with the dialog; one that was done by then is told all the same. */
export function useStandardRun(): { readonly start: () => AbortSignal } {
  const control = useRef<AbortController | null>(null);
  useEffect(() => () => control.current?.abort(), []);
  return {
    start() {
      control.current?.abort(); // a check for a standard that isn't chosen any more
      control.current = new AbortController();
      return control.current.signal;
    },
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
