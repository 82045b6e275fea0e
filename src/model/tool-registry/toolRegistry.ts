/*
 * Holds the page's tools as one constant table and derives from it the id type, the id list and
 * the set of measuring tools, so that these can't drift apart. Further tables hang on the ids:
 * `engineTools` translates each one for the drawing engine, and the button tables place them in
 * groups and rows. The compiler demands an engine row for each id, but no button, which a tool may
 * lack. The derived lists are built while the module loads, so the table has to stand above them.
 */
import type { MarkupType } from "@quorvel/annotations/model/markupRecord";
import type { TakeoffKind } from "@quorvel/annotations/model/operations/takeoff";
import type { EngineToolName } from "@quorvel/tools/drawing/defaults/drawStyle";
import type { IconName } from "./icons";

// All that the page says of its tools: what they are called, what they are to the engine, and where their buttons are.

export type ToolGroup = "nav" | "markup" | "measure";

/**
 * The shape that each row of the table is checked against.
 */
interface ToolEntry {
  /**
   * A plain string, because the union of ids is drawn from the table itself: asking for `ToolKind`
   * here would be circular.
   */
  readonly id: string;
  readonly label: string;
  /**
   * Has to exist among the icons, or the table doesn't compile. It needn't match the id, and two
   * tools may share one: `arc` and `arcLength` both show "arc".
   */
  readonly icon: IconName;
  /** One capital letter, or "". */
  readonly key: string;
  /**
   * Tells where a tool belongs, not whether it uses the scale: `calibrate` and `geoPoint` are in
   * "measure" with `measure` false.
   */
  readonly group: ToolGroup;
  /** Whether it measures with the page's scale. */
  readonly measure: boolean;
}

/**
 * `as const` keeps each id and each `measure` flag as a literal type, from which `ToolKind` and
 * `MeasuringToolKind` are drawn, and `satisfies` checks the rows without widening them. A type
 * annotation in its place would turn the ids into plain strings, and the compiler would no longer
 * notice a missing engine row. The order of the rows is the order of the lists. A key has to be
 * unique unless it is "", which a test checks and the compiler doesn't.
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
 * The public form of a row. Its `id` is narrowed to the known ids, so it can index `engineTools`
 * without a check.
 */
export interface ToolInfo extends ToolEntry {
  readonly id: ToolKind;
}

/** Every tool of the page, in the order in which lists show them. */
export const toolRegistry: readonly ToolInfo[] = tools;

/** The ids that stored records may name. */
export const toolKinds: readonly ToolKind[] = tools.map(({ id }) => id);

/**
 * Takes a value of unknown type, such as one read from a stored record, and compares strictly:
 * "pan" passes, while "Pan", null and 3 are turned down. Unlike a lookup with `in` on an object,
 * it doesn't let inherited names such as "toString" through.
 */
export function isToolKind(value: unknown): value is ToolKind {
  return toolKinds.some((kind) => kind === value);
}

/** A tool that measures with the page's scale. */
export type MeasuringToolKind = Extract<(typeof tools)[number], { readonly measure: true }>["id"];

/**
 * Typed as a set of strings, so that `has` accepts names that may be no tool at all. It is filled
 * from the same flag as `MeasuringToolKind`, which keeps the check at run time in step with the
 * type.
 */
const measuringTools: ReadonlySet<string> = new Set(tools.filter(({ measure }) => measure).map(({ id }) => id));

/**
 * Goes by the `measure` flag and not by the group: "viewport" and "cutout" give true, "geoPoint"
 * and "calibrate" give false. An unknown name gives false too.
 */
export function isMeasuringTool(tool: string): tool is MeasuringToolKind {
  return measuringTools.has(tool);
}

/**
 * One row of the translation. `measures` and the registry's `measure` flag don't follow from each
 * other: `cutout` uses the scale but has null here, and `geoPoint` has "count" here with the flag
 * off. The way back from engine to tool isn't unique, as `area` and `dynamicFill` both use "area",
 * and `count` and `geoPoint` both use "count". The markup type says even less: "polygon" comes
 * from plain shapes, areas and volumes alike.
 */
export interface EngineTool {
  /** The drawing tool behind it, which also gives the first style; null for tools that aren't drawing tools. */
  readonly engine: EngineToolName | null;
  /** What it leaves on the page; null when that is nothing, or a change to another markup. */
  readonly markup: MarkupType | null;
  /** What its markups measure, as `takeoffKindOf` tells it. */
  readonly measures: TakeoffKind | null;
}

/**
 * What each tool of the page is to the engine. The two have names of their own, both stored: the page's "perimeter" is
 * the engine's "closed-perimeter", and the engine's "perimeter" is an open run, the page's "polylength".
 */
export const engineTools: { readonly [tool in ToolKind]: EngineTool } = {
  select: { engine: "select", markup: null, measures: null },
  pan: { engine: "pan", markup: null, measures: null },
  highlight: { engine: "highlight", markup: "highlight", measures: null },
  highlighter: { engine: "highlighter", markup: "ink", measures: null },
  underline: { engine: "underline", markup: "underline", measures: null },
  strikeout: { engine: "strikeout", markup: "strikeout", measures: null },
  squiggly: { engine: "squiggly", markup: "squiggly", measures: null },
  insertText: { engine: "insert-text", markup: "caret", measures: null },
  replaceText: { engine: "replace-text", markup: "caret", measures: null },
  ink: { engine: "freehand", markup: "ink", measures: null },
  freeText: { engine: "freetext", markup: "freetext", measures: null },
  note: { engine: "note", markup: "text", measures: null },
  callout: { engine: "callout", markup: "freetext", measures: null },
  rectangle: { engine: "rectangle", markup: "square", measures: null },
  ellipse: { engine: "ellipse", markup: "circle", measures: null },
  arc: { engine: "arc", markup: "arc", measures: null },
  polygon: { engine: "polygon", markup: "polygon", measures: null },
  cloud: { engine: "cloud", markup: "polygon", measures: null },
  cloudPlus: { engine: "cloud-plus", markup: "square", measures: null },
  line: { engine: "line", markup: "line", measures: null },
  polyline: { engine: "polyline", markup: "polyline", measures: null },
  arrow: { engine: "arrow", markup: "line", measures: null },
  stamp: { engine: "stamp", markup: "stamp", measures: null },
  length: { engine: "distance", markup: "line", measures: "distance" },
  polylength: { engine: "perimeter", markup: "polyline", measures: "perimeter" },
  area: { engine: "area", markup: "polygon", measures: "area" },
  ellipseArea: { engine: "ellipse-area", markup: "circle", measures: "ellipse" },
  rectArea: { engine: "rectangle-area", markup: "polygon", measures: "area" },
  perimeter: { engine: "closed-perimeter", markup: "polygon", measures: "closed-perimeter" },
  count: { engine: "count", markup: "text", measures: "count" },
  geoPoint: { engine: "count", markup: "text", measures: "count" },
  volume: { engine: "volume", markup: "polygon", measures: "volume" },
  wallArea: { engine: "wall", markup: "polyline", measures: "wall" },
  arcLength: { engine: "arc-measure", markup: "arc", measures: "arc" },
  slope: { engine: "slope", markup: "polyline", measures: "slope" },
  dynamicFill: { engine: "area", markup: "polygon", measures: "area" },
  cutout: { engine: "cutout", markup: null, measures: null },
  wallOpening: { engine: "wallOpening", markup: null, measures: null },
  angle: { engine: "angle", markup: "polyline", measures: "angle" },
  radius: { engine: "radius", markup: "circle", measures: "radius" },
  diameter: { engine: "diameter", markup: "circle", measures: "diameter" },
  viewport: { engine: "viewport", markup: null, measures: null },
  calibrate: { engine: "calibration", markup: null, measures: null },
  eraser: { engine: null, markup: null, measures: null },
  redact: { engine: "redact", markup: "redact", measures: null },
  contentEdit: { engine: null, markup: null, measures: null },
  addText: { engine: null, markup: null, measures: null },
  addImage: { engine: null, markup: null, measures: null },
  snip: { engine: null, markup: null, measures: null },
};

/** Measuring tools that share one button. The first one is the button's own. */
export interface MeasureToolGroup {
  /**
   * The group's own id and not a tool's, though some are spelled alike: the group "point" holds
   * the tool `geoPoint`.
   */
  readonly id: "length" | "area" | "count" | "volume" | "angle" | "point";
  readonly label: string;
  /**
   * A tuple with at least one element, so an empty group doesn't compile and `tools[0]` is a
   * `ToolKind`, not undefined. Order matters, since `firstToolOf` and `otherToolOf` go by
   * position. A tool may stand only once in all the groups and the rows of `toolButtons` together,
   * which a test checks.
   */
  readonly tools: readonly [ToolKind, ...ToolKind[]];
}

/** In the order in which the buttons stand. */
export const measureToolGroups: readonly MeasureToolGroup[] = [
  {
    id: "length",
    label: "Length tools",
    tools: ["length", "polylength", "perimeter", "radius", "diameter", "arcLength"],
  },
  {
    id: "area",
    label: "Area tools",
    tools: ["area", "rectArea", "ellipseArea", "wallArea", "dynamicFill", "cutout", "wallOpening"],
  },
  { id: "count", label: "Count", tools: ["count"] },
  { id: "volume", label: "Volume", tools: ["volume"] },
  { id: "angle", label: "Angle tools", tools: ["angle", "slope"] },
  { id: "point", label: "Point", tools: ["geoPoint"] },
];

/** The tools of the other rows, in the order of their buttons. */
export const toolButtons = {
  annotate: [
    ...(["highlight", "highlighter", "underline", "strikeout", "squiggly", "ink"] as const),
    ...(["freeText", "insertText", "replaceText", "note", "callout"] as const),
  ],
  shapes: ["rectangle", "ellipse", "arc", "polygon", "cloud", "cloudPlus", "line", "polyline", "arrow"],
  insert: ["stamp"],
  redact: ["redact"],
  edit: ["contentEdit", "addText", "addImage", "snip"],
} as const satisfies { readonly [row: string]: readonly ToolKind[] };

/**
 * Needs no check for an empty group, since the tuple type rules it out. The group "area" gives
 * "area", and "point" gives "geoPoint".
 */
export function firstToolOf(group: MeasureToolGroup): ToolKind {
  return group.tools[0];
}

/** The tool when it is in the group and not its first; null otherwise. */
export function otherToolOf(group: MeasureToolGroup, tool: ToolKind): ToolKind | null {
  // `indexOf` gives 0 for the first tool and -1 for one that isn't in the group, and one
  // comparison turns both away. In the area group `wallArea` is at 3 and comes back, while `area`
  // at 0 and `count` at -1 give null.
  return group.tools.indexOf(tool) > 0 ? tool : null;
}
