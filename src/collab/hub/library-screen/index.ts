export { AccountBrowser } from "./AccountBrowser";
export { KeptDrawings, OnThisComputer, OpenDrawings } from "./DrawingLists";
export { LibraryScreen } from "./LibraryScreen";
