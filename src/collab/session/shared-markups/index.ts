export { applyRemoteMarkups, REMOTE_CHANGE, readAhead, reviewsIn, type SheetsOfSession } from "./applyRemoteMarkups";
export { LiveSessionState } from "./LiveSessionState";
export { collectLocalMarkups, payloadOf } from "./localMarkups";
export type { RemoteChange } from "./RemoteNews";
export type { SessionFacts } from "./sessionFacts";
export { statusOpsSince } from "./statusChanges";
export type { KeptChange } from "./unansweredChange";
