export { BookmarksPanel } from "./BookmarksPanel";
