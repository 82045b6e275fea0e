import type { ComponentProps } from "react";
import { Button } from "../button";

/** The properties are those of the main button. */
interface DialogButtonsProps extends Omit<ComponentProps<typeof Button>, "kind"> {
  readonly onCancel: () => void;
}

/** The foot of a dialog that does one thing or nothing. */
export function DialogButtons({ onCancel, ...main }: DialogButtonsProps) {
  return (
    <>
      <span className="fill" />
      <Button onClick={onCancel}>Cancel</Button>
      <Button kind="primary" {...main} />
    </>
  );
}
