/** What the comments ask of live sessions. */
export { markAllRead, markRead, shareStatus, useUnreadIds } from "@app/collab/session/client/forPanels";
