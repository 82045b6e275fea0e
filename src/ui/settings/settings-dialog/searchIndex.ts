/*
 * Lists the settings for the command search, each with its tab, label and further words to find it
 * by. Theme cards, main colours and viewer switches come from their catalogues, while the other
 * labels are written out here. A label is also how the dialog finds the setting to focus, so it
 * has to equal the name on the page.
 */
import { viewerSettingRows } from "@app/state/viewer-store/viewerSettings";
import { MAIN_COLOURS, THEME_CARDS } from "../appearance/colourCatalogue";
import { SETTINGS_TABS, type SettingsTab } from "./settingsTabs";

/** A setting as the command search finds it. */
export interface SettingsSearchRow {
  readonly tab: SettingsTab;
  /** The tab's whole name. */
  readonly tabLabel: string;
  /** As the dialog shows it. */
  readonly label: string;
  readonly keywords: readonly string[];
}

const LOW_VISION = ["accessibility", "low vision"];
const SHORTEST_WORD = 4;

export function settingsSearchIndex(): readonly SettingsSearchRow[] {
  // Asked at each call, so the row is listed only where the desktop has this call.
  const hasDefaultPdf = Boolean(window.quorvelDesktop?.isDefaultPdfApp);
  return [
    row("general", "Your name on new markups and replies", ["author", "user", "name"]),
    ...(hasDefaultPdf ? [row("general", "Default PDF program", ["default", "pdf", "open with", "make default"])] : []),
    ...THEME_CARDS.map(({ mode, label }) => {
      // The grey card is found under both spellings.
      return row("appearance", label, ["theme", "mode", ...(mode === "grey" ? ["grey", "gray"] : [])]);
    }),
    row("appearance", "More colours", ["colour", "color", "borders", "hover", "focus", "scrollbar", "theme"]),
    row("appearance", "Save as theme", ["theme", "custom theme", "export theme", "import theme"]),
    row("appearance", "Interface size", ["larger", "text size", "zoom", "scale", ...LOW_VISION]),
    row("appearance", "Contrast", ["high contrast", ...LOW_VISION]),
    row("appearance", "Markup colours", [
      ...["colour blind", "color blind", "colour-blind safe"],
      ...["accessibility", "palette"],
    ]),
    ...MAIN_COLOURS.map(({ label, hint }) => row("appearance", label, ["colour", "color", ...hint.split(/[ ,]+/)])),
    ...viewerSettingRows.map(({ section, label, line }) => {
      // Short words are left out as keywords: "Show links on the page." would give "Show", "links"
      // and "page". The section is kept whole.
      return row("advanced", label, [section, ...line.split(/[ ,.]+/).filter(({ length }) => length >= SHORTEST_WORD)]);
    }),
  ];
}

function row(tab: SettingsTab, label: string, keywords: readonly string[]): SettingsSearchRow {
  // The tab is always found, because `SettingsTab` is made from the ids in this very list. For
  // "keys" it gives "Keyboard shortcuts", not the short label.
  return { tab, tabLabel: SETTINGS_TABS.find(({ id }) => id === tab)!.name, label, keywords };
}
