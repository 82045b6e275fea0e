export { openPageActionsDialog } from "./pageActionsState";
