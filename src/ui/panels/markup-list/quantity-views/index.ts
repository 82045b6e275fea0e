export { CountRegionsPopup } from "./CountRegionsPopup";
export { SpacesPopup } from "./SpacesPopup";
export { ZoneTotals } from "./ZoneTotals";
