export { PanelHead, Section } from "./Panel";
