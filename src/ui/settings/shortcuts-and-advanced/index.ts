export { AdvancedSettings } from "./AdvancedSettings";
export { ShortcutEditor } from "./ShortcutEditor";
