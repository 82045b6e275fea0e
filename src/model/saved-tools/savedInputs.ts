/*
 * Finds the values that a measuring tool draws with, besides its style. They come from the inputs
 * stored with a saved tool or, where it has none, from the markup saved as its shape. Stored
 * values are cleaned member by member, so one bad member doesn't cost the others. Values from a
 * markup are read by the kind of tool and brought into the same form, with the units of sizes in
 * `typedIn`.
 */
import { type CountStyle, countStyleOf } from "@quorvel/annotations/model/data-records/countStyle";
import { MEASURING_KEYS, RISE_KEY, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, PlainValue } from "@quorvel/annotations/model/markupRecord";
import { SLOPE_FORMS, type SlopeForm, takeoffSettingsOf } from "@quorvel/annotations/model/operations/takeoff";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { ToolKind } from "../tool-registry/toolRegistry";
import { definedMembers, readChoice, readNumber, readText } from "./readMembers";
import type { SavedTool } from "./savedTool";

/** What measuring tools are given beside their style, by the names that the measuring store has for it. */
export interface SavedInputs {
  readonly depth?: number;
  readonly height?: number;
  readonly openings?: number;
  /**
   * May be negative, unlike the other sizes.
   */
  readonly slopeRise?: number;
  readonly slopeAs?: SlopeForm;
  readonly rise?: string;
  readonly lengthWidth?: string;
  readonly lengthDepth?: string;
  readonly labelVolume?: boolean;
  readonly countStyle?: CountStyle;
  /** The units of the sizes among them. */
  readonly typedIn?: { readonly [input: string]: "ft" | "m" };
}

export type SavedInput = Exclude<keyof SavedInputs, "typedIn">;

const THICKNESS = ["lengthWidth", "lengthDepth", "labelVolume"] as const;

/** What each measuring tool draws with. */
export const inputsOfTool: { readonly [tool in ToolKind]?: readonly SavedInput[] } = {
  volume: ["depth"],
  wallArea: ["height", "openings"],
  slope: ["slopeRise", "slopeAs"],
  length: THICKNESS,
  arcLength: THICKNESS,
  perimeter: THICKNESS,
  polylength: [...THICKNESS, "rise"],
  count: ["countStyle"],
};

/**
 * Numbers beyond it are clamped, not dropped: a depth of 2e9 is read as 1e9.
 */
const MAX_SIZE = 1e9;
const MAX_TYPED = 200;
const PLACES = 6;

/** Cleans what a stored tool holds. */
export function readSavedInputs(value: unknown): SavedInputs | undefined {
  if (!isPlainObject(value)) return undefined;
  const size = (member: unknown) => readNumber(member, 0, MAX_SIZE);
  // An empty text is a value of its own here, but readText would turn it into undefined and so
  // lose it.
  const typed = (member: unknown) => (member === "" ? "" : readText(member, MAX_TYPED));
  const { countStyle, typedIn } = value;
  // A unit stays only if it is "ft" or "m" and the stored record has a member of that name: with a
  // depth alone, { depth: "ft", rise: "m" } leaves { depth: "ft" }.
  const units = Object.entries(isPlainObject(typedIn) ? typedIn : {}).flatMap(([input, unit]) => {
    const known = readChoice(unit, ["ft", "m"] as const);
    return known && input in value ? [[input, known] as const] : [];
  });
  // A depth or height of 0 is left out, and so is a negative one, which is clamped to 0 first.
  // Openings of 0 stay, as does a slopeRise below 0.
  const inputs = definedMembers<SavedInputs>({
    depth: size(value.depth) || undefined,
    height: size(value.height) || undefined,
    openings: size(value.openings),
    slopeRise: readNumber(value.slopeRise, -MAX_SIZE, MAX_SIZE),
    slopeAs: readChoice(value.slopeAs, SLOPE_FORMS),
    rise: typed(value.rise),
    lengthWidth: typed(value.lengthWidth),
    lengthDepth: typed(value.lengthDepth),
    labelVolume: typeof value.labelVolume === "boolean" ? value.labelVolume : undefined,
    countStyle: isPlainObject(countStyle) ? readCountStyle(countStyle) : undefined,
    typedIn: units.length > 0 ? Object.fromEntries(units) : undefined,
  });
  // An empty object would pass for inputs in inputsOfSavedTool and keep it from looking at the
  // shape.
  return Object.keys(inputs).length > 0 ? inputs : undefined;
}

function readCountStyle(stored: object): CountStyle {
  // The stored style is wrapped like a markup's data, so countStyleOf reads both by the same
  // rules.
  return countStyleOf({ data: { [TAKEOFF_KEYS.countStyle]: stored as PlainValue } });
}

/** What the tool draws with: a saved markup tells it itself. */
export function inputsOfSavedTool({ inputs, shape, tool }: SavedTool): SavedInputs {
  // Stored inputs win over the shape. The shape is parsed only for tools listed in inputsOfTool.
  if (inputs || !shape || !inputsOfTool[tool]) return inputs ?? {};
  try {
    // Replies are markups too, so the first one that answers no other is taken.
    const markup = readXfdf(shape).annotations.find(({ inReplyTo }) => inReplyTo === null);
    return markup ? inputsOfMarkup(markup, tool) : {};
  } catch {
    return {}; // placing it tells that it can't be read
  }
}

function inputsOfMarkup(markup: Annotation, tool: ToolKind): SavedInputs {
  const { depth, depthUnit, height, heightUnit, rise, riseUnit, slopeAs } = takeoffSettingsOf(markup);
  switch (tool) {
    case "volume":
      // Null means that the markup has no depth; a number without its size would be useless, so
      // nothing is returned.
      return depth === null ? {} : { depth, typedIn: unitOf("depth", depthUnit) };
    case "wallArea":
      // The openings are those of the wall that was saved.
      return height === null ? {} : { height, openings: 0, typedIn: unitOf("height", heightUnit) };
    case "slope":
      return rise === null ? {} : { slopeRise: rise, slopeAs, typedIn: unitOf("slopeRise", riseUnit) };
    case "count":
      return { countStyle: countStyleOf(markup) };
    default:
      return lengthInputs(markup, tool);
  }
}

function unitOf(input: SavedInput, unit: unknown): SavedInputs["typedIn"] {
  // With any other unit the size is still returned, just without an entry for its unit.
  return unit === "ft" || unit === "m" ? { [input]: unit } : {};
}

/** The markup keeps them in metres. */
function lengthInputs({ data }: Annotation, tool: ToolKind): SavedInputs {
  const [width, depth] = [data[MEASURING_KEYS.width], data[MEASURING_KEYS.depth]];
  const rises = data[RISE_KEY];
  // Equal rises become one text, so [3, 3] gives "3", while [3, 4] gives an empty one. Without a
  // list `first` is undefined, which ends as an empty text as well.
  const [first, ...others] = Array.isArray(rises) ? rises : [];
  return {
    lengthWidth: metresText(width),
    lengthDepth: metresText(depth),
    labelVolume: data[MEASURING_KEYS.labelVolume] === true,
    // Those of single segments fit no other run.
    ...(tool === "polylength" && { rise: others.every((other) => other === first) ? metresText(first) : "" }),
    typedIn: { lengthWidth: "m", lengthDepth: "m", rise: "m" },
  };
}

function metresText(value: unknown): string {
  // Anything but a finite number becomes an empty text, never "NaN" or "undefined".
  return typeof value === "number" && Number.isFinite(value) ? String(roundTo(value, PLACES)) : "";
}
