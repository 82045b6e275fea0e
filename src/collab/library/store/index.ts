export { library } from "./opened";
export { openFromLibrary } from "./openingDrawings";
export { openLibrary } from "./openLibrary";
