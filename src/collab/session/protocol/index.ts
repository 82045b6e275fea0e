export type * from "./messages";
export { readServerMessage } from "./readMessage";
export { PERMISSIONS } from "./readRecords";
export type * from "./records";
export { type NewSession, type ReportFormat, type SessionPerson, SessionServerApi } from "./SessionServerApi";
export { endingText, refusalText } from "./texts";
