import { scaledBorder } from "@quorvel/annotations/geometry/paths/clouds";
import type { LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import { type HatchPatch, hatchOnPage } from "@quorvel/annotations/model/data-records/hatchSettings";
import { type MarkupBorder, type MarkupFont, SOLID_BORDER } from "@quorvel/annotations/model/markupRecord";
import { BLACK, RED, TRANSPARENT, YELLOW } from "@quorvel/core/geometry/colour";
import type { Colour, PageGeometry } from "@quorvel/core/geometry/geometry";

/** The look a tool gives its markups. Always frozen, colours included, so tools and drafts share it without copying. */
export interface DrawStyle {
  readonly colour: Colour;
  readonly fillColour: Colour;
  /** Points of paper. */
  readonly strokeWidth: number;
  readonly opacity: number;
  readonly border: MarkupBorder;
  readonly startEnding: LineEnding;
  readonly endEnding: LineEnding;
  readonly font: MarkupFont;
  readonly hatch?: HatchPatch;
}

/** Fields without a value change nothing. */
export type DrawStylePatch = { readonly [field in keyof DrawStyle]?: DrawStyle[field] | null | undefined };

const MEASURE_BLUE: Colour = { r: 0, g: 90, b: 200, a: 1 };
const ORANGE: Colour = { r: 255, g: 128, b: 0, a: 1 };
const CLOUDY: MarkupBorder = { style: "cloudy", cloudIntensity: 2 };

const BASE_STYLE: DrawStyle = freezeDrawStyle({
  colour: BLACK,
  fillColour: TRANSPARENT,
  strokeWidth: 1,
  opacity: 1,
  border: SOLID_BORDER,
  startEnding: "None",
  endEnding: "None",
  font: { family: "Helvetica", size: 12, colour: RED },
});

/** What each drawing tool has beside the plain style. A tool without a row doesn't compile. */
const TOOL_STYLES = {
  select: {},
  pan: {},
  line: {},
  arrow: { endEnding: "OpenArrow" },
  polyline: {},
  arc: {},
  polygon: {},
  cloud: { colour: RED, border: CLOUDY },
  "cloud-plus": {},
  rectangle: {},
  "cloudy-rectangle": { colour: RED, border: CLOUDY },
  ellipse: {},
  freehand: {},
  highlighter: { colour: YELLOW, strokeWidth: 20, opacity: 0.5 },
  freetext: { strokeWidth: 0 },
  callout: { endEnding: "OpenArrow" },
  note: { colour: YELLOW },
  count: { colour: YELLOW },
  stamp: { colour: RED },
  highlight: { colour: YELLOW },
  underline: { colour: RED },
  strikeout: { colour: RED },
  squiggly: { colour: RED },
  "insert-text": {},
  "replace-text": {},
  redact: { colour: RED, fillColour: BLACK, strokeWidth: 1.5 },
  distance: { colour: MEASURE_BLUE, startEnding: "OpenArrow", endEnding: "OpenArrow" },
  /** An open run: people know it as a polylength. */
  perimeter: { colour: MEASURE_BLUE },
  "closed-perimeter": { colour: MEASURE_BLUE },
  wall: { colour: MEASURE_BLUE },
  slope: { colour: MEASURE_BLUE },
  area: { colour: MEASURE_BLUE },
  "cloudy-area": { colour: MEASURE_BLUE, border: CLOUDY },
  "rectangle-area": { colour: MEASURE_BLUE },
  "cloudy-rectangle-area": { colour: MEASURE_BLUE, border: CLOUDY },
  "ellipse-area": { colour: MEASURE_BLUE },
  volume: { colour: MEASURE_BLUE },
  "arc-measure": { colour: MEASURE_BLUE },
  angle: { colour: MEASURE_BLUE },
  radius: { colour: MEASURE_BLUE },
  diameter: { colour: MEASURE_BLUE },
  cutout: {},
  wallOpening: {},
  viewport: {},
  calibration: { colour: ORANGE, border: { style: "dashed", dashes: [4, 3] } },
} satisfies { readonly [name: string]: DrawStylePatch };

/** The name that a drawing tool has by itself, and leaves in its markups. */
export type EngineToolName = keyof typeof TOOL_STYLES;

const styleOfTool = new Map<string, DrawStylePatch>(Object.entries(TOOL_STYLES));

/** Tools that are registered several times carry a number: "distance-2" is a "distance". */
function baseToolName(name: string): string {
  return name.replace(/-\d+$/, "");
}

/** The engine's own style for a tool, before the user's. */
export function defaultDrawStyle(name: string): DrawStyle {
  return applyStyle(BASE_STYLE, styleOfTool.get(baseToolName(name)));
}

export function applyStyle(style: DrawStyle, patch?: DrawStylePatch | null): DrawStyle {
  const changes = Object.entries(patch ?? {}).filter(([, value]) => value !== undefined && value !== null);
  return freezeDrawStyle({ ...style, ...Object.fromEntries(changes) });
}

/** The style, whose sizes are points of paper and whose angles are those that people see, as a page stores it. */
export function styleOnPage(style: DrawStyle, page: Pick<PageGeometry, "userUnit" | "rotation"> | null): DrawStyle {
  if (!page || (page.userUnit === 1 && (page.rotation === 0 || !style.hatch))) return style;
  const { userUnit } = page;
  const { strokeWidth, border, font, hatch } = style;
  return applyStyle(style, {
    strokeWidth: strokeWidth / userUnit,
    border: scaledBorder(border, 1 / userUnit),
    font: { ...font, size: font.size / userUnit },
    hatch: hatch && hatchOnPage(hatch, page),
  });
}

function freezeDrawStyle({ colour, fillColour, border, font, hatch, ...rest }: DrawStyle): DrawStyle {
  return Object.freeze({
    ...rest,
    colour: Object.freeze({ ...colour }),
    fillColour: Object.freeze({ ...fillColour }),
    border: Object.freeze({ ...border, ...(border.dashes && { dashes: Object.freeze([...border.dashes]) }) }),
    font: Object.freeze({ ...font, colour: Object.freeze({ ...font.colour }) }),
    ...(hatch && { hatch: Object.freeze({ ...hatch }) }),
  });
}
