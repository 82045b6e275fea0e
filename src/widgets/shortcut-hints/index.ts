export { type ShortcutHints, shortcutHints, useShortcutHints } from "./useShortcutHints";
