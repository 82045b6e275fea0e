/** What the comments ask of live sessions. There are none: the answers say that nothing is new. */

const NONE: readonly string[] = [];

/** The markups and replies that are new to this person. */
export const useUnreadIds: () => readonly string[] = () => NONE;
export const markRead: (ids: readonly string[]) => void = () => {};
export const markAllRead: () => void = () => {};
