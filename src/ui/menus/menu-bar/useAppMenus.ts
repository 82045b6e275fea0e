import { useIsSetOpen } from "@app/commands/drawing-set/open-set/openSet";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useSessionAllows } from "@app/state/engine-access/useEngineAccess";
import { useRecentFiles } from "@app/state/recentFiles";
import { useTheme } from "@app/state/theme/useTheme";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { useShortcutHints } from "@app/widgets/useShortcutHints";
import { useLayoutModified, useProfiles } from "../../settings/profiles/profileStore";
import { appMenus, type BarActions } from "./appMenus";
import { useHasSelectedFields, useHideAll } from "./features";
import type { AppMenu } from "./menuEntry";

/** The File, Edit, View and Help menus as they are now. The command search reads them, too. */
export function useAppMenus(actions: BarActions): readonly AppMenu[] {
  const phase = useAppStore(({ doc }) => doc.phase);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const layout = useAppStore((state) => state.layout);
  const hasSelection = useAppStore(({ selection }) => selection.length > 0);
  const hasSelectedFields = useHasSelectedFields();
  const hidesMarkups = useHideAll();
  const mayCopy = useSessionAllows("saveCopy");
  const mayPrint = useSessionAllows("print");
  const isSetOpen = useIsSetOpen();
  const theme = useTheme().prefs;
  const profiles = useProfiles();
  const isProfileChanged = useLayoutModified();
  const recent = useRecentFiles();
  const { key: keyOf } = useShortcutHints();
  const shell = window.quorvelDesktop;
  const desktop = shell ? { dev: shell.info.dev, recent } : null;
  const isComparing = useIsComparing();
  const facts = {
    phase,
    isComparing,
    pageCount,
    layout,
    hasSelection,
    hasSelectedFields,
    hidesMarkups,
    mayCopy,
    mayPrint,
  };
  return appMenus({ ...facts, isSetOpen, theme, profiles, isProfileChanged, desktop, keyOf }, actions);
}
