import type { MarkupType } from "@quorvel/annotations/model/markupRecord";
import type { MEASURE_KIND_NAMES } from "@quorvel/annotations/model/operations";
import type { EngineToolName } from "@quorvel/tools/drawing/defaults";
import type { ToolKind } from "./tools";

export interface EngineTool {
  /** The drawing tool behind it, which also gives the first style; null for tools that aren't drawing tools. */
  readonly engine: EngineToolName | null;
  /** What it leaves on the page; null when that is nothing, or a change to another markup. */
  readonly markup: MarkupType | null;
  /** What its markups measure, as `takeoffKindOf` tells it. */
  readonly measures: keyof typeof MEASURE_KIND_NAMES | null;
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
