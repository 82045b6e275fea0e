import "./prompts.css";
import { endOffer, type Toast } from "@app/state/app-store";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Menu } from "@app/widgets/menu";
import { useLayoutEffect, useRef, useState } from "react";
import { toastInBar, useSurroundings } from "./places";

/** The passing message of the page, with the one thing that can be done about it. */
export function ToastView() {
  const current = useAppStore(({ toast }) => toast);
  /** Stays while its menu is open, whatever comes meanwhile. */
  const [held, setHeld] = useState<Toast | null>(null);
  const toast = held ?? current;
  if (!toast) return null;
  return (
    <ToastLine
      key={toast.id}
      toast={toast}
      isOpen={held !== null}
      hold={() => setHeld(toast)}
      release={() => setHeld(null)}
    />
  );
}

interface ToastLineProps {
  readonly toast: Toast;
  readonly isOpen: boolean;
  readonly hold: () => void;
  readonly release: () => void;
}

function ToastLine({ toast, isOpen, hold, release }: ToastLineProps) {
  const { text, kind, action } = toast;
  const { bar, window } = useSurroundings();
  const place = bar && toastInBar(bar);
  const line = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  // In the browser's top layer it shows over an open dialog, too.
  useLayoutEffect(() => line.current?.showPopover(), []);
  const items = action && "items" in action ? action.items : null;
  const isError = kind === "error";
  return (
    <div
      ref={line}
      popover="manual"
      className="toast"
      role={isError ? "alert" : "status"}
      // The page's live region speaks every message but the errors.
      aria-live={isError ? undefined : "off"}
      title={text}
      // A long message takes more lines, upwards.
      style={
        place
          ? {
              left: place.left,
              bottom: window.height - place.top - place.height,
              minHeight: place.height,
              maxWidth: place.maxWidth,
            }
          : undefined
      }
    >
      <span>{text}</span>
      {action && (
        <button
          ref={button}
          type="button"
          className="btn link"
          aria-expanded={items ? isOpen : undefined}
          onClick={() => {
            if ("run" in action) {
              endOffer(action);
              action.run();
            } else if (isOpen) release();
            else hold();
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
