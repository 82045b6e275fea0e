export * from "./colours";
export * from "./prefs";
export * from "./themeFile";
export * from "./themeName";
