/** What the comments ask of live sessions and of spelling. There are neither: the answers say that nothing is new or wrong. */

const NONE: readonly string[] = [];

/** The markups and replies that are new to this person. */
export const useUnreadIds: () => readonly string[] = () => NONE;
export const markRead: (ids: readonly string[]) => void = () => {};
export const markAllRead: () => void = () => {};

/** Marks misspelt words in a field that is typed in. The answer ends that. */
export const attachSpelling: (field: HTMLElement) => () => void = () => () => {};
