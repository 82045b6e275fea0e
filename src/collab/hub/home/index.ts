export { HubRoot } from "./HubRoot";
export { fetchSessionViews } from "./sessionViews";
