export { homeReading } from "../shared/homeLists";
export { HubDialogs } from "./HubDialogs";
export { HubRoot } from "./HubRoot";
export { fetchSessionViews } from "./sessionViews";
