/*
 * Shows a toolbar at the selected text, with actions that each work on that selection. It follows
 * `textSelection` in the store and gives way while a menu or the link dialog is open.
 */
import "./popups.css";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { openLinkDialog } from "../links/linkMarkups";
import { copySelectedText } from "../menu-actions/copySelectedText";
import { commentOnSelectedText, markTextSelection } from "../menu-actions/markSelectedText";
import { placeAtBox } from "./placeAtBox";

/**
 * Each kind serves three times: as the React key, as the name of the icon and as what
 * `markTextSelection` is told to make.
 */
const MARKUPS = [
  { kind: "highlight", label: "Highlight" },
  { kind: "underline", label: "Underline" },
  { kind: "squiggly", label: "Squiggly" },
  { kind: "strikeout", label: "Strikeout" },
] as const;

/**
 * Taken from the middle of the selection to centre the bar. A box at 400 that is 100 wide gives
 * 400 + 50 - 140 = 310.
 */
const HALF_WIDTH = 140;
/**
 * In a window 1000 wide the bar begins at 700 at the furthest.
 */
const ROOM = 300;

/** What can be done with the text that is selected on the sheet. */
export function TextPopup() {
  const selection = useViewerStore(({ textSelection }) => textSelection);
  const isHidden = useViewerStore(({ menu, linkDialog }) => menu !== null || linkDialog !== null);
  if (!selection || isHidden) return null;
  const { box } = selection;
  const place = placeAtBox(box, { left: box.x + box.width / 2 - HALF_WIDTH, room: ROOM, leastTop: 56, gap: 8 });
  return (
    <div className="pop float-bar sheet-popup" style={place} role="toolbar" aria-label="Selected text">
      <BarButton icon="copy" label="Copy" onClick={() => void copySelectedText()} />
      <i className="divider" />
      {MARKUPS.map(({ kind, label }) => (
        <BarButton key={kind} icon={kind} label={label} onClick={() => markTextSelection(kind)} />
      ))}
      <i className="divider" />
      <BarButton icon="link" label="Link" onClick={() => openLinkDialog("text")} />
      <BarButton icon="notes" label="Comment" onClick={commentOnSelectedText} />
    </div>
  );
}
