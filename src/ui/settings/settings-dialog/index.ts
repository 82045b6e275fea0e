// What the command search lists stands in ./searchIndex, which brings no views.
export { SettingsDialog } from "./SettingsDialog";
