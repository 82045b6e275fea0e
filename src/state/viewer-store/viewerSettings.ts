/*
 * Defines the viewer's on/off settings, what they start as, how they are kept and how a dialog
 * lists and searches them. The keys of the settings type join these parts: defaults and rows are
 * checked against it. The viewer's state takes its first settings from the reading function here,
 * and the search works on the rows alone, without looking at what is switched on.
 */
import { keptSetting, overDefaults } from "@app/model/keptSetting";

export interface ViewerSettings {
  readonly fadePageBar: boolean;
  readonly selectText: boolean;
  readonly showLinks: boolean;
  readonly confirmWebLinks: boolean;
  readonly contextMenu: boolean;
  readonly compareSync: boolean;
  readonly confirmCloseTab: boolean;
  readonly commentsLeft: boolean;
  readonly stylusMode: boolean;
  readonly noteText: boolean;
  readonly fieldHighlight: boolean;
}

export type ViewerSetting = keyof ViewerSettings;

/** A row of the settings dialog. */
export interface ViewerSettingRow {
  readonly key: ViewerSetting;
  readonly section: string;
  readonly label: string;
  readonly line: string;
}

/**
 * Frozen because this one object is shared: a write to it throws instead of changing the defaults
 * for everyone.
 */
export const DEFAULT_VIEWER_SETTINGS: ViewerSettings = Object.freeze({
  fadePageBar: false,
  selectText: true,
  showLinks: false,
  confirmWebLinks: true,
  contextMenu: true,
  compareSync: true,
  confirmCloseTab: true,
  commentsLeft: false,
  stylusMode: false,
  noteText: true,
  fieldHighlight: true,
});

const row = (key: ViewerSetting, section: string, label: string, line: string): ViewerSettingRow => ({
  key,
  section,
  label,
  line,
});

/**
 * The compiler rejects a row with an unknown key, but not a setting without a row: a new one has
 * to be added here, or the search can't find it.
 */
export const viewerSettingRows: readonly ViewerSettingRow[] = [
  row("selectText", "Sheet", "Select text", "Drag over drawing text with Select to copy or mark it up."),
  row("contextMenu", "Sheet", "Right-click menu", "Quick actions for the sheet, a markup or selected text."),
  row("fadePageBar", "Sheet", "Fade the page bar", "Hide it after a few idle seconds."),
  row("stylusMode", "Sheet", "Stylus mode", "A pen draws, a finger pans."),
  row("noteText", "Sheet", "Note text on the sheet", "Show a note's comments beside it on hover or click."),
  row("fieldHighlight", "Sheet", "Highlight form fields", "A light blue tint shows where a form can be filled."),
  row("commentsLeft", "Panels", "Comments on the left", "Open the comments panel on the left side."),
  row("showLinks", "Links", "Show links", "Outline every link on the sheet."),
  row("confirmWebLinks", "Links", "Ask before opening web links", "Shows the address first."),
  row("compareSync", "Compare and tabs", "Scroll compared sheets together", "Both sides follow each other."),
  row("confirmCloseTab", "Compare and tabs", "Ask before closing unsaved tabs", ""),
];

export const {
  get: readViewerSettings,
  set: saveViewerSettings,
  onSetElsewhere: onViewerSettingsSetElsewhere,
} = keptSetting("quorvel-markup.viewer-settings", overDefaults(DEFAULT_VIEWER_SETTINGS));

/** The rows that hold every word of the query. */
export function searchSettings(query: string, rows: readonly ViewerSettingRow[] = viewerSettingRows) {
  // An empty query leaves no words, and `every` is true of none, so all rows come back.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return rows.filter(({ section, label, line }) => {
    // Words may stand in different parts and in any order: "links ask" finds only
    // `confirmWebLinks`, by its section and its label. Parts of words count, too: "pan" finds
    // "Panels" and "pans".
    const text = `${section} ${label} ${line}`.toLowerCase();
    return words.every((word) => text.includes(word));
  });
}
