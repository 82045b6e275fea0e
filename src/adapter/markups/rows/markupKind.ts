import { isCloudy } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { toolNameOf } from "@quorvel/annotations/geometry/bounds/measured";
import type { Annotation, MarkupKind } from "@quorvel/annotations/model/markupRecord";
import { type TakeoffKind, takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { assumedToolName, textEditToolFor } from "../subjects";

/** The group of the count markers that name points on the ground. */
const GROUND_POINTS = "Quorvel point";

/** What lists call the markups of a tool, by the name that the tool leaves in them. */
const KIND_OF_TOOL: ReadonlyMap<string, MarkupKind> = new Map<string, MarkupKind>([
  ["line", "line"],
  ["arrow", "arrow"],
  ["polyline", "polyline"],
  ["polygon", "polygon"],
  ["rectangle", "rectangle"],
  ["ellipse", "ellipse"],
  ["cloud", "cloud"],
  ["cloudPlus", "cloud"],
  ["ink", "ink"],
  ["freehand", "ink"],
  ["highlighter", "ink"],
  ["freeText", "freeText"],
  ["freetext", "freeText"],
  ["callout", "callout"],
  ["stamp", "stamp"],
  ["length", "length"],
  ["distance", "length"],
  ["polylength", "polylength"],
  ["area", "area"],
  ["rectangle-area", "area"],
  ["ellipse-area", "area"],
  ["perimeter", "perimeter"],
  ["count", "count"],
  ["rectArea", "area"],
  ["ellipseArea", "area"],
  ["highlight", "highlight"],
  ["underline", "underline"],
  ["strikeout", "strikeout"],
  ["squiggly", "squiggly"],
  ["insertText", "insertText"],
  ["replaceText", "replaceText"],
  ["note", "note"],
  ["arc", "arc"],
  ["arcLength", "arc"],
  ["dynamicFill", "area"],
  ["angle", "angle"],
  ["radius", "radius"],
  ["diameter", "diameter"],
  ["volume", "volume"],
  ["wallArea", "wallArea"],
  ["closed-perimeter", "perimeter"],
  ["slope", "slope"],
  ["geoPoint", "point"],
]);

const KIND_OF_TAKEOFF: { readonly [kind in TakeoffKind]?: MarkupKind } = {
  volume: "volume",
  angle: "angle",
  radius: "radius",
  diameter: "diameter",
  wall: "wallArea",
  slope: "slope",
};

export function kindOfTool(name: string): MarkupKind | null {
  return KIND_OF_TOOL.get(name) ?? null;
}

/** A point on the ground, which is kept as a count marker of its own group. */
export function isGroundPoint(markup: Annotation): boolean {
  return markup.type === "text" && markup.count?.group === GROUND_POINTS && !isCommentReply(markup);
}

/** What lists call the markup. `headsReplacement` tells a caret that goes with struck-out text. */
export function kindOfMarkup(markup: Annotation, headsReplacement: boolean): MarkupKind {
  if (isGroundPoint(markup)) return "point";
  const takeoffKind = takeoffKindOf(markup);
  const byTakeoff = takeoffKind && KIND_OF_TAKEOFF[takeoffKind];
  if (byTakeoff) return byTakeoff;
  // Of what other programs drew, the type and the look tell more than the tool that would draw it here.
  const toolName = assumedToolName(markup) ?? markup.toolName ?? (markup.measure && toolNameOf(markup));
  return (toolName && kindOfTool(toolName)) || kindOfType(markup, headsReplacement);
}

export function kindOfType(markup: Annotation, headsReplacement = false): MarkupKind {
  const isMeasured = markup.measure !== null;
  switch (markup.type) {
    case "line":
      if (isMeasured) return "length";
      return markup.endEnding === "None" ? "line" : "arrow";
    case "polyline":
      return isMeasured ? "polylength" : "polyline";
    case "polygon":
      if (isMeasured) return "area";
      return isCloudy(markup) ? "cloud" : "polygon";
    case "square":
      return isCloudy(markup) ? "cloud" : "rectangle";
    case "circle":
      return "ellipse";
    case "strikeout":
      return isStruckForReplacement(markup) ? "replaceText" : "strikeout";
    case "freetext":
      return markup.callout ? "callout" : "freeText";
    case "caret":
      return textEditToolFor(markup.subject, headsReplacement);
    case "text":
      return markup.count ? "count" : "note";
    case "ink":
    case "arc":
    case "stamp":
    case "highlight":
    case "underline":
    case "squiggly":
      return markup.type;
    default:
      return "rectangle";
  }
}

export function isStruckForReplacement({ type, intent }: Annotation): boolean {
  return type === "strikeout" && intent === "StrikeOutTextEdit";
}
