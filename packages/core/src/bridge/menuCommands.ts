/** The commands that the native menu sends to the page. */
export const MENU_COMMANDS = [
  "open",
  "save",
  "saveAs",
  "exportXfdf",
  "closeTab",
  "nextTab",
  "prevTab",
  "undo",
  "redo",
  "zoomIn",
  "zoomOut",
  "fitPage",
  "fitWidth",
  "search",
  "readMode",
  "shortcuts",
  "settings",
] as const;
export type MenuCommand = (typeof MENU_COMMANDS)[number];

/** What the page may ask of the shell itself. */
export const SHELL_ACTIONS = [
  "quit",
  "about",
  "checkForUpdates",
  "devTools",
  "reload",
  "clearRecent",
  "bringToFront",
] as const;
export type ShellAction = (typeof SHELL_ACTIONS)[number];
