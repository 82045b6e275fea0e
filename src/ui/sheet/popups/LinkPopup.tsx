/*
 * Shows a small popup at the hovered link, and keeps it for a moment after the pointer has left
 * the link. The store's `linkHover` drives it, while `last` remembers the link once the hover is
 * gone. A timer and the popup's own pointer events decide between them when `last` is cleared.
 */
import "./popups.css";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import type { LinkHover } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Icon } from "@app/widgets/Icon";
import { useEffect, useRef, useState } from "react";
import { openLinkDialog, removeLink } from "../links/linkMarkups";
import { placeAtBox } from "./placeAtBox";

/** Time for the pointer to get from the link into the popup. */
const LINGER_MS = 250;

/** Where the link under the pointer leads, with what can be done to it. */
export function LinkPopup() {
  const hovered = useViewerStore(({ linkHover }) => linkHover);
  const isHidden = useViewerStore(
    ({ menu, linkDialog, textSelection }) => menu !== null || linkDialog !== null || textSelection !== null,
  );
  const [last, setLast] = useState<LinkHover | null>(null);
  // A ref, because the timer has to read the value at the moment it fires, not the one of the
  // render that started it.
  const isPointerOver = useRef(false);
  useEffect(() => {
    if (hovered) {
      setLast(hovered);
      return;
    }
    // If the pointer has reached the popup by then, nothing is cleared, and leaving the popup does
    // it instead. A new hover within the time cancels the timer through the cleanup.
    const hiding = setTimeout(() => !isPointerOver.current && setLast(null), LINGER_MS);
    return () => clearTimeout(hiding);
  }, [hovered]);

  const link = hovered ?? last;
  if (!link || isHidden) return null;
  // The flag is reset by hand, since an element removed under the pointer may get no leave event.
  // Left true, it would keep the next popup from timing out.
  const hide = () => {
    isPointerOver.current = false;
    setLast(null);
  };
  return (
    <div
      role="tooltip"
      className="pop float-bar sheet-popup"
      style={placeAtBox(link.box, { left: link.box.x, room: 340, leastTop: 48, gap: 6 })}
      onPointerEnter={() => {
        isPointerOver.current = true;
      }}
      onPointerLeave={() => {
        isPointerOver.current = false;
        if (!viewerStore.get().linkHover) hide();
      }}
    >
      <span className="link-label">
        <Icon name={link.web ? "web" : "file"} />
        <span className="cut" title={link.label}>
          {link.label}
        </span>
      </span>
      {link.editable && (
        <>
          <BarButton icon="rename" label="Edit link" onClick={() => openLinkDialog("edit", link.id)} />
          <BarButton
            icon="unlink"
            label="Remove link"
            onClick={() => {
              removeLink(link.id);
              hide();
            }}
          />
        </>
      )}
    </div>
  );
}
