export { placeBesideAnchor } from "./placeBesideAnchor";
export { Stage } from "./Stage";
