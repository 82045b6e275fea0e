import { closeWithDrawing } from "@app/state/drawing/front";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import type { Size } from "@quorvel/core/geometry/geometry";
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { classNames } from "../classNames";
import { type Box, type Place, placeAtAnchor } from "./placeAtAnchor";
import { keepFromDrawing, leaveFieldOf, useDismiss } from "./useDismiss";
import { useFocusReturn } from "./useFocusReturn";

/** The control that a popup belongs to, or a point of the window. */
export type PopupAnchor = RefObject<Element | null> | { readonly x: number; readonly y: number };

export type PlaceRule = (anchor: Box, popup: Size, room: Size) => Place;

export interface PopupProps {
  readonly anchor: PopupAnchor;
  readonly label: string;
  readonly role?: "dialog" | "menu" | "listbox";
  readonly onClose: () => void;
  /**
   * Where something was typed: does the same as its button. Leaving it by a press or with Tab does that instead of closing it,
   * as a save does, and whatever takes the drawing or the window away.
   */
  readonly onLeave?: () => void;
  readonly children: ReactNode;
  readonly className?: string;
  /** It says how the next markup looks: the press that closes it draws that already. */
  readonly isForDrawing?: boolean;
  /** It is about the application: what is typed there stays when another drawing comes. */
  readonly outlivesDrawing?: boolean;
  /** Another place than under the anchor. */
  readonly place?: PlaceRule;
}

/** One that takes something away isn't for the key that opened the popup, nor for letters that are typed at once. */
const REMOVING = "[aria-label^='Remove '], [aria-label^='Delete ']";
const FIRST_CONTROL = `:is(input, select, textarea, button, [tabindex]):not(:disabled, [tabindex='-1'], ${REMOVING})`;
const CHOSEN_ROW = "[role='menuitemradio'][aria-checked='true']:not(:disabled)";
const MENU_ROW = "[role^='menuitem']:not(:disabled), [role='option'][aria-selected='true']";

/**
 * Shows something over everything else until it is closed, or another drawing comes. It stands in the browser's top
 * layer, so that it may be written where its button is, in a dialog too, and nothing cuts it off.
 */
export function Popup({
  anchor,
  label,
  role = "dialog",
  onClose,
  onLeave,
  children,
  className,
  isForDrawing = false,
  outlivesDrawing = false,
  place = placeAtAnchor,
}: PopupProps) {
  const popup = useRef<HTMLDivElement>(null);
  const control = "current" in anchor ? anchor : null;
  useDismiss(true, control ? [popup, control] : popup, (leaving) => {
    if (!leaving) return onClose();
    if (!isForDrawing && leaving instanceof PointerEvent) keepFromDrawing(leaving);
    leaveFieldOf(popup.current);
    (onLeave ?? onClose)();
  });
  useKeepWhenTypingEnds(onLeave !== undefined, () => onLeave?.(), "ends");
  useFocusReturn(popup);
  const closeOnChange = useEffectEvent(onClose);
  useEffect(() => (outlivesDrawing ? undefined : closeWithDrawing(() => closeOnChange())), [outlivesDrawing]);

  const putInPlace = useEffectEvent(() => {
    if (popup.current) moveTo(popup.current, anchorBox(anchor), place);
  });
  useLayoutEffect(() => {
    const element = popup.current!;
    element.showPopover();
    putInPlace();
    focusFirst(element, role);
    const follow = () => putInPlace();
    const followScroll = (event: Event) => {
      if (!element.contains(event.target as Node)) putInPlace();
    };
    const resized = new ResizeObserver(follow);
    resized.observe(element);
    window.addEventListener("resize", follow);
    window.addEventListener("scroll", followScroll, true);
    return () => {
      resized.disconnect();
      window.removeEventListener("resize", follow);
      window.removeEventListener("scroll", followScroll, true);
    };
  }, [role]);

  const named = { role, "aria-label": label };
  return (
    <div
      {...named}
      ref={popup}
      popover="manual"
      className={classNames("pop", role === "dialog" && "fields", className)}
      tabIndex={-1}
    >
      {children}
    </div>
  );
}

function anchorBox(anchor: PopupAnchor): Box {
  if (!("current" in anchor)) return { left: anchor.x, right: anchor.x, top: anchor.y, bottom: anchor.y };
  const { left, right, top, bottom } = anchor.current?.getBoundingClientRect() ?? new DOMRect();
  return { left, right, top, bottom }; // rules for places copy it with `...`, which leaves out all of the browser's own
}

function moveTo(popup: HTMLElement, anchor: Box, place: PlaceRule): void {
  // Its own size is that without the cap of the last time.
  popup.style.maxHeight = "";
  const room = { width: window.innerWidth, height: window.innerHeight };
  const { left, top, maxHeight } = place(anchor, popup.getBoundingClientRect(), room);
  // A style's pixels grow with the interface size, those of the window don't.
  const zoom = popup.currentCSSZoom || 1;
  popup.style.left = `${left / zoom}px`;
  popup.style.top = `${top / zoom}px`;
  if (maxHeight !== undefined) popup.style.maxHeight = `${maxHeight / zoom}px`;
}

function focusFirst(popup: HTMLElement, role: string): void {
  const first = popup.querySelector<HTMLElement>(role === "dialog" ? FIRST_CONTROL : MENU_ROW);
  const chosen = first?.role === "menuitemradio" ? popup.querySelector<HTMLElement>(CHOSEN_ROW) : null;
  (chosen ?? first ?? popup).focus({ preventScroll: true });
}
