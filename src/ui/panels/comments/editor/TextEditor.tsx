import type { RichTextRun } from "@quorvel/annotations/rich-text/runs";
import { RichReplyEditor } from "./RichReplyEditor";
import { useKeptText } from "./storedComments";

interface TextEditorProps {
  readonly label?: string;
  readonly autoFocus?: boolean;
  readonly runs: readonly RichTextRun[];
  readonly onStore: (runs: readonly RichTextRun[]) => void;
  readonly onEnd: () => void;
}

/** Stores the text when it is left; Escape drops what was typed. */
export function TextEditor({ label, autoFocus = true, runs, onStore, onEnd }: TextEditorProps) {
  const text = useKeptText(runs, onStore);
  const end = (isKept: boolean) => {
    if (isKept) text.keep();
    else text.drop();
    onEnd();
  };
  return (
    <RichReplyEditor
      label={label}
      autoFocus={autoFocus}
      runs={runs}
      onChange={(typed) => text.change(typed)}
      onCommit={() => end(true)}
      onCancel={() => end(false)}
    />
  );
}
