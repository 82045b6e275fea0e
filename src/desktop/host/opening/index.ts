export { fileOnShell } from "./fileOnShell";
export { openFromShell } from "./openFromShell";
export { desktopStateReport, followState, reportState } from "./stateReports";
