import { keptFlag } from "@app/model/keptSetting";
import type { MarkupRow } from "@app/model/markupRow";
import { DEFAULT_AUTHOR } from "@app/state/authorName";
import type { RedactMarkup } from "@quorvel/annotations/model/markupRecord";

export const MAX_NAME_LENGTH = 80;
/** Clocks of the markups and of the page may differ a little. */
const LEEWAY_MS = 1000;

const pageLoadTime = Date.now();

/** Empty for a name that says nothing. */
export function cleanAuthorName(typed: string): string {
  const name = typed.replace(/\s+/g, " ").trim().slice(0, MAX_NAME_LENGTH).trimEnd();
  return name === DEFAULT_AUTHOR ? "" : name;
}

function isUnnamed(author: string | null, created: number, since = pageLoadTime): boolean {
  return author === DEFAULT_AUTHOR && created >= since - LEEWAY_MS;
}

/** The markups that this person made since the page was loaded, under no name of their own. */
export function unnamedMarkupIds(
  markups: readonly Pick<MarkupRow, "id" | "author" | "created">[],
  since = pageLoadTime,
): readonly string[] {
  return markups.filter(({ author, created }) => isUnnamed(author, Date.parse(created), since)).map(({ id }) => id);
}

/** As `unnamedMarkupIds`, of redaction marks, which stand in no list of markups. */
export function unnamedMarkIds(marks: readonly RedactMarkup[]): readonly string[] {
  return marks.filter(({ author, createdAt }) => isUnnamed(author, createdAt ?? 0)).map(({ id }) => id);
}

const answers = new WeakMap<readonly MarkupRow[], boolean>();

/** Whether there are any. Everything that changes in the application asks it of the same thousands again. */
export function hasUnnamedMarkups(markups: readonly MarkupRow[]): boolean {
  const answer = answers.get(markups) ?? unnamedMarkupIds(markups).length > 0;
  answers.set(markups, answer);
  return answer;
}

/** Whether the person was asked for their name already. */
export const nameWasAsked = keptFlag("quorvel-markup.nameAsked");
