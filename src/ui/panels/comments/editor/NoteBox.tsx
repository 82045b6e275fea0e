/*
 * Shows one markup's note on the sheet with its header, its text or an editor for it, its replies
 * and a box to answer. The text is either a button that opens the editor or the editor itself,
 * depending on whether the markup may be changed, is being edited or is still empty. Comments are
 * stored through storeComment, while an unsent reply lives in the comment panel's store under the
 * markup's id. A request from elsewhere to focus the note opens the editor once the box has its
 * place.
 */
import { deleteSelection, updateSelectedMarkups } from "@app/commands/markup-and-view/markups";
import { setReplyDraft, useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { fullTime, shortTime, timeOf } from "@app/markuplist/comments/comments";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { focusNoteOnSheet, useIsFocusedOnSheet } from "@app/state/noteFocus";
import { showRightPanel } from "@app/state/sidePanels";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useEffect, useState } from "react";
import { CommentText } from "./CommentText";
import { ReplyBox } from "./ReplyBox";
import { commentRuns, replyRuns, storeComment } from "./storedComments";
import { TextEditor } from "./TextEditor";

interface NoteBoxProps {
  readonly record: MarkupRow;
  /** It has found its place. */
  readonly shown: boolean;
}

/** A note beside its mark on the sheet: read, written and answered there. */
export function NoteBox({ record, shown }: NoteBoxProps) {
  const { id, author, created, locked, notMine, contents, replies } = record;
  const [isEditing, setIsEditing] = useState(false);
  const { key: keyOf } = useShortcutHints();
  const draft = useCommentPanelStore(({ drafts }) => drafts[id] ?? "");
  const richDraft = useCommentPanelStore(({ richDrafts }) => richDrafts[id]);
  const canEdit = !isFixed(record);
  const time = timeOf(created);
  // Taken once per render, so the note and its replies are all measured from the same moment.
  const now = Date.now();

  // A request that comes before the box has found its place is left standing until it has.
  const isAsked = useIsFocusedOnSheet(id) && shown;
  // Kept apart from isEditing, because an empty note shows its editor unasked and must not pull
  // the focus to itself.
  const [takesFocus, setTakesFocus] = useState(false);
  useEffect(() => {
    if (!isAsked) return;
    // The request is used up before the check below. Otherwise one for a note that can't be edited
    // would stay and take effect later, when the markup is unlocked.
    focusNoteOnSheet(null);
    if (!canEdit) return;
    setTakesFocus(true);
    setIsEditing(true);
  }, [isAsked, canEdit]);

  const edit = () => {
    if (!canEdit) return;
    setTakesFocus(true);
    setIsEditing(true);
  };
  // An empty note that may be changed goes straight to the editor, as there is no text to click.
  // One that may not be changed shows the disabled button, even when empty.
  const showsEditor = canEdit && (isEditing || contents === "");
  return (
    <section className="note-box" aria-label="Note" data-about={id}>
      <header>
        <b className="cut">{author || "Unknown"}</b>
        <span className="quiet fill" title={fullTime(time)}>
          {shortTime(time, now)}
        </span>
        <BarButton small icon="notes" label="Open in comments" onClick={() => showRightPanel("notes")} />
        {!notMine && (
          <>
            <BarButton small icon="palette" label="Style" onClick={() => runCommand("style")} />
            <BarButton
              small
              icon={locked ? "unlock" : "lock"}
              label={locked ? "Unlock" : "Lock"}
              onClick={() => updateSelectedMarkups({ locked: !locked })}
            />
            <BarButton
              small
              icon="trash"
              label="Delete"
              shortcut={keyOf("delete")}
              disabled={locked}
              onClick={deleteSelection}
            />
          </>
        )}
      </header>
      {showsEditor ? (
        <TextEditor
          // Another text that came from elsewhere; while one is typed here, that one counts.
          key={isEditing ? "typed" : contents}
          id={id}
          autoFocus={takesFocus}
          runs={commentRuns(record)}
          onStore={(runs) => storeComment(id, runs)}
          onEnd={() => {
            // Both go back together. An empty note keeps showing an editor after this, but under
            // another key and so as a new one; with takesFocus still set, it would take the focus
            // that was just given up.
            setIsEditing(false);
            setTakesFocus(false);
          }}
        />
      ) : (
        <button
          type="button"
          className="note-text"
          aria-label="Comment"
          title={canEdit ? "Edit" : undefined}
          disabled={!canEdit}
          onClick={edit}
          onKeyDown={(event) => event.key === "F2" && edit()}
        >
          <CommentText runs={commentRuns(record)} />
        </button>
      )}
      {replies.length > 0 && (
        <ul aria-label="Replies">
          {replies.map((reply) => (
            <li key={reply.id}>
              <b>{reply.author || "Unknown"}</b>{" "}
              <span className="quiet" title={fullTime(timeOf(reply.date))}>
                {shortTime(timeOf(reply.date), now)}
              </span>
              <p>
                <CommentText runs={replyRuns(reply)} />
              </p>
            </li>
          ))}
        </ul>
      )}
      {(contents !== "" || replies.length > 0) && (
        <ReplyBox
          key={id}
          markupId={id}
          draft={draft}
          runs={richDraft}
          setDraft={(text, runs) => setReplyDraft(id, text, runs)}
        />
      )}
    </section>
  );
}
