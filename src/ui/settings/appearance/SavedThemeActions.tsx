/*
 * Offers to rename or delete one saved theme, and swaps the two buttons for a name field or a
 * question while either is under way. Outcomes are told through the parent's callback, so the
 * message does not depend on this component staying on screen.
 */
import { deleteSavedTheme, renameSavedTheme } from "@app/state/theme/themeChanges";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { NameField } from "@app/widgets/field/NameField";
import type { SavedTheme } from "@quorvel/core/theme/prefs";
import { MAX_THEME_NAME } from "@quorvel/core/theme/themeName";
import { useState } from "react";
import type { SettingsMessage } from "../settingsControls";

interface SavedThemeActionsProps {
  readonly theme: SavedTheme;
  readonly onSay: (message: SettingsMessage) => void;
}

/** Renames and deletes the person's own theme that is on screen. */
export function SavedThemeActions({ theme: { id, name }, onSay }: SavedThemeActionsProps) {
  // One value for both, so the name field and the question can't be open together.
  const [open, setOpen] = useState<"rename" | "delete" | null>(null);
  const close = () => setOpen(null);
  if (open === "rename") {
    const rename = (typed: string | null) => {
      // Null means the name field was cancelled: it closes and nothing is said.
      if (typed === null) return close();
      const refusal = renameSavedTheme(id, typed);
      // Returns before closing, so a refused name leaves the field open for another try.
      if (refusal) return onSay({ text: refusal, isError: true });
      close();
      onSay({ text: `Renamed to "${typed.trim()}".` });
    };
    return (
      <div className="buttons">
        <NameField
          label="New theme name"
          name={name}
          maxLength={MAX_THEME_NAME}
          buttons={["Rename", "Cancel"]}
          onClose={rename}
        />
      </div>
    );
  }
  if (open === "delete") {
    const remove = () => {
      close();
      deleteSavedTheme(id);
      // The name was taken from the props at render, so it can still be told after the theme is
      // gone.
      onSay({ text: `Deleted "${name}".` });
    };
    return (
      <Question text={`Delete "${name}"?`} action="Delete" danger keep="Keep" onAction={remove} onCancel={close} />
    );
  }
  return (
    <div className="buttons">
      <Button icon="rename" label={`Rename ${name}`} onClick={() => setOpen("rename")}>
        Rename
      </Button>
      <Button icon="trash" kind="danger" label={`Delete ${name}`} onClick={() => setOpen("delete")}>
        Delete
      </Button>
    </div>
  );
}
