// The panel stands in ./ProfilesPanel: the menus need only the book.
export { installProfileColumns, switchProfile, useLayoutModified, useProfiles } from "./profileStore";
