export * from "./commands";
export * from "./keys";
export * from "./overrides";
export * from "./shortcutFile";
