import type { Annotation, NoteMarkup } from "../markupRecord";
import { type MarkupOrigin, makeReply } from "../operations/createAndUpdate";

/** Thumbs up, red heart, tears of joy, open mouth, crying face, party popper: in the order in which they are offered. */
export const REACTION_EMOJI = [
  "\u{1f44d}",
  "\u2764\ufe0f",
  "\u{1f602}",
  "\u{1f62e}",
  "\u{1f622}",
  "\u{1f389}",
] as const;

export type ReactionEmoji = (typeof REACTION_EMOJI)[number];

export interface Reaction {
  readonly emoji: string;
  readonly author: string;
}

export interface ReactionGroup {
  readonly emoji: ReactionEmoji;
  readonly count: number;
  /** The first authors, each once. */
  readonly authors: readonly string[];
}

const MAX_REACTIONS = 20_000;
const MAX_AUTHORS = 20;

function isReactionEmoji(text: string): text is ReactionEmoji {
  return REACTION_EMOJI.some((emoji) => emoji === text);
}

/** Reactions are notes that answer a markup with one emoji. */
export function isReaction(markup: Annotation): markup is NoteMarkup {
  return (
    markup.type === "text" &&
    markup.inReplyTo !== null &&
    markup.replyType !== "group" &&
    markup.stateModel === "Marked" &&
    markup.state === "Marked" &&
    isReactionEmoji(markup.contents.trim())
  );
}

export function addReaction(
  markup: Annotation,
  emoji: string,
  author: string | null,
  options?: MarkupOrigin,
): NoteMarkup {
  if (!isReactionEmoji(emoji)) throw new Error("not a reaction emoji");
  return makeReply(markup, { contents: emoji, state: "Marked", author }, options);
}

/** The reactions to one markup by emoji, in the order of `REACTION_EMOJI`. */
export function groupReactions(reactions: readonly Reaction[]): ReactionGroup[] {
  const counted = reactions.slice(0, MAX_REACTIONS);
  return REACTION_EMOJI.flatMap((emoji) => {
    const authors = counted.filter((reaction) => reaction.emoji === emoji).map(({ author }) => author);
    if (authors.length === 0) return [];
    return [{ emoji, count: authors.length, authors: [...new Set(authors)].slice(0, MAX_AUTHORS) }];
  });
}
