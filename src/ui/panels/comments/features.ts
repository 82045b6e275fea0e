/** What the comments ask of others. It is quiet until that is built; whoever builds it hands it on here. */

const NONE: readonly string[] = [];

// src/collab/session/client

/** The markups and replies that are new to this person. */
export const useUnreadIds: () => readonly string[] = () => NONE;
export const markRead: (ids: readonly string[]) => void = () => {};
export const markAllRead: () => void = () => {};

// src/spell

/** Marks misspelt words in a field that is typed in. The answer ends that. */
export const attachSpelling: (field: HTMLElement) => () => void = () => () => {};
