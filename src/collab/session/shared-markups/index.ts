export { applyRemoteMarkups, readAhead, reviewsIn, type SheetsOfSession } from "./applyRemoteMarkups";
export { LiveSessionState, type SessionHooks } from "./LiveSessionState";
export { collectLocalMarkups, payloadOf } from "./localMarkups";
export type { RemoteChange } from "./RemoteNews";
export type { LocalMarkup, SheetFacts } from "./SharedDocument";
export type { SessionFacts } from "./sessionFacts";
export { type StatusChoice, statusOpsSince } from "./statusChanges";
export type { KeptChange } from "./unansweredChange";
