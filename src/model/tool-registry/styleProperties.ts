/*
 * Tells which style properties a selection of markups has in common and which value to show for
 * each. A table maps the kind of a markup to its properties; commonStyleProperties intersects
 * these lists, and commonStyleValue compares what styleValueOf reads from the markups. Values are
 * plain strings, numbers or null, so that they can be compared with ===. Two further functions
 * settle how a cloudy border is shown and whether a selection can be hatched.
 */
import type { LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import type { CountShape } from "@quorvel/annotations/model/data-records/countStyle";
import type { TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";
import type { LineStyle } from "./styleChoices";

/** The style properties in the order in which the properties panel shows them. */
export const stylePropertyLabels = {
  font: "Font",
  fontColor: "Text colour",
  fontSize: "Text size",
  decoration: "Bold, italic, underline, strikeout",
  textAlign: "Text alignment",
  lineColor: "Line colour",
  lineWidth: "Line width",
  lineStyle: "Line style",
  lineOpacity: "Line opacity",
  lineStart: "Line start",
  lineEnd: "Line end",
  fillColor: "Fill colour",
  fillOpacity: "Fill opacity",
  countStyle: "Count style",
} as const;

export type StyleProperty = keyof typeof stylePropertyLabels;

/**
 * Taken from the labels, so their order is also the order of the results of commonStyleProperties.
 */
const styleProperties = Object.keys(stylePropertyLabels) as readonly StyleProperty[];

/** What the properties panel reads of a row of the markup list. */
export interface StyledMarkup {
  readonly kind: string;
  readonly locked: boolean;
  readonly color: string;
  readonly style: {
    readonly width: number;
    readonly opacity: number;
    /** "#rrggbb" in lower case. */
    readonly fill: string | null;
    readonly fontSize: number;
    readonly fontFamily: string;
    readonly dashed: boolean;
  };
  /** Each member is there only where it differs from the plain look. */
  readonly props?: {
    readonly fontColor?: string;
    readonly bold?: boolean;
    readonly italic?: boolean;
    readonly underline?: boolean;
    readonly strikeout?: boolean;
    readonly align?: TextAlign;
    readonly verticalAlign?: VerticalAlign;
    readonly lineStyle?: LineStyle;
    readonly cloudBorder?: boolean;
    readonly startEnding?: LineEnding;
    readonly endEnding?: LineEnding;
    readonly fillOpacity?: number;
    readonly countShape?: CountShape;
    /** Set on a cloud that carries a text. */
    readonly cloudPlus?: boolean;
  };
}

const line = ["lineColor", "lineWidth", "lineStyle", "lineOpacity"] as const;
/**
 * The lists build on one another: what is added to the line's list also reaches shapes, texts and
 * open lines, but not the plain lines, which are spelled out because they lack a line style.
 */
const shape = [...line, "fillColor", "fillOpacity"] as const;
const text = ["font", "fontColor", "fontSize", "decoration", "textAlign", ...shape] as const;
const openLine = [...line, "lineStart", "lineEnd"] as const;
const plainLine = ["lineColor", "lineWidth", "lineOpacity"] as const;
const counted = ["lineColor", "countStyle"] as const;
const textMark = ["lineColor", "lineOpacity"] as const;

/**
 * Filled while the module loads. The lists above must therefore come first, while kinds can stand
 * below because function declarations are hoisted.
 */
const propertiesOfKind = new Map<string, readonly StyleProperty[]>([
  ...kinds(text, "freeText", "callout"),
  ...kinds(shape, "rectangle", "ellipse", "polygon", "cloud", "area", "volume"),
  ...kinds(openLine, "line", "arrow", "polyline", "length"),
  ...kinds(line, "arc", "polylength", "perimeter", "wallArea", "slope"),
  ...kinds(plainLine, "ink", "radius", "diameter", "angle"),
  ...kinds(counted, "count", "point"),
  ...kinds(textMark, "highlight", "underline", "strikeout", "squiggly", "insertText", "replaceText", "note"),
  ...kinds(["lineOpacity"], "stamp"),
]);

function kinds(properties: readonly StyleProperty[], ...names: string[]): [string, readonly StyleProperty[]][] {
  return names.map((name) => [name, properties]);
}

function propertiesOf({ kind, props }: StyledMarkup): readonly StyleProperty[] {
  // A cloud with a text has the text properties as well, which its kind alone doesn't tell, so
  // this must come before the look-up.
  if (kind === "cloud" && props?.cloudPlus) return text;
  // A kind missing from the table has no properties, and one such markup empties the choice for
  // the whole selection.
  return propertiesOfKind.get(kind) ?? [];
}

/** The properties that can be changed on all markups together; a locked one allows none. */
export function commonStyleProperties(markups: readonly StyledMarkup[]): StyleProperty[] {
  if (markups.length === 0 || markups.some(({ locked }) => locked)) return [];
  // Markups of like kinds share the same array, so the set shrinks a selection of 500 rectangles
  // to one list to search.
  const offered = new Set(markups.map(propertiesOf));
  // A rectangle and an arrow, for example, share the line's colour, width, style and opacity; fill
  // and line ends drop out.
  return styleProperties.filter((property) => [...offered].every((properties) => properties.includes(property)));
}

export type StyleValue = string | number | null;

/**
 * Doesn't check that the property suits the kind: a line would also give a font. Take the property
 * from commonStyleProperties first.
 */
export function styleValueOf({ kind, color, style, props = {} }: StyledMarkup, property: StyleProperty): StyleValue {
  switch (property) {
    case "font":
      return style.fontFamily;
    case "fontColor":
      return props.fontColor ?? color;
    case "fontSize":
      return style.fontSize;
    case "decoration":
      // The letters come in a fixed order, so bold with italic is "bi" for any markup and equal
      // decorations compare as equal. None gives "".
      return [props.bold && "b", props.italic && "i", props.underline && "u", props.strikeout && "s"]
        .filter(Boolean)
        .join("");
    case "textAlign":
      // Both directions in one string, such as "left top", so that they are compared and shown as
      // one value.
      return `${props.align ?? "left"} ${props.verticalAlign ?? "top"}`;
    case "lineColor":
      return color;
    case "lineWidth":
      return style.width;
    case "lineStyle":
      // A style recorded in the props or a cloudy border wins; the plain dashed flag decides only
      // when there is neither.
      return lineStyleShown(kind, props.lineStyle, props.cloudBorder) ?? (style.dashed ? "dash" : "solid");
    case "lineOpacity":
      return style.opacity;
    case "lineStart":
      return props.startEnding ?? "None";
    case "lineEnd":
      return props.endEnding ?? "None";
    case "fillColor":
      return style.fill;
    case "fillOpacity":
      // Null stands for no fill, which differs from a fill that is fully opaque (1).
      return style.fill === null ? null : (props.fillOpacity ?? 1);
    case "countStyle":
      return props.countShape ?? "circle";
  }
}

/** The value that all markups have; undefined when they differ. */
export function commonStyleValue(markups: readonly StyledMarkup[], property: StyleProperty): StyleValue | undefined {
  const [first] = markups;
  const value = first && styleValueOf(first, property);
  // For an empty list every() is true but there is no first markup, so the result is still
  // undefined. A null result is a real value: none of the markups has a fill.
  return markups.every((markup) => styleValueOf(markup, property) === value) ? value : undefined;
}

/** The line style that stands for a border: a cloudy one shows as "cloud", but a cloud's own dashes tell more. */
export function lineStyleShown(
  kind: string,
  lineStyle: LineStyle | undefined,
  cloudBorder = false,
): LineStyle | undefined {
  if (!cloudBorder) return lineStyle;
  // With a cloudy border, a cloud with "dash" gives "dash", a cloud with "solid" gives "cloud",
  // and a rectangle gives "cloud" even when it has dashes.
  return kind === "cloud" && lineStyle && lineStyle !== "solid" ? lineStyle : "cloud";
}

/**
 * Narrower than the kinds that may have a cloud border: text boxes and callouts are left out.
 */
const hatchKinds = new Set(["rectangle", "ellipse", "polygon", "cloud", "area"]);

export function hatchAllowed(markups: readonly Pick<StyledMarkup, "kind">[]): boolean {
  return markups.length > 0 && markups.every(({ kind }) => hatchKinds.has(kind));
}
