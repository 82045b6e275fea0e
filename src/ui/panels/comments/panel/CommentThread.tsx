/*
 * Draws the conversation below an expanded comment: the editor of its text, the replies, the
 * reactions, the box for an answer and the menu of actions. Unsent answers are kept in the comment
 * panel store under the markup's id, so they outlast the closing of the row, while editing and
 * folding are local and end with it. Changes go out through commands and storeComment, and the new
 * state comes back in the row. Replies count as read once somebody clicks on them or starts to
 * type an answer.
 */
import { markRead, useUnreadIds } from "@app/collab/session/client/forPanels";
import {
  deleteReplyCommand,
  deleteSelection,
  duplicateSelection,
  toggleMarkupReaction,
  updateSelectedMarkups,
} from "@app/commands/markup-and-view/markups";
import { setReplyDraft, useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { fullTime, shortTime, timeOf } from "@app/markuplist/comments/comments";
import { isFixed, type MarkupReply, type MarkupRow } from "@app/model/markupRow";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { sessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { focusNoteInPanel, useIsFocusedInPanel } from "@app/state/noteFocus";
import { useStore } from "@app/state/useStore";
import { runCommand } from "@app/ui/menus/commands/runCommand";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Icon } from "@app/widgets/Icon";
import type { MenuRow } from "@app/widgets/menu/Menu";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Popup } from "@app/widgets/popup/Popup";
import {
  groupReactions,
  REACTION_EMOJI,
  type ReactionEmoji,
} from "@quorvel/annotations/model/moves-and-reactions/reactions";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { mayEditByAuthor } from "@quorvel/tools/selection/markupSelection";
import { useEffect, useRef, useState } from "react";
import { CommentText } from "../editor/CommentText";
import { ReplyBox } from "../editor/ReplyBox";
import { commentRuns, replyRuns, storeComment } from "../editor/storedComments";
import { TextEditor } from "../editor/TextEditor";
import { CommentDetails } from "./CommentDetails";

/** What people say about a markup, below its row. */
export function CommentThread({ row, now }: { readonly row: MarkupRow; readonly now: number }) {
  const { id, locked, notMine, contents } = row;
  const [isEditing, setIsEditing] = useState(false);
  const [showsDetails, setShowsDetails] = useState(false);
  // The plain text and the formatted runs of the unsent answer lie side by side in the store and
  // are set together by setReplyDraft. There may be no runs yet.
  const draft = useCommentPanelStore(({ drafts }) => drafts[id] ?? "");
  const richDraft = useCommentPanelStore(({ richDrafts }) => richDrafts[id]);
  const hidesReactions = useCommentPanelStore(({ filter }) => filter.hideReactions);
  const unread = useUnreadIds();
  const { key: keyOf } = useShortcutHints();
  // For these kinds the contents are the text on the sheet itself, so the wording says "text"
  // rather than "comment".
  const isText = row.kind === "freeText" || row.kind === "callout";
  const canEdit = !isFixed(row);

  const isAsked = useIsFocusedInPanel(id);
  // Another part of the app can ask to write in this comment. The wish is cleared first, even if
  // the markup cannot be edited; left standing, it would open the editor later, once editing is
  // possible.
  useEffect(() => {
    if (!isAsked) return;
    focusNoteInPanel(null);
    if (canEdit) setIsEditing(true);
  }, [isAsked, canEdit]);

  // Called while an answer is typed, so it must be cheap to repeat: with nothing unread it sends
  // nothing.
  const readReplies = () => {
    const ids = row.replies.map((reply) => reply.id).filter((reply) => unread.includes(reply));
    if (ids.length > 0) markRead(ids);
  };
  const noun = isText ? "text" : "comment";
  // Offered only if there is something to edit; an empty comment has the "Add" link above the
  // replies instead. While the editor is open the entry is greyed out.
  const edits: readonly MenuRow[] =
    contents && !notMine ? [{ id: "edit", label: `Edit ${noun}`, icon: "rename", disabled: locked || isEditing }] : [];
  // "Lock" stays enabled on a locked markup, or it could not be unlocked from here. For a markup
  // that is not the person's own, this list and the removal are empty, which leaves "Details".
  const own: readonly MenuRow[] = notMine
    ? []
    : [
        { id: "lock", label: locked ? "Unlock" : "Lock", icon: locked ? "unlock" : "lock" },
        { id: "style", label: "Style", icon: "palette" },
        { id: "duplicate", label: "Duplicate", icon: "copy", hint: keyOf("duplicate"), disabled: locked },
      ];
  const removal: readonly MenuRow[] = notMine
    ? []
    : [
        "separator",
        { id: "delete", label: "Delete", icon: "trash", hint: keyOf("delete"), danger: true, disabled: locked },
      ];
  // The keys match the ids of the menu rows; an id without an entry does nothing. Lock, duplicate
  // and delete act on the selection and not on this row's id. That fits because the list expands a
  // row only when it is the single picked comment, so showing a thread in another situation would
  // make them change other markups.
  const actions: { readonly [action: string]: () => void } = {
    edit: () => setIsEditing(true),
    lock: () => updateSelectedMarkups({ locked: !locked }),
    style: () => runCommand("style"),
    duplicate: duplicateSelection,
    details: () => setShowsDetails(!showsDetails),
    delete: deleteSelection,
  };
  return (
    <div className="thread" data-about={id}>
      {isEditing && (
        <TextEditor
          key={id}
          id={id}
          label={isText ? "Text" : undefined}
          runs={commentRuns(row)}
          onStore={(runs) => storeComment(id, runs)}
          onEnd={() => setIsEditing(false)}
        />
      )}
      {!isEditing && !contents && canEdit && (
        <Button kind="link" onClick={() => setIsEditing(true)}>
          Add {noun}
        </Button>
      )}
      <Replies row={row} now={now} unread={unread} />
      {!hidesReactions && <Reactions row={row} />}
      <ReplyBox
        key={`reply ${id}`}
        markupId={id}
        draft={draft}
        runs={richDraft}
        setDraft={(text, runs) => setReplyDraft(id, text, runs)}
        onTyping={readReplies}
      >
        <MenuButton
          icon="more"
          label="More"
          rows={[...edits, ...own, { id: "details", label: "Details", checked: showsDetails }, ...removal]}
          onPick={(action) => actions[action]?.()}
        />
      </ReplyBox>
      {showsDetails && <CommentDetails row={row} now={now} />}
    </div>
  );
}

/**
 * Up to this many replies are shown in full. Beyond it only the last LAST_SHOWN are, behind a link
 * to the earlier ones.
 */
const MOST_SHOWN = 4;
const LAST_SHOWN = 3;

interface RepliesProps {
  readonly row: MarkupRow;
  readonly now: number;
  readonly unread: readonly string[];
}

function Replies({ row: { replies, locked }, now, unread }: RepliesProps) {
  const [showsAll, setShowsAll] = useState(false);
  // The number of replies left out at the start, used both for the link and for the slice. 4
  // replies give 0; 5 give 5 - 3 = 2, so the last three stay visible. Once opened, the list stays
  // open as long as the thread is there.
  const earlier = showsAll || replies.length <= MOST_SHOWN ? 0 : replies.length - LAST_SHOWN;
  return (
    <>
      {earlier > 0 && (
        <Button kind="link" onClick={() => setShowsAll(true)}>
          View {earlier} earlier {earlier === 1 ? "reply" : "replies"}
        </Button>
      )}
      {replies.slice(earlier).map((reply) => (
        <Reply key={reply.id} reply={reply} now={now} isUnread={unread.includes(reply.id)} isLocked={locked} />
      ))}
    </>
  );
}

interface ReplyProps {
  readonly reply: MarkupReply;
  readonly now: number;
  readonly isUnread: boolean;
  /**
   * The lock of the markup, which holds for its replies, too.
   */
  readonly isLocked: boolean;
}

function Reply({ reply, now, isUnread, isLocked }: ReplyProps) {
  const [isEditing, setIsEditing] = useState(false);
  const user = useAppStore((state) => state.author);
  // Undefined when no session is in front, which mayEditByAuthor gets as it is.
  const admin = useStore(sessionPermissions, ({ inFront }) => inFront?.fullControl);
  // A lock rules out editing for everybody, before the author or full control is looked at.
  const canEdit = !isLocked && mayEditByAuthor(reply, { user, admin });
  const time = timeOf(reply.date);
  // A text of nothing but spaces is not stored, so the reply keeps its former words. Taking a
  // reply away is left to the delete button.
  const store = (runs: readonly RichTextRun[]) => {
    if (runs.some(({ text }) => text.trim() !== "")) storeComment(reply.id, runs);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: looking at it is enough to have read it
    // biome-ignore lint/a11y/useKeyWithClickEvents: typing an answer marks it read, too
    <div className="reply" onClick={() => isUnread && markRead([reply.id])}>
      <p className="reply-head">
        {isUnread && <i className="unread" title="New to you" />}
        <b>{reply.author || "Unknown"}</b> <span title={fullTime(time)}>{shortTime(time, now)}</span>
        {canEdit && (
          // Its button stays, so that it has the focus again once the text is written.
          <span className="actions" hidden={isEditing}>
            <BarButton small icon="rename" label="Edit reply" help="Edit" onClick={() => setIsEditing(true)} />
            <BarButton
              small
              icon="trash"
              label="Delete reply"
              help="Delete"
              onClick={() => deleteReplyCommand(reply.id)}
            />
          </span>
        )}
      </p>
      {isEditing ? (
        <TextEditor
          id={reply.id}
          label="Reply text"
          runs={replyRuns(reply)}
          onStore={store}
          onEnd={() => setIsEditing(false)}
        />
      ) : (
        <p className="reply-text">
          <CommentText runs={replyRuns(reply)} />
        </p>
      )}
    </div>
  );
}

/**
 * The type asks for a name for each ReactionEmoji, so an emoji added there without a name here
 * does not compile. The names serve as tooltips and as spoken labels, since the emoji alone may be
 * read out differently.
 */
const REACTION_NAMES: { readonly [emoji in ReactionEmoji]: string } = {
  "\u{1f44d}": "Thumbs up",
  "\u2764\ufe0f": "Heart",
  "\u{1f602}": "Laugh",
  "\u{1f62e}": "Surprised",
  "\u{1f622}": "Sad",
  "\u{1f389}": "Celebrate",
};

/**
 * Shows one chip per emoji in use, pressed if the current author is among those who gave it, and a
 * button that opens the choice of emoji. A row without reactions counts as having an empty list.
 */
function Reactions({ row: { id, reactions = [], locked } }: { readonly row: MarkupRow }) {
  const author = useAppStore((state) => state.author);
  const [isOpen, setIsOpen] = useState(false);
  const opener = useRef<HTMLButtonElement>(null);
  const groups = groupReactions(reactions);
  // A locked markup without reactions would leave an empty group. With reactions it still shows
  // the chips, disabled, and no button to add more.
  if (groups.length === 0 && locked) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
    <div className="reactions" role="group" aria-label="Reactions">
      {groups.map(({ emoji, count, authors }) => (
        <button
          key={emoji}
          type="button"
          className="chip"
          title={`${REACTION_NAMES[emoji]}: ${authors.join(", ")}`}
          aria-label={`${REACTION_NAMES[emoji]} ${count}`}
          aria-pressed={reactions.some((reaction) => reaction.emoji === emoji && reaction.author === author)}
          disabled={locked}
          onClick={() => toggleMarkupReaction(id, emoji)}
        >
          {emoji} {count}
        </button>
      ))}
      {!locked && (
        <button
          ref={opener}
          type="button"
          className="tbtn small"
          title="Add reaction"
          aria-label="Add reaction"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          <Icon name="addReaction" size={14} />
        </button>
      )}
      {isOpen && (
        <Popup anchor={opener} label="Reactions" role="menu" onClose={() => setIsOpen(false)} className="reaction-menu">
          {REACTION_EMOJI.map((emoji) => (
            <button
              key={emoji}
              type="button"
              role="menuitem"
              className="tbtn"
              title={REACTION_NAMES[emoji]}
              aria-label={REACTION_NAMES[emoji]}
              onClick={() => {
                // A pick closes the menu and then goes through the same toggle as a click on a
                // chip.
                setIsOpen(false);
                toggleMarkupReaction(id, emoji);
              }}
            >
              {emoji}
            </button>
          ))}
        </Popup>
      )}
    </div>
  );
}
