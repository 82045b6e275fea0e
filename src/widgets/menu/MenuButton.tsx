import { useRef, useState } from "react";
import { BarButton, type BarButtonProps } from "../bar-controls/BarButton";
import { Menu, type MenuRow } from "./Menu";

interface MenuButtonProps<Id extends string> extends Omit<BarButtonProps, "onClick" | "opens" | "ref"> {
  readonly rows: readonly MenuRow<Id>[];
  readonly onPick: (id: Id) => void;
  /** Its rows may need something that is only then looked up. */
  readonly onOpen?: () => void;
}

/** A button of a bar with the menu that it opens. */
export function MenuButton<Id extends string>({ rows, onPick, onOpen, ...button }: MenuButtonProps<Id>) {
  const ref = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const toggle = () => {
    if (!isOpen) onOpen?.();
    setIsOpen(!isOpen);
  };
  return (
    <>
      <BarButton {...button} ref={ref} opens={isOpen} onClick={toggle} />
      {isOpen && (
        <Menu label={button.label} rows={rows} onPick={onPick} onClose={() => setIsOpen(false)} anchor={ref} />
      )}
    </>
  );
}
