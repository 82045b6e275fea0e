/** What the comments show of a live session. It is quiet until sessions are built; whoever builds them hands it on here. */

const NONE: readonly string[] = [];

/** The markups and replies that are new to this person. */
export const useUnreadIds: () => readonly string[] = () => NONE;
export const markRead: (ids: readonly string[]) => void = () => {};
export const markAllRead: () => void = () => {};
