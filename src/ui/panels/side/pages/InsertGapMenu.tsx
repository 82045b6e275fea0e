/*
 * Draws the button in the gap behind a page, or ahead of the first one, and the two-row menu that
 * it opens. Whether the menu is open is known only here; a pick goes to openInsertDialog with a
 * page and a side.
 */
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Menu } from "@app/widgets/menu/Menu";
import type { PlaceRule } from "@app/widgets/popup/Popup";
import { placeAtAnchor } from "@app/widgets/popup/placeAtAnchor";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useRef, useState } from "react";
import { openInsertDialog } from "./thumbnailActions";

interface InsertGapMenuProps {
  /** 0 for the gap before the first page. */
  readonly after: PageNumber;
  readonly disabled: boolean;
}

const ROWS = [
  { id: "insert", label: "Blank page", icon: "insert" },
  { id: "insertFile", label: "Pages from a file", icon: "insertFile" },
] as const;

/** The small button between two thumbnails that puts pages there. */
export function InsertGapMenu({ after, disabled }: InsertGapMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  // 0 is no page, so this text and the pick below both turn it into page 1 with the side "before";
  // 3 stays page 3 with "after".
  const label = after === 0 ? "Insert pages before page 1" : `Insert pages after page ${after}`;
  return (
    <span className="gap">
      <BarButton
        ref={button}
        small
        icon="zoomIn"
        label={label}
        help="Insert ..."
        opens={isOpen}
        disabled={disabled}
        onClick={() => setIsOpen(!isOpen)}
      />
      {isOpen && (
        <Menu
          label={label}
          rows={ROWS}
          anchor={button}
          place={centredUnder}
          onClose={() => setIsOpen(false)}
          onPick={(kind) => openInsertDialog(kind, Math.max(1, after), after === 0 ? "before" : "after")}
        />
      )}
    </span>
  );
}

/**
 * Shifts only the left edge: an anchor from 300 to 320 and a popup 200 wide give (620 - 200) / 2 =
 * 210, so both have their middle at 310.
 */
const centredUnder: PlaceRule = (anchor, popup, room) =>
  placeAtAnchor({ ...anchor, left: (anchor.left + anchor.right - popup.width) / 2 }, popup, room);
