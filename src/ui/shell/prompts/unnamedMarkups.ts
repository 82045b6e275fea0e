import { keptFlag } from "@app/model/keptSetting";
import type { MarkupRow } from "@app/model/markupRow";
import { namedLate } from "@app/model/stamps/dynamicStamp";
import { DEFAULT_AUTHOR } from "@app/state/authorName";
import { noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, RedactMarkup } from "@quorvel/annotations/model/markupRecord";
import { readStatusHistory, type StatusChange, storedHistory } from "@quorvel/annotations/model/reviewData";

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

/** All that the person drew in a drawing: also members of groups and answers, which have no rows of their own. */
export function unnamedIn({ store }: Drawing): readonly Annotation[] {
  return store.all().filter(({ author, createdAt }) => isUnnamed(author, createdAt ?? 0));
}

/** Puts the name onto what the person drew and decided in a drawing that isn't in front. */
export function nameMarkupsIn(drawing: Drawing, author: string): void {
  const markups = unnamedIn(drawing);
  drawing.store.put(
    markups.map((markup) => ({ ...markup, ...namedLate(markup, author) })),
    NAMING,
  );
  const areDecisionsNamed = nameDecisionsIn(drawing, author);
  if (markups.length > 0 || areDecisionsNamed) noteChange(drawing); // nobody follows it
}

/** Puts the name onto what the person decided, also about markups of others; true when there was any. */
export function nameDecisionsIn({ store }: Drawing, author: string): boolean {
  const decided = store.all().flatMap((markup): Annotation[] => {
    const history = readStatusHistory(markup.data[MARKUP_DATA_KEYS.history]);
    const isOwn = (change: StatusChange) => isUnnamed(change.author, Date.parse(change.date));
    if (!history.some(isOwn)) return [];
    const named = storedHistory(history.map((change) => (isOwn(change) ? { ...change, author } : change)));
    return [{ ...markup, data: { ...markup.data, [MARKUP_DATA_KEYS.history]: named } }];
  });
  store.put(decided, NAMING);
  return decided.length > 0;
}

const NAMING = { source: "style", keepDates: true } as const;

const answers = new WeakMap<readonly MarkupRow[], boolean>();

/** Whether there are any. Everything that changes in the application asks it of the same thousands again. */
export function hasUnnamedMarkups(markups: readonly MarkupRow[]): boolean {
  const answer = answers.get(markups) ?? unnamedMarkupIds(markups).length > 0;
  answers.set(markups, answer);
  return answer;
}

/** Whether the person was asked for their name already. */
export const nameWasAsked = keptFlag("quorvel-markup.nameAsked");
