/*
 * Lets people write a reply to one markup and send it by key or button. The draft belongs to the
 * parent, while a ref holds the styled runs as last typed, so that sending and cleaning up needn't
 * wait for a render. The editor draws its runs only when it mounts or the theme changes, so a new
 * key is what puts another text into it.
 */
import { replyToMarkup } from "@app/commands/markup-and-view/markups";
import { draftRuns } from "@app/markuplist/comments/commentPanelStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { hasRunStyle, type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { type EditorHandle, RichReplyEditor } from "./RichReplyEditor";
import { offerTextOfGone } from "./storedComments";

interface ReplyBoxProps {
  readonly markupId: string;
  readonly draft: string;
  readonly runs?: readonly RichTextRun[];
  readonly setDraft: (text: string, runs?: readonly RichTextRun[]) => void;
  readonly onTyping?: () => void;
  /** Beside the field. */
  readonly children?: ReactNode;
}

/** A reply that is being written. It is kept until it is sent, wherever people go meanwhile. */
export function ReplyBox({ markupId, draft, runs, setDraft, onTyping, children }: ReplyBoxProps) {
  const [sent, setSent] = useState({ count: 0, byKey: false });
  const editor = useRef<EditorHandle>(null);
  const latest = useRef<readonly RichTextRun[]>(draftRuns(draft, runs));
  /** Another one for a text that wasn't typed here: the drawing's half replies may just have been read. */
  const round = useRef(0);
  // Typing updates both sides, so they differ only when the draft was changed from elsewhere. The
  // new round then remounts the editor with that text.
  if (draft !== runsText(latest.current)) {
    latest.current = draftRuns(draft, runs);
    round.current++;
  }
  // Runs when the box goes away or turns to another markup, and reads the ref for what was typed
  // last.
  useEffect(() => () => void offerTextOfGone(markupId, runsText(latest.current)), [markupId]);

  const send = (byKey: boolean) => {
    const text = runsText(latest.current);
    const rich = hasRunStyle(latest.current) ? latest.current : null;
    // A reply that isn't accepted leaves the draft and the editor as they are.
    if (!replyToMarkup(markupId, text, rich)) return;
    announceLive("Reply added"); // others see it above the field
    // Emptied before the draft, so that the next render finds both alike and doesn't count another
    // round.
    latest.current = [];
    setDraft("");
    setSent(({ count }) => ({ count: count + 1, byKey }));
  };
  return (
    <div className="reply-box">
      <RichReplyEditor
        key={`${sent.count} ${round.current}`}
        handle={editor}
        reply
        autoFocus={sent.byKey}
        runs={latest.current}
        onChange={(typed) => {
          // This must come before setDraft: otherwise the render would take the typed text for a
          // foreign one and remount the editor under the caret.
          latest.current = typed;
          setDraft(runsText(typed), typed);
          onTyping?.();
        }}
        onCommit={() => send(true)}
        onCancel={() => {}}
      />
      <BarButton
        icon="send"
        label="Send reply"
        help="Send"
        disabled={draft.trim() === ""}
        onClick={() => send(false)}
      />
      {children}
    </div>
  );
}
