/*
 * Gathers the facts the menus are built from, such as theme, profiles, recent files and shortcut
 * hints, through hooks, and hands them to `appMenus` on each render.
 */
import { useRecentFiles } from "@app/state/recentFiles";
import { useTheme } from "@app/state/theme/useTheme";
import { useLayoutModified, useProfiles } from "@app/ui/settings/profiles/profileStore";
import { useCommandFacts } from "../commands/facts";
import { useShortcutHints } from "../commands/shortcuts";
import { appMenus } from "./appMenus";
import type { AppMenu } from "./menuEntry";

/** The File, Edit, View and Help menus as they are now. The command search reads them, too. */
export function useAppMenus(): readonly AppMenu[] {
  const facts = useCommandFacts();
  const theme = useTheme().prefs;
  const profiles = useProfiles();
  const isProfileChanged = useLayoutModified();
  const recent = useRecentFiles();
  const { key: keyOf } = useShortcutHints();
  const shell = window.quorvelDesktop;
  // Null in a plain browser window, which has no `quorvelDesktop`; the recent files go along only
  // with the desktop facts.
  const desktop = shell ? { dev: shell.info.dev, recent } : null;
  return appMenus({ ...facts, theme, profiles, isProfileChanged, desktop, keyOf });
}
