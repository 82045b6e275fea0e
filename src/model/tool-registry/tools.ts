/*
 * Lists the page's tools with label, icon, key and group in one constant table, and takes the type
 * of their ids from that table. `toolRegistry` gives out the same array under a wider type, and
 * `toolKinds` the ids alone in the same order. `isToolKind` searches that list, so a new row is at
 * once part of the type, the list and the check. The list of ids is built once, when the module
 * loads.
 */
import type { IconName } from "./icons";

export type ToolGroup = "nav" | "markup" | "measure";

/**
 * Serves to check the rows and isn't exported by itself; other modules get `ToolInfo`, whose `id`
 * is narrower.
 */
interface ToolEntry {
  /**
   * Wider than the ids in use, since `ToolKind` is derived from rows that are first checked
   * against this shape.
   */
  readonly id: string;
  readonly label: string;
  /**
   * Names an icon and needn't repeat the id: `geoPoint` shows "crosshair".
   */
  readonly icon: IconName;
  /** One capital letter, or "". */
  readonly key: string;
  /**
   * A row in the group "measure" may still have `measure` false, as `geoPoint` and `calibrate` do.
   * No row outside that group has it true.
   */
  readonly group: ToolGroup;
  /** Whether it measures with the page's scale. */
  readonly measure: boolean;
}

/**
 * Without `as const` the ids would widen to string, and `ToolKind` would accept any text;
 * `satisfies` still reports a missing field or an unknown icon. A new row extends `ToolKind`, and
 * its id passes `isToolKind` with no further change. Moving a row also moves it in `toolRegistry`
 * and `toolKinds`.
 */
const tools = [
  { id: "select", label: "Select", icon: "select", key: "V", group: "nav", measure: false },
  { id: "pan", label: "Pan", icon: "pan", key: "H", group: "nav", measure: false },
  { id: "highlight", label: "Highlight", icon: "highlight", key: "", group: "markup", measure: false },
  { id: "highlighter", label: "Highlighter", icon: "highlighter", key: "", group: "markup", measure: false },
  { id: "underline", label: "Underline", icon: "underline", key: "", group: "markup", measure: false },
  { id: "strikeout", label: "Strikeout", icon: "strikeout", key: "", group: "markup", measure: false },
  { id: "squiggly", label: "Squiggly", icon: "squiggly", key: "", group: "markup", measure: false },
  { id: "insertText", label: "Insert text", icon: "insertText", key: "", group: "markup", measure: false },
  { id: "replaceText", label: "Replace text", icon: "replaceText", key: "", group: "markup", measure: false },
  { id: "ink", label: "Ink", icon: "ink", key: "I", group: "markup", measure: false },
  { id: "freeText", label: "Text", icon: "freeText", key: "T", group: "markup", measure: false },
  { id: "note", label: "Note", icon: "note", key: "", group: "markup", measure: false },
  { id: "callout", label: "Callout", icon: "callout", key: "O", group: "markup", measure: false },
  { id: "rectangle", label: "Rectangle", icon: "rectangle", key: "R", group: "markup", measure: false },
  { id: "ellipse", label: "Ellipse", icon: "ellipse", key: "E", group: "markup", measure: false },
  { id: "arc", label: "Arc", icon: "arc", key: "", group: "markup", measure: false },
  { id: "polygon", label: "Polygon", icon: "polygon", key: "G", group: "markup", measure: false },
  { id: "cloud", label: "Cloud", icon: "cloud", key: "C", group: "markup", measure: false },
  { id: "cloudPlus", label: "Cloud+", icon: "cloudPlus", key: "", group: "markup", measure: false },
  { id: "line", label: "Line", icon: "line", key: "L", group: "markup", measure: false },
  { id: "polyline", label: "Polyline", icon: "polyline", key: "P", group: "markup", measure: false },
  { id: "arrow", label: "Arrow", icon: "arrow", key: "A", group: "markup", measure: false },
  { id: "stamp", label: "Stamp", icon: "stamp", key: "S", group: "markup", measure: false },
  { id: "length", label: "Length", icon: "length", key: "M", group: "measure", measure: true },
  { id: "polylength", label: "Polylength", icon: "polylength", key: "N", group: "measure", measure: true },
  { id: "area", label: "Area", icon: "area", key: "U", group: "measure", measure: true },
  { id: "ellipseArea", label: "Ellipse area", icon: "ellipseArea", key: "", group: "measure", measure: true },
  { id: "rectArea", label: "Rectangular area", icon: "rectArea", key: "", group: "measure", measure: true },
  { id: "perimeter", label: "Perimeter", icon: "perimeter", key: "W", group: "measure", measure: true },
  { id: "count", label: "Count", icon: "count", key: "X", group: "measure", measure: true },
  { id: "geoPoint", label: "Point", icon: "crosshair", key: "", group: "measure", measure: false },
  { id: "volume", label: "Volume", icon: "volume", key: "", group: "measure", measure: true },
  { id: "wallArea", label: "Wall area", icon: "wallArea", key: "", group: "measure", measure: true },
  { id: "arcLength", label: "Arc length", icon: "arc", key: "", group: "measure", measure: true },
  { id: "slope", label: "Slope", icon: "slope", key: "", group: "measure", measure: true },
  { id: "dynamicFill", label: "Dynamic fill", icon: "dynamicFill", key: "", group: "measure", measure: true },
  { id: "cutout", label: "Cut out", icon: "cutout", key: "", group: "measure", measure: true },
  { id: "wallOpening", label: "Wall opening", icon: "wallOpening", key: "", group: "measure", measure: true },
  { id: "angle", label: "Angle", icon: "angle", key: "", group: "measure", measure: true },
  { id: "radius", label: "Radius", icon: "radius", key: "", group: "measure", measure: true },
  { id: "diameter", label: "Diameter", icon: "diameter", key: "", group: "measure", measure: true },
  { id: "viewport", label: "Viewport", icon: "viewport", key: "", group: "measure", measure: true },
  { id: "calibrate", label: "Calibrate", icon: "calibrate", key: "K", group: "measure", measure: false },
  { id: "eraser", label: "Eraser", icon: "eraser", key: "", group: "nav", measure: false },
  { id: "redact", label: "Mark for redaction", icon: "redact", key: "", group: "markup", measure: false },
  { id: "contentEdit", label: "Edit page content", icon: "contentEdit", key: "", group: "nav", measure: false },
  { id: "addText", label: "Add text to page", icon: "addText", key: "", group: "nav", measure: false },
  { id: "addImage", label: "Add image to page", icon: "addImage", key: "", group: "nav", measure: false },
  { id: "snip", label: "Snip", icon: "snip", key: "", group: "nav", measure: false },
] as const satisfies readonly ToolEntry[];

/** Stands in stored records and files: a tool's id never changes, and no id goes. */
export type ToolKind = (typeof tools)[number]["id"];

/**
 * Seen through this type, rows lose their literal labels and keys but keep the exact union for
 * `id`.
 */
export interface ToolInfo extends ToolEntry {
  readonly id: ToolKind;
}

/** Every tool of the page, in the order in which lists show them. */
export const toolRegistry: readonly ToolInfo[] = tools;

/** The ids that stored records may name. */
export const toolKinds: readonly ToolKind[] = tools.map(({ id }) => id);

/**
 * Strict equality converts nothing, so "ink" gives true, while "Ink", "" and undefined give false.
 * After a true result the compiler treats the value as a `ToolKind`.
 */
export function isToolKind(value: unknown): value is ToolKind {
  return toolKinds.some((kind) => kind === value);
}
