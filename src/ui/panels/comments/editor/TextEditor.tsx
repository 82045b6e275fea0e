import { droppedText, endDroppedTextOffer, noteDroppedText, offerDroppedText } from "@app/state/droppedTexts";
import { useTyped } from "@app/state/useTyped";
import { Button } from "@app/widgets/button/Button";
import { type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { useState } from "react";
import { isSameRuns } from "./editorContent";
import { RichReplyEditor } from "./RichReplyEditor";
import { commentOf } from "./storedComments";

interface TextEditorProps {
  /** The markup or the reply whose text it is. */
  readonly id: string;
  readonly label?: string;
  readonly autoFocus?: boolean;
  readonly runs: readonly RichTextRun[];
  readonly onStore: (runs: readonly RichTextRun[]) => void;
  readonly onEnd: () => void;
}

interface Start {
  readonly round: number;
  readonly broughtBack: readonly RichTextRun[] | null;
}

/**
 * Stores the text when it is left. Escape drops what was typed since the last save; it can be brought back as long as the page
 * is open.
 */
export function TextEditor({ id, label, autoFocus = true, runs, onStore, onEnd }: TextEditorProps) {
  const [dropped, setDropped] = useState(() => droppedOf(id, runs));
  /** What the field begins with, if not with the stored text. Each round has a field of its own. */
  const [{ round, broughtBack }, setStart] = useState<Start>({ round: 0, broughtBack: null });
  const startWith = (broughtBack: Start["broughtBack"]) => setStart({ round: round + 1, broughtBack });
  const store = (typed: readonly RichTextRun[]) => {
    endDroppedTextOffer(id);
    onStore(typed);
  };
  const text = useTyped({ id, stored: runs, edit: commentOf, store, isSame: isSameRuns });
  const commit = () => {
    text.keep();
    onEnd();
  };
  const drop = () => {
    const changed = text.drop();
    const typed = changed && runsText(changed).trim() !== "" ? changed : null;
    if (typed) noteDroppedText(id, typed);
    return typed;
  };
  const cancel = () => {
    if (text.isSaved) {
      commit();
      return;
    }
    const typed = drop();
    setDropped(typed ?? dropped);
    startWith(null);
    onEnd();
    if (typed) offerDroppedText(id, () => onStore(typed));
  };
  /** What is typed by now takes its place. */
  const bringBack = () => {
    if (!dropped) return;
    endDroppedTextOffer(id);
    noteDroppedText(id, null);
    setDropped(drop());
    text.change(dropped);
    startWith(dropped);
  };
  return (
    <RichReplyEditor
      key={round}
      label={label}
      autoFocus={autoFocus || broughtBack !== null}
      runs={broughtBack ?? runs}
      onChange={(typed) => text.change(typed)}
      onCommit={commit}
      onCancel={cancel}
    >
      {dropped && (
        <Button kind="link" help={runsText(dropped)} onClick={bringBack}>
          Bring back what you typed
        </Button>
      )}
    </RichReplyEditor>
  );
}

function droppedOf(id: string, stored: readonly RichTextRun[]): readonly RichTextRun[] | null {
  const dropped = droppedText(id);
  if (!dropped || !isSameRuns(dropped, stored)) return dropped;
  noteDroppedText(id, null);
  return null;
}
