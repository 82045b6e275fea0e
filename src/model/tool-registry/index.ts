// The drawings behind the icon names are in ./icons, which brings in the component framework.
export * from "./controlsSymbols";
export type { DialogIconName, IconName } from "./icons";
export * from "./styleChoices";
export * from "./styleProperties";
export * from "./tools";
