/*
 * Describes one arrangement of the window and turns unknown data into it. readLayout checks or
 * cleans the members with the lists and defaults declared above it, and gives a complete layout or
 * null. One table of switches supplies their type, their defaults and the names to compare. The
 * cleaning of names stands here too, because a layout carries the name of a saved theme and
 * profile names follow the same rule.
 */
import { cleanColumnStore, EMPTY_COLUMN_STORE, isEmptyColumnStore } from "@app/model/custom-columns/columnCleaning";
import type { ColumnStore } from "@app/model/custom-columns/columnTypes";
import type { LeftPanel, RibbonTab, RightPanel } from "@app/state/app-store/appState";
import type { ViewerSetting } from "@app/state/viewer-store/viewerSettings";
import { clamp } from "@quorvel/core/geometry/numbers";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { ThemeMode } from "@quorvel/core/theme/prefs";
import type { ViewMode } from "@quorvel/viewer/layout/viewModes";

/** How the window is arranged. */
export interface WorkspaceLayout {
  readonly ribbon: RibbonTab;
  readonly layout: ViewMode;
  readonly left: LeftPanel | null;
  readonly right: RightPanel | null;
  readonly notesWide: boolean;
  readonly scale: boolean;
  readonly thumbWidth: number;
  readonly theme: ThemeMode;
  /** The person's own theme, by its name. */
  readonly themeSaved?: string;
  readonly switches: LayoutSwitches;
  /** The markup list's own columns. */
  readonly columns?: ColumnStore;
}

/**
 * A switch added here is at once part of the type, the reading and the comparison. Layouts stored
 * without it take the value given here.
 */
const SWITCHES = {
  commentsLeft: false,
  fadePageBar: false,
  showLinks: false,
  noteText: true,
  fieldHighlight: true,
} as const satisfies { readonly [setting in ViewerSetting]?: boolean };

export type LayoutSwitch = keyof typeof SWITCHES;
export type LayoutSwitches = { readonly [setting in LayoutSwitch]: boolean };
export const LAYOUT_SWITCHES = Object.keys(SWITCHES) as readonly LayoutSwitch[];

/**
 * Also the fallback for a member that a stored layout lacks, so a new value here changes how such
 * layouts are read.
 */
export const DEFAULT_LAYOUT: WorkspaceLayout = {
  ribbon: "annotate",
  layout: "continuous",
  left: null,
  right: null,
  notesWide: false,
  scale: false,
  thumbWidth: 150,
  theme: "system",
  switches: SWITCHES,
};

/**
 * The types of these lists catch a wrong entry but not a missing one, and readLayout turns down a
 * whole layout over a value that its list lacks.
 */
const RIBBONS: readonly RibbonTab[] = [
  ...(["view", "annotate", "shapes", "insert", "measure"] as const),
  ...(["redact", "edit", "fillsign", "forms"] as const),
];
const PAGE_LAYOUTS: readonly ViewMode[] = [
  ...(["single", "continuous", "facing", "facing-continuous"] as const),
  ...(["cover", "cover-continuous", "grid", "grid-continuous"] as const),
];
const LEFT_PANELS: readonly (LeftPanel | null)[] = [
  ...([null, "thumbnails", "bookmarks", "attachments", "layers"] as const),
  ...(["objects", "tools", "stamps", "style"] as const),
];
const RIGHT_PANELS: readonly (RightPanel | null)[] = [
  ...([null, "notes", "search", "forms", "quantities", "redaction", "signatures"] as const),
];
const THEMES: readonly ThemeMode[] = ["light", "dark", "grey", "system"];

const THUMB_WIDTHS = { least: 100, most: 1200 };

/** The width of the thumbnails as a layout can hold it. */
export function layoutThumbWidth(width: number): number {
  // Rounded before clamping: 99.6 gives 100, and 1500 gives 1200.
  return clamp(Math.round(width), THUMB_WIDTHS.least, THUMB_WIDTHS.most);
}

/** A layout from a file or from storage. What is missing is as it is by default; null when anything in it is wrong. */
export function readLayout(value: unknown): WorkspaceLayout | null {
  if (!isPlainObject(value)) return null;
  const record = value;
  let isRight = true;
  const member = <Value>(name: string, fallback: Value, isAllowed: (found: unknown) => boolean): Value => {
    const found = Object.hasOwn(record, name) ? record[name] : undefined;
    if (found === undefined) return fallback;
    // One wrong member settles it, yet reading goes on: the value is returned unchecked, and the
    // last line of readLayout throws the layout away.
    isRight &&= isAllowed(found);
    return found as Value;
  };
  const oneOf = (allowed: readonly unknown[]) => (found: unknown) => allowed.includes(found);

  // Read ahead of the rest because notesWide depends on it: with "search" on the right, a stored
  // notesWide of true becomes false.
  const right = member("right", DEFAULT_LAYOUT.right, oneOf(RIGHT_PANELS));
  const theme = member<ThemeMode | "dark-grey">("theme", DEFAULT_LAYOUT.theme, oneOf([...THEMES, "dark-grey"]));
  // The saved theme's name and the columns are cleaned and don't touch isRight, so a themeSaved
  // that is no text is dropped and the layout still counts.
  const themeSaved = cleanProfileName(record.themeSaved);
  const columns = record.columns === undefined ? EMPTY_COLUMN_STORE : cleanColumnStore(record.columns);
  const switches = readSwitches(member<unknown>("switches", {}, isPlainObject));
  const layout: WorkspaceLayout = {
    ribbon: member("ribbon", DEFAULT_LAYOUT.ribbon, oneOf(RIBBONS)),
    layout: member("layout", DEFAULT_LAYOUT.layout, oneOf(PAGE_LAYOUTS)),
    left: member("left", DEFAULT_LAYOUT.left, oneOf(LEFT_PANELS)),
    right,
    notesWide: member("notesWide", DEFAULT_LAYOUT.notesWide, isBoolean) && right === "notes",
    scale: member("scale", DEFAULT_LAYOUT.scale, isBoolean),
    thumbWidth: Math.round(member("thumbWidth", DEFAULT_LAYOUT.thumbWidth, isThumbWidth)),
    theme: theme === "dark-grey" ? "grey" : theme, // how older versions stored it
    ...(themeSaved && { themeSaved }),
    switches: switches ?? SWITCHES,
    ...(!isEmptyColumnStore(columns) && { columns }),
  };
  return isRight && switches ? layout : null;
}

const isBoolean = (value: unknown) => typeof value === "boolean";

function isThumbWidth(value: unknown): boolean {
  // NaN fails the comparison. Nothing is clamped here, so a stored 99.6 is refused.
  return typeof value === "number" && value >= THUMB_WIDTHS.least && value <= THUMB_WIDTHS.most;
}

function readSwitches(value: unknown): LayoutSwitches | null {
  const found = isPlainObject(value) ? value : {};
  // Unknown names are ignored, but a known one that isn't true or false makes the whole layout
  // wrong. Missing ones take their default from SWITCHES.
  const known = Object.entries(found).filter(([name]) => Object.hasOwn(SWITCHES, name));
  return known.every(([, isOn]) => isBoolean(isOn)) ? { ...SWITCHES, ...Object.fromEntries(known) } : null;
}

/** Whether two layouts look the same. The columns belong to the profile, whatever is on screen. */
export function looksTheSame(a: WorkspaceLayout, b: WorkspaceLayout): boolean {
  const members = [
    ...(["ribbon", "layout", "left", "right", "notesWide"] as const),
    ...(["scale", "thumbWidth", "theme", "themeSaved"] as const),
  ];
  return (
    members.every((member) => a[member] === b[member]) &&
    LAYOUT_SWITCHES.every((name) => a.switches[name] === b.switches[name])
  );
}

/** Counted in code points. */
export const MAX_PROFILE_NAME = 60;

const CONTROL = /\p{Cc}/gu;
const MARKS = /[\u200B-\u200F\u202A-\u202E\u2066-\u2069]/gu;

/** A profile's name as it is kept; null when nothing is left of it. */
export function cleanProfileName(value: unknown): string | null {
  if (typeof value !== "string") return null;
  // Tabs and line breaks become spaces so that words stay apart; other control characters and the
  // invisible marks go. "Site", a tab and "plan" give "Site plan".
  const visible = value.replace(CONTROL, (found) => (/\s/.test(found) ? " " : "")).replace(MARKS, "");
  return firstCharacters(visible.replace(/\s+/g, " ").trim(), MAX_PROFILE_NAME) || null;
}

/**
 * Spreading splits by code point, so a cut never halves a surrogate pair. The second trim removes
 * a space that the cut left at the end.
 */
export function firstCharacters(text: string, count: number): string {
  return [...text].slice(0, count).join("").trim();
}
