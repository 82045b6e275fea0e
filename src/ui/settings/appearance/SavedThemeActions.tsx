import { deleteSavedTheme, renameSavedTheme } from "@app/state/theme/themeChanges";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { useEscape } from "@app/widgets/popup/escape";
import type { SavedTheme } from "@quorvel/core/theme/prefs";
import { MAX_THEME_NAME } from "@quorvel/core/theme/themeName";
import { useEffect, useRef, useState } from "react";
import type { SettingsMessage } from "../settingsControls";

interface SavedThemeActionsProps {
  readonly theme: SavedTheme;
  readonly onSay: (message: SettingsMessage) => void;
}

/** Renames and deletes the person's own theme that is on screen. */
export function SavedThemeActions({ theme: { id, name }, onSay }: SavedThemeActionsProps) {
  const [open, setOpen] = useState<"rename" | "delete" | null>(null);
  const close = () => setOpen(null);
  if (open === "rename") {
    const rename = (typed: string) => {
      const refusal = renameSavedTheme(id, typed);
      if (refusal) return onSay({ text: refusal, isError: true });
      close();
      onSay({ text: `Renamed to "${typed.trim()}".` });
    };
    return <RenameThemeForm name={name} onAnswer={(typed) => (typed === null ? close() : rename(typed))} />;
  }
  if (open === "delete") {
    const remove = () => {
      close();
      deleteSavedTheme(id);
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

interface RenameThemeFormProps {
  readonly name: string;
  /** Null when the person would rather keep the name. */
  readonly onAnswer: (typed: string | null) => void;
}

function RenameThemeForm({ name, onAnswer }: RenameThemeFormProps) {
  const [typed, setTyped] = useState(name);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.select(), []);
  useEscape(true, () => onAnswer(null));
  return (
    <form
      className="buttons"
      onSubmit={(event) => {
        event.preventDefault();
        onAnswer(typed);
      }}
    >
      <input
        ref={field}
        className="input fill"
        aria-label="New theme name"
        value={typed}
        maxLength={MAX_THEME_NAME}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => setTyped(event.target.value)}
      />
      <Button submits>Rename</Button>
      <Button onClick={() => onAnswer(null)}>Cancel</Button>
    </form>
  );
}
