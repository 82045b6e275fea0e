export { HubDialogs } from "./HubDialogs";
export { HubRoot } from "./HubRoot";
