import { showToast } from "@app/state/app-store";
import { type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs";
import { RichReplyEditor } from "./RichReplyEditor";
import { useKeptText } from "./storedComments";

interface TextEditorProps {
  readonly label?: string;
  readonly autoFocus?: boolean;
  readonly runs: readonly RichTextRun[];
  readonly onStore: (runs: readonly RichTextRun[]) => void;
  readonly onEnd: () => void;
}

/** Stores the text when it is left; Escape drops what was typed, and offers it once more. */
export function TextEditor({ label, autoFocus = true, runs, onStore, onEnd }: TextEditorProps) {
  const text = useKeptText(runs, onStore);
  const commit = () => {
    text.keep();
    onEnd();
  };
  const cancel = () => {
    const dropped = text.drop();
    onEnd();
    if (!dropped || runsText(dropped).trim() === "") return;
    showToast("Dropped what you typed.", "info", { label: "Keep it", run: () => onStore(dropped) });
  };
  return (
    <RichReplyEditor
      label={label}
      autoFocus={autoFocus}
      runs={runs}
      onChange={(typed) => text.change(typed)}
      onCommit={commit}
      onCancel={cancel}
    />
  );
}
