import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { type ReactNode, useEffect, useRef } from "react";
import { BarButton, type BarButtonProps } from "../bar-controls/BarButton";
import { Popup } from "./Popup";

interface PopupButtonProps extends Omit<BarButtonProps, "onClick" | "opens" | "ref"> {
  /** The name by which `closePopup` knows it. Only one such popup is open at a time. */
  readonly popup: string;
  /** What the popup is called, where that isn't the button's label. */
  readonly title?: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** A button of a bar with the popup that it opens. */
export function PopupButton({ popup, title, className, children, ...button }: PopupButtonProps) {
  const ref = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen(popup);
  useEffect(() => () => closePopup(popup), [popup]); // else it would be open when the button comes back
  return (
    <>
      <BarButton {...button} ref={ref} opens={isOpen} onClick={() => togglePopup(popup)} />
      {isOpen && (
        <Popup anchor={ref} label={title ?? button.label} onClose={closePopup} className={className}>
          {children}
        </Popup>
      )}
    </>
  );
}
