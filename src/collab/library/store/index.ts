export { findFile } from "./findFile";
export { openFromLibrary } from "./openingDrawings";
export { openLibrary } from "./openLibrary";
