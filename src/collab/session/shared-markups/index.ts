export { applyRemoteMarkups, type SheetsOfSession } from "./applyRemoteMarkups";
export { LiveSessionState, type RemoteChange, type SessionHooks } from "./LiveSessionState";
export { collectLocalMarkups } from "./localMarkups";
export type { LocalMarkup, SheetFacts } from "./SharedDocument";
export type { SessionFacts } from "./sessionFacts";
export { type StatusChoice, statusOpsSince } from "./statusChanges";
export type { KeptChange } from "./unansweredChange";
