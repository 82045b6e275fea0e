export { CountRegionsPopup } from "./CountRegionsPopup";
