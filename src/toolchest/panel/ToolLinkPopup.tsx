/*
 * Edits the link of one saved tool as a single text, either an address or a page number. Saving
 * turns the text into a target: a good one is stored and closes the popup, a refused one keeps it
 * open with an error until the text changes. Removing the link stores null in the same way.
 */
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import type { SavedToolLink as ToolLink } from "@app/model/saved-tools/toolLinks";
import { readLinkTarget } from "@app/model/saved-tools/toolLinks";
import { Button } from "@app/widgets/button/Button";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Popup, type PopupAnchor } from "@app/widgets/popup/Popup";
import { useState } from "react";
import { setToolLink } from "../using-tools/toolEdits";

interface LinkPopupProps {
  readonly tool: SavedTool;
  readonly anchor: PopupAnchor;
  readonly onClose: () => void;
}

/** Where the markups of a tool lead. */
export function ToolLinkPopup({ tool, anchor, onClose }: LinkPopupProps) {
  const { id, link } = tool;
  // This is plain text, so typing something and going back to the old text counts as unchanged on
  // leaving.
  const present = link ? String(link.kind === "url" ? link.url : link.page) : "";
  const [typed, setTyped] = useState(present);
  const [isRefused, setIsRefused] = useState(false);
  const put = (target: ToolLink | null) => {
    setToolLink(id, target);
    onClose();
  };
  const save = () => {
    const target = typedLink(typed);
    if (target) put(target);
    else setIsRefused(true);
  };
  return (
    <Popup
      anchor={anchor}
      label="Link"
      onClose={onClose}
      onLeave={typed === present ? undefined : save}
      outlivesDrawing
      className="chest-popup"
    >
      <Form onSubmit={save}>
        <Field label="Address or page" error={isRefused ? "An http or https address, or a page number" : null}>
          <input
            className="input"
            value={typed}
            maxLength={2000}
            placeholder="https://... or 3"
            spellCheck={false}
            onChange={({ target }) => {
              setTyped(target.value);
              setIsRefused(false);
            }}
          />
        </Field>
        <footer>
          {link && <Button onClick={() => put(null)}>Remove</Button>}
          <Button kind="primary" submits>
            Save
          </Button>
        </footer>
      </Form>
    </Popup>
  );
}

/**
 * Only a text made wholly of digits is a page: " 12 " becomes page 12, while "-3" and "3.5" are
 * tried as addresses. `readLinkTarget` has the last word on both, and null means refused.
 */
function typedLink(text: string): ToolLink | null {
  const typed = text.trim();
  return readLinkTarget(/^\d+$/.test(typed) ? { kind: "page", page: Number(typed) } : { kind: "url", url: typed });
}
