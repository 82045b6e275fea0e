import "./prompts.css";
import type { Toast } from "@app/state/app-store/appState";
import { endOffer } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { classNames } from "@app/widgets/classNames";
import { Menu } from "@app/widgets/menu/Menu";
import { rectsIntersect } from "@quorvel/core/geometry/rect";
import { type CSSProperties, useLayoutEffect, useRef, useState } from "react";
import { type ToastPlace, toastInBar, useSurroundings } from "./promptPlaces";

/** The passing message of the page, with the one thing that can be done about it. */
export function ToastView() {
  const current = useAppStore(({ toast }) => toast);
  /** Stays while its button has the focus, or until another comes. */
  const [held, setHeld] = useState<Toast | null>(null);
  /** While its menu is open it stays whatever comes. */
  const [isOpen, setIsOpen] = useState(false);
  // The button has gone then, and with it the focus. No event tells of that.
  if (held && current && current.id !== held.id && !isOpen) setHeld(null);
  const toast = isOpen ? held : (current ?? held);
  if (!toast) return null;
  return (
    <ToastLine
      key={toast.id}
      toast={toast}
      isOpen={isOpen}
      hold={() => setHeld(toast)}
      open={() => setIsOpen(true)}
      release={() => {
        setHeld(null);
        setIsOpen(false);
      }}
    />
  );
}

interface ToastLineProps {
  readonly toast: Toast;
  readonly isOpen: boolean;
  readonly hold: () => void;
  readonly open: () => void;
  readonly release: () => void;
}

function ToastLine({ toast, isOpen, hold, open, release }: ToastLineProps) {
  const { text, kind, action } = toast;
  const { bar, window } = useSurroundings();
  const place = bar && toastInBar(bar);
  const line = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [isOnTop, setIsOnTop] = useState(false);
  useLayoutEffect(() => {
    // In the browser's top layer it shows over an open dialog, too. It must not hide what that waits for.
    line.current!.showPopover();
    setIsOnTop(coversDialog(line.current!));
  }, []);
  const items = action && "items" in action ? action.items : null;
  const isError = kind === "error";
  return (
    <div
      ref={line}
      popover="manual"
      className={classNames("toast", isOnTop && "on-top", bar && place!.top < bar.y && "above-bar")}
      role={isError ? "alert" : "status"}
      // The page's live region speaks every message but the errors.
      aria-live={isError ? undefined : "off"}
      title={text}
      style={place ? placeStyle(place, window.height) : undefined}
    >
      <span>{text}</span>
      {action && (
        <button
          ref={button}
          type="button"
          className="btn link"
          aria-expanded={items ? isOpen : undefined}
          onFocus={hold}
          onBlur={() => isOpen || release()}
          onClick={() => {
            if ("run" in action) {
              release();
              endOffer(action);
              action.run();
            } else if (isOpen) release();
            else {
              hold();
              open();
            }
          }}
        >
          {action.label}
        </button>
      )}
      {action && items && isOpen && (
        <Menu
          label={action.label}
          rows={items.map(({ label }, index) => ({ id: String(index), label }))}
          onPick={(id) => items[Number(id)]!.run()}
          onClose={release}
          anchor={line}
          place={(toastBox, menu) => ({ left: toastBox.left, top: toastBox.top - menu.height - 4 })}
        />
      )}
    </div>
  );
}

/** Read by the style sheet. A long message takes more lines, upwards. */
function placeStyle({ left, top, height, maxWidth }: ToastPlace, windowHeight: number): CSSProperties {
  const lengths = { left, bottom: windowHeight - top - height, height, width: maxWidth };
  return Object.fromEntries(Object.entries(lengths).map(([name, length]) => [`--toast-${name}`, `${length}px`]));
}

function coversDialog(toast: HTMLElement): boolean {
  const [own, ...others] = [toast, ...document.querySelectorAll("dialog[open]")].map((element) => {
    const { left, top, right, bottom } = element.getBoundingClientRect();
    return { x1: left, y1: top, x2: right, y2: bottom };
  });
  return others.some((dialog) => rectsIntersect(own!, dialog));
}
