export { HelpHost } from "./HelpPanel";
