/*
 * Draws one comment as a row: a button with icon, title, value, text and author, and below it the
 * group members, status pills and thread where they apply. Expanding, picking and being unread are
 * decided by the list and come in as props, while a wish to rename comes from the shared
 * noteWishes store. While that wish holds for a markup that is not fixed, the title becomes a text
 * field and the button a plain block. Leaving the field ends the wish, which brings the button
 * back.
 */
import { markRead } from "@app/collab/session/client/forPanels";
import { useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { type CommentCard, commentCard, markupsOfComment, typeLabel } from "@app/markuplist/comments/comments";
import { reactionSummary } from "@app/markuplist/comments/reactionSummary";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { canMeanText } from "@app/model/shortcuts/shortcutKeys";
import { countText } from "@app/model/wording";
import { noteWishes, renameInPanel } from "@app/state/noteFocus";
import { useStore } from "@app/state/useStore";
import { useTyped } from "@app/state/useTyped";
import { classNames } from "@app/widgets/classNames";
import { Icon } from "@app/widgets/Icon";
import { type KeyboardEvent, memo, useEffect, useRef, useState } from "react";
import { CommentText } from "../editor/CommentText";
import { commentRuns } from "../editor/storedComments";
import { markupIcon } from "../markupIcon";
import { StatusPills } from "../StatusPills";
import { CommentThread } from "./CommentThread";

interface CommentRowProps {
  readonly row: MarkupRow;
  readonly number?: number;
  /**
   * False when the list is sorted by position; the page is then left out of the author's line.
   */
  readonly showsPage: boolean;
  /** It shows its thread. */
  readonly isExpanded: boolean;
  readonly isPicked: boolean;
  readonly isMulti: boolean;
  readonly isUnread: boolean;
  readonly now: number;
  readonly onToggle: (row: MarkupRow) => void;
}

/** One markup of the comments panel. */
export const CommentRow = memo(function CommentRow(props: CommentRowProps) {
  const { row, isExpanded, isPicked, isMulti, isUnread, onToggle } = props;
  const card = commentCard(row, props.now);
  const isRenameAsked = useStore(noteWishes, ({ renamed }) => renamed === row.id);
  // Being asked is not enough: a fixed row keeps its title, and the effect below takes the wish
  // back.
  const isRenamed = isRenameAsked && !isFixed(row);
  const { id, kind, page } = row;
  // The wish must not come true later, when the markup is unlocked.
  useEffect(() => {
    if (isRenameAsked && !isRenamed) renameInPanel(null);
  }, [isRenameAsked, isRenamed]);
  useEffect(() => {
    // Runs when the row is opened, and again if something new arrives while it is open.
    if (isExpanded && isUnread) markRead(markupsOfComment(row));
  }, [isExpanded, isUnread, row]);

  const type = typeLabel(kind);
  // Avoids saying the type twice: a title "Cloud" on a cloud stays "Cloud", while "Door" becomes
  // "Door, Cloud".
  const what = card.title === type ? type : `${card.title}, ${type}`;
  // The spoken name of the button. The visible content is hidden from screen readers, so what is
  // not said here or in spokenContent goes unheard.
  const label = `${isUnread ? "Unread: " : ""}${what} on page ${page}, by ${card.author}`;
  // During a rename this stands in a div without a click handler, so that clicking into the name
  // field does not toggle the row.
  const content = <RowContent {...props} isRenamed={isRenamed} />;
  const onKeyDown = (event: KeyboardEvent) => {
    // F2 does the same as a double click on the title. On a fixed row the key is left to others.
    if (event.key !== "F2" || isFixed(row)) return;
    event.preventDefault();
    renameInPanel(id);
  };
  return (
    <li
      className={classNames("comment", isMulti && isPicked && "picked")}
      data-comment={id}
      aria-current={isExpanded || undefined}
    >
      {isRenamed ? (
        <div className="comment-main">{content}</div>
      ) : (
        <button
          type="button"
          className="comment-main"
          aria-pressed={isMulti ? isPicked : undefined}
          aria-expanded={isMulti ? undefined : isExpanded}
          aria-description={spokenContent(card)}
          onClick={() => onToggle(row)}
          onKeyDown={onKeyDown}
        >
          <span className="unseen">{label}</span>
          <span className="comment-content" aria-hidden="true">
            {content}
          </span>
        </button>
      )}
      {isExpanded && <Members row={row} />}
      {!isMulti && <StatusPills row={row} />}
      {isExpanded && <CommentThread row={row} now={props.now} />}
    </li>
  );
});

/** What others see in the row: its value, its words, and whether anybody answered. */
function spokenContent({ value, text, replies }: CommentCard): string {
  // Empty parts drop out: no value, the text "Check" and 2 replies give "Check. 2 replies".
  return [value, text, replies > 0 && repliesText(replies)].filter(Boolean).join(". ");
}

const repliesText = (count: number) => (count === 1 ? "1 reply" : `${count} replies`);

function RowContent({
  row,
  number,
  showsPage,
  isExpanded,
  isPicked,
  isMulti,
  isUnread,
  now,
  isRenamed,
}: CommentRowProps & { readonly isRenamed: boolean }) {
  const card = commentCard(row, now);
  // A draft of nothing but spaces does not count. The selector gives a yes or no instead of the
  // text, so its result stays the same while somebody types on.
  const hasDraft = useCommentPanelStore(({ drafts }) => (drafts[row.id] ?? "").trim() !== "");
  const hidesReactions = useCommentPanelStore(({ filter }) => filter.hideReactions);
  // An expanded row shows its reactions in the thread, so the summary would only repeat them.
  const reactions = isExpanded || hidesReactions ? null : reactionSummary(row);
  // The members do not include the row itself, hence the + 1 in the label: 2 members make a "Group
  // of 3".
  const members = row.props?.members?.length ?? 0;
  return (
    <>
      <span className="kind" title={typeLabel(row.kind)}>
        {isMulti && <input type="checkbox" checked={isPicked} readOnly tabIndex={-1} aria-hidden="true" />}
        <Icon name={markupIcon(row.kind)} colour={row.color} />
      </span>
      <span className="title">
        {isUnread && <i className="unread" title="New to you" />}
        {number !== undefined && <span className="quiet">#{number}</span>}
        {isRenamed ? (
          <NameField row={row} title={card.title} />
        ) : (
          <b className="cut" title={isFixed(row) ? undefined : "Double click to rename"}>
            {card.title}
          </b>
        )}
      </span>
      <span className="value">{card.value}</span>
      {card.text && (
        <span className="text" data-whole={isExpanded || undefined}>
          {row.rich ? <CommentText runs={commentRuns(row)} /> : isExpanded ? row.contents : card.text}
        </span>
      )}
      <span className="by">
        <span className="cut" title={card.whenFull}>
          <bdi>{card.author}</bdi>, {card.when}
          {showsPage && `, page ${row.page}`}
        </span>
        {hasDraft && !isExpanded && <i title="Reply not sent">Draft</i>}
        {row.layerHidden && <Mark icon="eyeOff" label="Hidden by a layer" />}
        {row.fromRevit && <i title="Drawn in Revit and sent by the Quorvel Revit add-in">From Revit</i>}
        {row.locked && <Mark icon="lock" label="Locked" />}
        {members > 0 &&
          row.kind !== "count" &&
          (row.props?.cloudPlus ? (
            <i>Cloud+</i>
          ) : (
            <Mark icon="group" label={`Group of ${members + 1}`} text={members + 1} />
          ))}
        {reactions && (
          <span title={countText(reactions.total, "reaction")}>
            {reactions.top} {reactions.total}
          </span>
        )}
        {card.replies > 0 && <Mark icon="reply" label={repliesText(card.replies)} text={card.replies} />}
      </span>
    </>
  );
}

interface MarkProps {
  readonly icon: Parameters<typeof Icon>[0]["name"];
  readonly label: string;
  readonly text?: number;
}

/**
 * The icon and the short text are for the eye; the full label is in the tooltip and in a part that
 * only screen readers get. Without text, just the icon is seen.
 */
function Mark({ icon, label, text }: MarkProps) {
  return (
    <span className="mark" title={label}>
      <Icon name={icon} size={12} />
      <span aria-hidden="true">{text}</span>
      <span className="unseen">{label}</span>
    </span>
  );
}

const MAX_NAME = 120;

/** The markup's name while it is typed. It counts once the field is left. */
function NameField({ row, title }: { readonly row: MarkupRow; readonly title: string }) {
  // A markup without a subject starts with the title shown in its row, so the field does not open
  // empty.
  const before = row.subject || title;
  const [name, setName] = useState(before);
  // Leaving with Enter or Escape removes the field, which may still send a blur. Without this
  // flag, that blur would keep a name that Escape has just dropped. It is a ref because it must
  // hold at once, before the next drawing.
  const isOver = useRef(false);
  // Works on trimmed text, here and in onChange, so a space added at the end leaves the name equal
  // to the stored one.
  const typed = useTyped({
    id: row.id,
    stored: before.trim(),
    edit: (subject: string) => ({ subject }),
  });
  // The one way out of the field, for blur, Enter and Escape. Only the first call counts; it keeps
  // or drops the typed name and then clears the wish, which puts the title back.
  const end = (isKept: boolean) => {
    if (isOver.current) return;
    isOver.current = true;
    if (isKept) typed.keep();
    else typed.drop();
    renameInPanel(null);
  };
  return (
    <input
      className="input small"
      aria-label="Markup name"
      value={name}
      maxLength={MAX_NAME}
      // biome-ignore lint/a11y/noAutofocus: the person has asked to type here
      autoFocus
      onFocus={(event) => event.target.select()}
      onChange={(event) => {
        // The field holds the text exactly as typed. Showing the trimmed name would swallow the
        // space between two words as it is typed.
        setName(event.target.value);
        typed.change(event.target.value.trim());
      }}
      onBlur={() => end(true)}
      onKeyDown={(event) => {
        // Keeps letters and the like from reaching key handlers further up, where they could act
        // as shortcuts.
        if (canMeanText(event)) event.stopPropagation();
        // While an input method is composing, Enter and Escape belong to it: Enter accepts the
        // suggested word and must not end the rename. This has to come before the two checks
        // below.
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") end(true);
        if (event.key === "Escape") end(false);
      }}
    />
  );
}

/** The other markups of its group. The cloud of a text is one with it, unless somebody wrote something about the cloud. */
function Members({ row }: { readonly row: MarkupRow }) {
  const { members: all = [], cloudPlus } = row.props ?? {};
  // Contents of nothing but spaces do not count as written. If no member is left, the list is not
  // drawn at all.
  const members = cloudPlus ? all.filter(({ contents }) => contents.trim()) : all;
  if (members.length === 0) return null;
  return (
    <ul className="members" aria-label={`Grouped with ${members.length}`}>
      {members.map(({ id, kind, subject, contents }) => (
        <li key={id}>
          <Icon name={markupIcon(kind as MarkupRow["kind"])} />
          <span>
            {subject || typeLabel(kind)} <span className="quiet">{contents}</span>
          </span>
        </li>
      ))}
    </ul>
  );
}
