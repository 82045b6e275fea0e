// For the hub, which fetches them when they are first shown. The dock and the chip of the frame stand in files of their own.
export { joinByCode, joinSession } from "./joinSession";
export { SessionsScreen } from "./SessionsScreen";
export { sessionDialogs } from "./sessionDialogs";
export { allUnsent } from "./UnsentChanges";
