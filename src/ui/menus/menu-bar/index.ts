export { AppMenuBar } from "./AppMenuBar";
export { AppMenuRow } from "./AppMenuRow";
export { tidyMenu } from "./appMenus";
export { dialogLayer } from "./dialogLayer";
export type { AppMenu, MenuBarRow, MenuEntry } from "./menuEntry";
export { useAppMenus } from "./useAppMenus";
