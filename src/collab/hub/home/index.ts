export { readListsAhead } from "../shared/listsAhead";
export { HubDialogs } from "./HubDialogs";
export { HubRoot } from "./HubRoot";
export { fetchSessionViews } from "./sessionViews";
