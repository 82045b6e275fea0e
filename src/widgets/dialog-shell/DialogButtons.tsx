import type { ComponentProps } from "react";
import { Button } from "../button/Button";
import { onFirstClick } from "../button/onFirstClick";

/** The properties are those of the main button. */
interface DialogButtonsProps extends Omit<ComponentProps<typeof Button>, "kind" | "onClick"> {
  readonly onClick: () => unknown;
  readonly onCancel: () => void;
  readonly cancelLabel?: string;
  /** What it does can't be taken back: the safe answer has the focus. */
  readonly danger?: boolean;
}

/** The foot of a dialog that does one thing or nothing. The double click that opened the dialog doesn't do that thing. */
export function DialogButtons({ onCancel, cancelLabel = "Cancel", danger, onClick, ...main }: DialogButtonsProps) {
  return (
    <>
      <span className="fill" />
      <Button onClick={onCancel}>{cancelLabel}</Button>
      <Button kind={danger ? "danger" : "primary"} takesEnter={!danger} {...main} onClick={onFirstClick(onClick)} />
    </>
  );
}
