/*
 * Builds the tool sets that a new chest is filled with, and tells whether a tool still equals its
 * template. The small builders for tags, counted items and measured runs all end in one function,
 * which passes each tool through the reader for saved tools and drops its id and set. This happens
 * while the module loads, so a template that the reader refuses stops the import. The comparison
 * at the end relies on that same reading: both sides become text with sorted keys, and equal text
 * means unchanged.
 */
import { readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { defaultToolStyle, type ToolStyle } from "@app/model/saved-tools/toolStyle";
import type { ControlsSymbol } from "@app/model/tool-registry/controlsSymbols";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";

/** A tool before it stands in anyone's chest. */
export type ToolTemplate = Omit<SavedTool, "id" | "set">;

/**
 * A set is known by its id, also where its name differs: the record of deleted sets holds ids. An
 * id that has been given out must therefore stay as it is.
 */
export interface DefaultToolSet {
  readonly id: string;
  readonly name: string;
  /** The version of the defaults that brought it. */
  readonly since: number;
  /**
   * May be empty, as it is for "My tools".
   */
  readonly tools: readonly ToolTemplate[];
}

/**
 * The style may be partial here because template lays it over the default style of the tool.
 */
type TemplateExtras = Partial<Omit<SavedTool, "style">> & { readonly style?: Partial<ToolStyle> };

const BLUE = "#0f67e0";
const RED = "#d0312d";
const GREEN = "#2f8f4e";
const AMBER = "#d98a00";

/** As it reads when it comes out of storage, so that one that nobody changed is known again. */
function template(tool: ToolKind, name: string, color: string, extras: TemplateExtras = {}): ToolTemplate {
  // Later spreads win: the default style first, then the colour, then the extras, which could even
  // replace the colour. "Checked" keeps its green and gets font size 14 and bold on top.
  const style = { ...defaultToolStyle(tool), color, ...extras.style };
  // The subject and mode stand before the extras and can be overridden by them, as tag does with
  // the subject. The name, tool and style stand after: the extras hold only a partial style, which
  // would otherwise replace the merged one.
  const read = readSavedTool({ id: "template", subject: name, mode: "properties", ...extras, name, tool, style }, 0);
  if (!read.ok) throw new Error(read.reason);
  // The id was only there for the reader. Both id and set belong to a chest, so a template carries
  // neither.
  const { id: _id, set: _set, ...rest } = read.tool;
  return rest;
}

interface TagLook {
  readonly shape: ToolKind;
  readonly color: string;
  readonly symbol?: ControlsSymbol;
  readonly style?: Partial<ToolStyle>;
}

function tag(subject: string, prefix: string, { shape, color, symbol, style }: TagLook): ToolTemplate {
  // Without "as const" the style and reset would widen to plain strings and no longer fit the type
  // of a sequence.
  const sequence = { enabled: true, style: "Number", start: 1, increment: 1, reset: "Document", digits: 2 } as const;
  // The name and the subject differ: "Sensor tag" is the name, "Sensor" the subject. A symbol or
  // style that is not given adds no key at all.
  return template(shape, `${subject} tag`, color, {
    subject,
    sequence: { ...sequence, prefix, suffix: "" },
    ...(symbol && { symbol }),
    ...(style && { style }),
  });
}

/**
 * The order counts, since firstTags follows it: index 1 is the actuator in both lists. Moving a
 * tag here means moving it there too.
 */
const tags = [
  tag("Sensor", "S-", { shape: "ellipse", color: BLUE, symbol: "sensor" }),
  tag("Actuator", "ACT-", { shape: "rectangle", color: BLUE, symbol: "actuator" }),
  tag("Valve", "V-", { shape: "rectangle", color: BLUE, symbol: "valve", style: { opacity: 0 } }),
  tag("Damper", "D-", { shape: "rectangle", color: BLUE, symbol: "damper" }),
  tag("Controller", "C-", { shape: "rectangle", color: BLUE, symbol: "controller", style: { width: 2 } }),
];

/** The tags as the first version had them, in the order of the present ones. */
export const firstTags: readonly ToolTemplate[] = [
  tag("Sensor", "S-", { shape: "ellipse", color: BLUE }),
  tag("Actuator", "ACT-", { shape: "ellipse", color: AMBER }),
  tag("Valve", "V-", { shape: "rectangle", color: BLUE }),
  tag("Damper", "D-", { shape: "rectangle", color: GREEN }),
  tag("Controller", "C-", { shape: "rectangle", color: RED, style: { width: 2 } }),
];

const ITEM_COLUMNS = [{ name: "Tag" }, { name: "Zone" }, { name: "Supplier" }];
/**
 * Drops "Tag" and leaves "Zone" and "Supplier", which works only while "Tag" comes first.
 */
const RUN_COLUMNS = ITEM_COLUMNS.slice(1);

type CountLook = Pick<SavedTool, "layer" | "countShape"> & { readonly color: string };
const SENSORS = { layer: "BMS - Sensors", color: "#0e7c86", countShape: "sensor" } as const;
const VALVES = { layer: "BMS - Valves and actuators", color: "#b45309", countShape: "valve" } as const;
/**
 * Same layer and colour as the valves; only the shape, spread last, is replaced.
 */
const ACTUATORS = { ...VALVES, countShape: "actuator" } as const;
const CONTROLLERS = { layer: "BMS - Controllers", color: "#6d28d9", countShape: "controller" } as const;
const MODULES = { ...CONTROLLERS, countShape: "module" } as const;

/**
 * The colour is taken out because template wants it on its own; the layer and shape that remain go
 * in as extras. Without a count code, as for "2-port valve", the key is left out. Codes needn't be
 * unique: three temperature sensors share "T".
 */
function item(name: string, { color, ...look }: CountLook, countCode?: string): ToolTemplate {
  return template("count", name, color, { ...look, columns: ITEM_COLUMNS, ...(countCode && { countCode }) });
}

function run(name: string, layer: string, color: string, cableType?: string): ToolTemplate {
  // "Data cable" gets Cable type with the value Cat6, then Zone and Supplier. "Cable tray" has no
  // cable type and gets just the last two.
  const columns = cableType ? [{ name: "Cable type", value: cableType }, ...RUN_COLUMNS] : RUN_COLUMNS;
  return template("length", name, color, { layer, columns, measure: { units: "metric", precision: 2 } });
}

export const CONTROLS_SET = "quorvel.default.mechanical-controls";
export const TAKEOFF_SET = "quorvel.default.bms-takeoff";
/**
 * Higher than the largest "since" below, which is 3: a version can also bring something other than
 * a new set. A test expects this number in the stored record.
 */
export const DEFAULTS_VERSION = 4;

/** The tool sets that everybody begins with. */
export const defaultToolSets: readonly DefaultToolSet[] = [
  { id: "quorvel.default.my-tools", name: "My tools", since: 1, tools: [] },
  {
    id: "quorvel.default.review",
    name: "Review",
    since: 1,
    tools: [
      template("stamp", "Approved", GREEN),
      template("stamp", "Revise and resubmit", AMBER),
      template("stamp", "Rejected", RED),
      template("callout", "Query", BLUE),
      template("freeText", "Checked", GREEN, { style: { fontSize: 14, bold: true } }),
      template("cloud", "Revision cloud", RED),
      template("callout", "Comment callout", RED),
    ],
  },
  {
    id: CONTROLS_SET,
    name: "Mechanical and controls",
    since: 1,
    tools: [...tags, template("count", "Sensor count", BLUE)],
  },
  {
    id: "quorvel.default.measurement",
    name: "Measurement",
    since: 1,
    tools: [
      template("length", "Length", RED),
      template("area", "Area", BLUE),
      template("perimeter", "Perimeter", GREEN),
      template("count", "Count", AMBER),
    ],
  },
  {
    id: "quorvel.default.general",
    name: "Everyday",
    since: 1,
    tools: [
      template("freeText", "Text box", BLUE),
      template("arrow", "Arrow", RED),
      template("highlight", "Highlight", "#ffcd45"),
      template("line", "Line", BLUE),
      template("rectangle", "Rectangle", RED),
      template("ellipse", "Ellipse", RED),
      template("ink", "Pen", BLUE),
    ],
  },
  {
    id: TAKEOFF_SET,
    name: "BMS and HVAC takeoff",
    since: 3,
    tools: [
      item("Room temperature sensor", SENSORS, "T"),
      item("Duct temperature sensor", SENSORS, "T"),
      item("Immersion temperature sensor", SENSORS, "T"),
      item("Room humidity sensor", SENSORS, "H"),
      item("Duct humidity sensor", SENSORS, "H"),
      item("Room CO2 sensor", SENSORS, "CO2"),
      item("Duct CO2 sensor", SENSORS, "CO2"),
      item("Air differential pressure sensor", SENSORS, "DP"),
      item("Water differential pressure sensor", SENSORS, "DP"),
      item("2-port valve", VALVES),
      item("3-port valve", VALVES),
      item("Isolation valve", VALVES),
      item("Valve actuator", ACTUATORS),
      item("Damper actuator", ACTUATORS),
      item("Controller", CONTROLLERS),
      item("Outstation", MODULES),
      item("I/O module", MODULES),
      item("Gateway", { ...CONTROLLERS, countShape: "diamond" }),
      run("Data cable", "BMS - Cables", "#c2410c", "Cat6"),
      run("Power cable", "BMS - Cables", "#c2410c", "Power"),
      run("Cable tray", "BMS - Containment", "#475569"),
      run("Trunking", "BMS - Containment", "#475569"),
      run("Conduit", "BMS - Containment", "#475569"),
    ],
  },
];

/** Whether nobody changed the tool since it was made from the template. */
export function isAsMade(tool: ToolTemplate & Partial<SavedTool>, from: ToolTemplate): boolean {
  // A tool in a chest has an id and a set, its template has neither. Set to undefined, they vanish
  // from the text. A new name or colour, though, makes the texts differ.
  return textOf({ ...tool, id: undefined, set: undefined }) === textOf(from);
}

/** The members in one order, without those that say nothing. */
function textOf(record: object): string {
  // The replacer sees an object before its members, and stringify goes on into what it returns, so
  // nested objects such as the style get sorted too.
  return JSON.stringify(record, (name, value) => {
    // At any depth, true counts the same as absent, while false stays in the text and makes a
    // difference.
    if (name === "renumber" && value === true) return undefined;
    // Arrays keep their order, so moved columns count as a change; objects inside them are still
    // visited and sorted.
    if (typeof value !== "object" || value === null || Array.isArray(value)) return value;
    return Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1)));
  });
}
