/*
 * Carries a workspace layout from the screen into a plain value and back. Reading gathers it from
 * the app, viewer, page panel and theme stores; applying goes mostly through the setters of those
 * same parts. Nothing is kept here, so each read tells the state at the moment of the call.
 */
import { setNotesWide } from "@app/commands/markup-and-view/panels";
import { setPageLayout } from "@app/commands/markup-and-view/view";
import { chooseRibbonTab } from "@app/commands/tool-choice/chooseTool";
import { appStore } from "@app/state/app-store/appStore";
import { currentColumnDefs, offerColumnDefs } from "@app/state/panel-stores/columnDefs";
import { pagePanelStore, setThumbWidth } from "@app/state/panel-stores/pagePanelStore";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { activeSavedName, applySavedThemeByName, setThemeMode } from "@app/state/theme/themeChanges";
import { currentThemeMode } from "@app/state/theme/themeStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { setViewerSetting } from "@app/ui/menus/commands/settings";
import { DEFAULT_LAYOUT, LAYOUT_SWITCHES, layoutThumbWidth, readLayout, type WorkspaceLayout } from "./layout";

/** How the window is arranged now, as far as a layout tells. */
export function shownLayout(): WorkspaceLayout {
  const { ribbon, layout, panels } = appStore.get();
  const { left, right, notesWide, scale } = panels;
  const { commentsLeft, fadePageBar, showLinks, noteText, fieldHighlight } = viewerStore.get().settings;
  const themeSaved = activeSavedName();
  return {
    ...{ ribbon, layout, left, right, scale },
    notesWide: notesWide && right === "notes",
    thumbWidth: layoutThumbWidth(pagePanelStore.get().thumbWidth),
    theme: currentThemeMode(),
    ...(themeSaved !== null && { themeSaved }),
    switches: { commentsLeft, fadePageBar, showLinks, noteText, fieldHighlight },
  };
}

/** As `shownLayout`, with the markup list's own columns, for a profile to keep. */
export function currentLayout(): WorkspaceLayout {
  // Goes through the same check as a layout from outside; if that refuses it, the whole default
  // layout is taken.
  return readLayout({ ...shownLayout(), columns: currentColumnDefs() }) ?? DEFAULT_LAYOUT;
}

/** Puts a layout on screen. */
export function applyLayout(wanted: WorkspaceLayout): void {
  const { settings } = viewerStore.get();
  // Only switches that differ are set.
  for (const name of LAYOUT_SWITCHES) {
    if (settings[name] !== wanted.switches[name]) setViewerSetting(name, wanted.switches[name]);
  }
  showTheme(wanted);
  const { layout, ribbon } = appStore.get();
  if (layout !== wanted.layout) setPageLayout(wanted.layout);
  // Layouts hold whole widths, so 149.6 on screen counts as 150 and is left alone.
  if (Math.round(pagePanelStore.get().thumbWidth) !== wanted.thumbWidth) setThumbWidth(wanted.thumbWidth);
  if (ribbon !== wanted.ribbon) chooseRibbonTab(wanted.ribbon);
  showLeftPanel(wanted.left);
  showRightPanel(wanted.right);
  // Reads the store again, because the panels may have changed in the lines above.
  if (wanted.right === "notes" && appStore.get().panels.notesWide !== wanted.notesWide) setNotesWide(wanted.notesWide);
  // Spreads the panels as they are now, so that the sides just chosen are kept.
  appStore.set(({ panels }) => ({ panels: { ...panels, scale: wanted.scale } }));
  offerColumnDefs(wanted.columns);
}

function showTheme({ theme, themeSaved }: WorkspaceLayout): void {
  // A saved theme that cannot be applied by its name falls through to the plain mode.
  if (themeSaved && applySavedThemeByName(themeSaved)) return;
  // The right mode alone is not enough while a saved theme is active.
  if (currentThemeMode() !== theme || activeSavedName() !== null) setThemeMode(theme);
}
