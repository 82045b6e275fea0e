/*
 * Converts tool sets between the .btx form and the chest's own, and tells by name what didn't come
 * along. btxSetToChestSet turns a stored tool into a kind, a style and, except for plain measures,
 * markups as XFDF. chestSetToBtxSet reads that XFDF back or, where there is none, builds a
 * template markup from the style. Both leave out a tool that converts to null. The directions
 * mirror each other in the numbering styles, the links within a group and the two kinds of scale,
 * so a change to one can need its match in the other.
 */
import { markedUpright, uprightShape } from "@app/adapter/tools/eraser-and-placing/rescaleMarkups";
import type { NumberingSettings, NumberingStyle } from "@app/model/count-numbering/numbering";
import { newSavedToolId } from "@app/model/saved-tools/savedTool";
import type { SavedToolLink as ToolLink } from "@app/model/saved-tools/toolLinks";
import { linkFromEngine } from "@app/model/saved-tools/toolLinks";
import { MAX_SIZE_FACTOR, MIN_SIZE_FACTOR } from "@app/model/saved-tools/toolScales";
import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { Annotation, MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { parseHexColour, TRANSPARENT, toHexColour } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { ChestDocumentItem, ChestDocumentSet } from "../model/toolChest";
import { stampToolPicture } from "../raster/toolPictures";
import { BTX_TYPE_PREFIX, btxMarkupKind } from "./dictionary/annotationTypes";
import { markupToBtxAnnotation } from "./dictionary/fromMarkup";
import type { MarkupDictValue } from "./dictionary/markupDictValue";
import { btxMeasureOf } from "./dictionary/measureText";
import { parseMarkupDictionary } from "./dictionary/syntax";
import { btxAnnotationToMarkup } from "./dictionary/toMarkup";
import type { BtxAction, BtxChild, BtxItem, BtxNumberStyle, BtxSequence, BtxToolSet } from "./file/btxToolSet";

/**
 * Bounds the members of a group in both directions.
 */
const MAX_MEMBERS = 256;
const MAX_KIND_NAME = 30;
const MAX_SHOWN_NAME = 60;
const LAYER = "Markups";

// From .btx

export interface ConvertedSet<Set> {
  readonly set: Set;
  /** The names of tools that were left out, with what they lack. */
  readonly skipped: readonly string[];
}

export function btxSetToChestSet(set: BtxToolSet): ConvertedSet<ChestDocumentSet> {
  const skipped: string[] = [];
  const items = set.items.flatMap((stored) => {
    // btxItemToTool fills this list while it works, so it means something only after that call.
    const lost: string[] = [];
    // Also its markup would go by the random letters.
    const item = { ...stored, name: givenName(stored) };
    const tool = btxItemToTool(item, lost);
    if (!tool) skipped.push(`${item.name.slice(0, MAX_SHOWN_NAME) || "unnamed"} (${kindName(item.type)})`);
    else if (lost.length > 0) {
      // lost has an entry for each member, the Set one for each kind: two lost attachments give "2
      // of its group: file attachment".
      skipped.push(`${tool.name} (${lost.length} of its group: ${[...new Set(lost)].join(", ")})`);
    }
    return tool ?? [];
  });
  const { id, title, version, baselineScale, doScale } = set;
  // Settings that are null get no key here, and chestSetToBtxSet turns a missing key back into
  // null. A set without an id gets a new one, and its unknown elements aren't carried over.
  return {
    set: {
      ...{ id: id ?? newSavedToolId(), title, version, items, collapsed: false },
      ...(baselineScale !== null && { baselineScale }),
      ...(doScale !== null && { doScale }),
    },
    skipped,
  };
}

/** As people say it: "AnnotationMeasureArea" is "area". */
function kindName(type: string): string {
  // "AnnotationBRXStamp" becomes "BRXStamp", the form that the keys below have. A type without the
  // prefix works as well.
  const name = type.replace(BTX_TYPE_PREFIX, "").replace("Annotation", "");
  const known = new Map([
    ["BBImage", "image"],
    ["BRXStamp", "stamp"],
    ["FreeText", "text box"],
    ["MeasureCount", "count"],
  ]);
  // "FileAttachment" is split at its inner capital into "file attachment". Lowercasing has to
  // follow the split, which looks for capitals.
  const words = name
    .replace(/^Measure/, "")
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .toLowerCase()
    .replace(/[^a-z0-9 +-]/g, "")
    .trim();
  return known.get(name) ?? (words.slice(0, MAX_KIND_NAME) || "unknown");
}

/** The other program names tools without a name by sixteen random letters. */
function givenName({ name }: BtxItem): string {
  // Takes exactly sixteen capitals from A to Z; a digit, a space or a small letter makes it a name
  // to keep.
  return /^[A-Z]{16}$/.test(name) ? "" : name;
}

const PLAIN_MEASURES = new Map<string, ToolKind>([
  ["AnnotationMeasureAngle", "angle"],
  ["AnnotationMeasureRadius", "radius"],
  ["AnnotationMeasureDiameter", "diameter"],
]);

/**
 * These kinds get a measuring scale, and their mode is "properties" whatever the file says.
 */
const MEASURING: ReadonlySet<ToolKind> = new Set<ToolKind>(["length", "polylength", "area", "perimeter"]);

/** Null for a tool that has no place here. `lost` gets the kinds of what its group had to leave behind. */
function btxItemToTool(item: BtxItem, lost: string[]): ChestDocumentItem | null {
  // Comes before markupOf, because these kinds are kept as a style even where their dictionary
  // gives no markup.
  const measure = PLAIN_MEASURES.get(item.type.replace(BTX_TYPE_PREFIX, ""));
  if (measure) return measuringTool(item, measure);
  const main = markupOf(item, item);
  const type = main && toolKindOfMarkup(main, item.type);
  // Null without a markup and also for a markup that no tool makes. The members aren't looked at
  // then, so lost stays empty.
  if (!type) return null;
  // inReplyTo ties a member to the main markup inside the XFDF. toolToBtxItem later finds the main
  // one by its null inReplyTo.
  const members = item.children.slice(0, MAX_MEMBERS).flatMap((child) => {
    const markup = markupOf(item, child);
    if (!markup) lost.push(kindName(child.type));
    return markup ? [{ ...markup, inReplyTo: main.id, replyType: "group" as const }] : [];
  });
  const scale = MEASURING.has(type) ? btxMeasureOf(item) : null;
  const link = item.action && linkFromEngine(item.action);
  // The name falls back to the markup's subject and then to the kind. sizeScale is the stored
  // number, kept only where it changes something: null, 1, zero and negative values are left out,
  // and the rest is clamped. scale is the separate measuring scale from btxMeasureOf.
  return {
    ...{ id: newSavedToolId(), name: item.name || main.subject || type, type },
    markup: writeXfdf([main, ...members].map(markedUpright)),
    mode: MEASURING.has(type) ? "properties" : type === "stamp" ? "drawing" : item.mode,
    ...(item.scale !== null &&
      item.scale > 0 &&
      item.scale !== 1 && { sizeScale: clamp(item.scale, MIN_SIZE_FACTOR, MAX_SIZE_FACTOR) }),
    ...(scale && { scale }),
    ...(item.sequence && { sequence: sequenceFromBtx(item.sequence) }),
    ...(link && { link }),
    properties: { style: toolStyleOfMarkup(main, type), subject: main.subject ?? "", layer: LAYER },
  };
}

function markupOf(item: BtxItem, { type, raw }: BtxChild): Annotation | null {
  // A child has no resources of its own, so it borrows those of its tool. A tool passed as its own
  // child keeps its type and raw.
  const part = { ...item, type, raw };
  return btxMarkupKind(part) === null ? null : btxAnnotationToMarkup(part, 0, { pictureOf: stampToolPicture });
}

function measuringTool(item: BtxItem, type: ToolKind): ChestDocumentItem {
  const word = type[0]!.toUpperCase() + type.slice(1);
  const scale = btxMeasureOf(item);
  const look = { opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter" };
  return {
    ...{ id: newSavedToolId(), name: item.name || word, type, mode: "properties" },
    ...(scale && { scale }),
    properties: { style: { ...lineOf(item.raw), ...look }, subject: word, layer: LAYER },
  };
}

/** The colour and width of a measuring tool, which has no markup to take them from. */
function lineOf(raw: string): Pick<ToolStyle, "color" | "width"> {
  let color = "#d0312d";
  let width = 2;
  // Colour and width are replaced separately, so an unusable border leaves a good colour in place,
  // and a raw that doesn't parse leaves both defaults.
  try {
    const dictionary = parseMarkupDictionary(raw);
    const channels = dictionary.get("C");
    if (isColour(channels)) {
      // Clamping comes before scaling: 1.2 becomes 1 and then 255, while 0.5 gives 127.5, which
      // hexOf rounds to 128.
      const [r, g, b] = channels.map((channel) => clamp(channel, 0, 1) * 255) as [number, number, number];
      color = hexOf({ r, g, b, a: 1 });
    }
    const border = dictionary.get("BS");
    const stroke = border instanceof Map ? border.get("W") : undefined;
    // A width of 30 is cut to 24; a zero, negative or missing one keeps the 2.
    if (typeof stroke === "number" && stroke > 0 && Number.isFinite(stroke)) width = Math.min(24, stroke);
  } catch {
    // It draws in the usual way.
  }
  return { color, width };
}

function isColour(value: MarkupDictValue | undefined): value is readonly number[] {
  // Takes RGB alone: one number for grey or four for CMYK leave the default colour.
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite);
}

function hexOf({ r, g, b, a }: Colour): string {
  return toHexColour({ r: Math.round(r), g: Math.round(g), b: Math.round(b), a }).toLowerCase();
}

/** The tool that makes such markups; null when none does. */
export function toolKindOfMarkup(markup: Annotation, btxType: string): ToolKind | null {
  const isCloudy = markup.border.style === "cloudy";
  switch (markup.type) {
    case "square":
      return isCloudy ? "cloud" : "rectangle";
    case "circle":
      return "ellipse";
    case "line":
      return markup.intent === "LineDimension" ? "length" : "line";
    case "polyline":
      // The stored type is asked before the intent, because templateMarkupOf gives perimeter and
      // polylength the same intent and only the type tells them apart.
      if (btxType.endsWith("AnnotationMeasurePerimeter")) return "perimeter";
      if (btxType.endsWith("AnnotationMeasurePolylength") || markup.intent === "PolyLineDimension") return "polylength";
      return "polyline";
    case "polygon":
      if (btxType.endsWith("AnnotationMeasurePerimeter")) return "perimeter";
      // Measuring goes before the cloudy edge, so an area with such an edge stays an area.
      if (btxType.endsWith("AnnotationMeasureArea") || markup.intent === "PolygonDimension") return "area";
      return isCloudy ? "cloud" : "polygon";
    case "freetext":
      return markup.kind === "callout" ? "callout" : "freeText";
    case "ink":
      return "ink";
    case "text":
      // A text markup makes a tool only if it carries a count; a plain note gives null.
      return markup.count ? "count" : null;
    case "stamp":
      return markup.image ? "stamp" : null;
    default:
      return null;
  }
}

function toolStyleOfMarkup(markup: Annotation, tool: ToolKind): ToolStyle {
  const { colour, fillColour, strokeWidth: width, opacity, border } = markup;
  // Markups without a font get an empty one here, so size 12 and Inter apply to them.
  const font: Partial<MarkupFont> = markup.type === "freetext" ? markup.font : {};
  const ends = markup.type === "line" || markup.type === "polyline" ? markup : null;
  // Optional settings at their default get no key. A fully transparent fill becomes null, which
  // templateMarkupOf turns back into TRANSPARENT. A cloud tool gets no cloudBorder, as its kind
  // says so already.
  return {
    ...{ color: hexOf(colour), fill: fillColour.a > 0 ? hexOf(fillColour) : null, width, opacity },
    ...{ fontSize: font.size ?? 12, fontFamily: font.family ?? "Inter" },
    ...(border.style === "dashed" && { dashed: true }),
    ...(border.style === "cloudy" && tool !== "cloud" && { cloudBorder: true }),
    ...(ends && ends.startEnding !== "None" && { startEnding: ends.startEnding }),
    ...(ends && ends.endEnding !== "None" && { endEnding: ends.endEnding }),
    ...(font.bold && { bold: true }),
    ...(font.italic && { italic: true }),
    ...(font.underline && { underline: true }),
    ...(font.strikeout && { strikeout: true }),
    ...(markup.type === "freetext" && markup.align !== "left" && { textAlign: markup.align }),
    ...(markup.type === "freetext" && markup.verticalAlign !== "top" && { textVerticalAlign: markup.verticalAlign }),
  };
}

/**
 * Used both ways: looked up by key for the file, searched by value for the chest. No two entries
 * may share a value, or the first would win in the search.
 */
const NUMBER_STYLES: { readonly [style in NumberingStyle]: BtxNumberStyle } = {
  None: "none",
  Number: "number",
  RomanSmall: "roman-lower",
  RomanBig: "roman-upper",
  LetterSmall: "letter-lower",
  LetterBig: "letter-upper",
};

function sequenceFromBtx({ enabled, style, start, step, reset, prefix, suffix, renumber }: BtxSequence) {
  // A style without an entry becomes "Number". renumber is stored only when it is false; a missing
  // one means true, and sequenceToBtx takes it so. The id isn't kept and goes back as null.
  const styles = Object.keys(NUMBER_STYLES) as NumberingStyle[];
  return {
    ...{ enabled, style: styles.find((name) => NUMBER_STYLES[name] === style) ?? "Number", start, increment: step },
    ...{ reset: reset === "page" ? "Page" : "Document", digits: 1, prefix, suffix },
    ...(!renumber && { renumber }),
  } satisfies NumberingSettings;
}

// To .btx

export function chestSetToBtxSet(set: ChestDocumentSet): ConvertedSet<BtxToolSet> {
  const skipped: string[] = [];
  const items = set.items.flatMap((tool) => {
    const converted = toolToBtxItem(tool);
    // Gives one reason for a tool: lost members are told before what LOST names. In both of those
    // cases the tool is still written.
    if (!converted) skipped.push(tool.name);
    else if (converted.lost > 0) skipped.push(`${tool.name} (${converted.lost} of its group)`);
    else if (tool.type in LOST) skipped.push(`${tool.name} (its ${LOST[tool.type]})`);
    return converted?.item ?? [];
  });
  const { id, title, version, baselineScale = null, doScale = null } = set;
  return { set: { id, title, version, baselineScale, doScale, items, unknown: [] }, skipped };
}

/**
 * Replaces the type that markupToBtxAnnotation gives. Perimeter and polylength have the same
 * template, so the markup wouldn't tell them apart. Kinds without an entry, such as length, keep
 * the given type.
 */
const MEASURE_TYPES: { readonly [tool in ToolKind]?: string } = {
  area: `${BTX_TYPE_PREFIX}AnnotationMeasureArea`,
  perimeter: `${BTX_TYPE_PREFIX}AnnotationMeasurePerimeter`,
  polylength: `${BTX_TYPE_PREFIX}AnnotationMeasurePolylength`,
  angle: `${BTX_TYPE_PREFIX}AnnotationMeasureAngle`,
  radius: `${BTX_TYPE_PREFIX}AnnotationMeasureRadius`,
  diameter: `${BTX_TYPE_PREFIX}AnnotationMeasureDiameter`,
};

/** What such files can't say of a tool: it comes back as the closest one that they know. */
const LOST: { readonly [tool in ToolKind]?: string } = {
  ...{ volume: "depth", wallArea: "height", slope: "slope", ellipseArea: "area" },
};

function toolToBtxItem(tool: ChestDocumentItem): { readonly item: BtxItem; readonly lost: number } | null {
  // The names cross over: sizeScale becomes the item's scale, while the tool's scale is for
  // measuring and goes to markupToBtxAnnotation.
  const { name, type, scale, sizeScale, sequence, link } = tool;
  const template = markupsIn(tool.markup);
  // The main markup is the first that replies to no other; without one, the style has to give it.
  const main = template.find(({ inReplyTo }) => inReplyTo === null) ?? templateMarkupOf(tool);
  // Without stored markups there is no drawing to repeat, so "properties" is written whatever the
  // tool's own mode is.
  const mode = template.length > 0 ? tool.mode : "properties";
  const item = main && markupToBtxAnnotation(main, { name, mode, scale });
  if (!item) return null;
  // Replies are left out and don't count as lost. Members beyond the bound do: of 300 others 256
  // are tried, so at least 44 are lost, plus those that convert to null.
  const others = template.filter((markup) => markup !== main && markup.replyType !== "reply");
  const children = others.slice(0, MAX_MEMBERS).flatMap((markup) => markupToBtxAnnotation(markup) ?? []);
  // Children are numbered after the failed ones are gone: of three with the second lost, the
  // others get index 1 and 2.
  return {
    item: {
      ...item,
      type: MEASURE_TYPES[type] ?? item.type,
      scale: sizeScale ?? null,
      children: children.map(({ type, raw, x, y }, place) => ({ type, raw, x, y, index: place + 1 })),
      sequence: sequence ? sequenceToBtx(sequence) : null,
      action: link ? linkToBtx(link) : null,
    },
    lost: others.length - children.length,
  };
}

function markupsIn(xfdf: string | undefined): readonly Annotation[] {
  try {
    return xfdf ? uprightShape(readXfdf(xfdf).annotations) : [];
  } catch {
    // Unreadable XFDF counts as none, so the tool falls back on its style.
    return [];
  }
}

function sequenceToBtx({ enabled, style, start, increment, reset, prefix, suffix, renumber }: NumberingSettings) {
  return {
    ...{ enabled, style: NUMBER_STYLES[style], start, step: increment, prefix, suffix, id: null },
    ...{ reset: reset === "Page" ? "page" : "document", renumber: renumber !== false },
  } satisfies BtxSequence;
}

function linkToBtx(link: ToolLink): BtxAction {
  if (link.kind === "url") return { kind: "uri", enabled: true, id: null, uri: link.url, dms: null };
  const fit = { name: "Fit", params: [] } as const;
  // The link counts pages from 1 and the action from 0, so page 3 is written as 2.
  return { kind: "goto-file", enabled: true, id: null, path: "", relative: false, page: link.page - 1, fit };
}

const BOX = { x1: 0, y1: 0, x2: 72, y2: 36 };
const CORNERS = [
  { x: 0, y: 0 },
  { x: 72, y: 0 },
  { x: 36, y: 36 },
];
/**
 * A zigzag: at x 0, 24, 48 and 72 the y is 0, 18, 0 and 18.
 */
const WAVE = [...[0, 24, 48, 72].entries()].map(([index, x]) => ({ x, y: (index % 2) * 18 }));

/** A markup in the style of a tool that has none of its own; null for tools that a style alone doesn't tell. */
export function templateMarkupOf({ name, type, properties }: ChestDocumentItem): Annotation | null {
  const { style, subject } = properties;
  const isCloudy = type === "cloud" || style.cloudBorder === true;
  // An unreadable line colour stays undefined, while a missing or unreadable fill becomes
  // transparent.
  const common = {
    ...{ page: 0, subject: subject || name, opacity: style.opacity, strokeWidth: style.width },
    colour: parseHexColour(style.color) ?? undefined,
    fillColour: (style.fill && parseHexColour(style.fill)) || TRANSPARENT,
  };
  const boxed = { ...common, box: BOX, rotation: 0 };
  // An ending named in the style comes first, even "None". Without one the arrow flags count, and
  // an arrow tool ends in an open arrow.
  const ends = {
    startEnding: style.startEnding ?? (style.startArrow ? "OpenArrow" : "None"),
    endEnding: style.endEnding ?? (style.endArrow || type === "arrow" ? "OpenArrow" : "None"),
  } as const;
  const line = { ...common, ...ends, start: CORNERS[0]!, end: CORNERS[1]!, leader: null, caption: null };
  const path = { ...common, points: CORNERS, startEnding: "None", endEnding: "None" } as const;
  const ring = { ...common, points: CORNERS, shape: "free", cloudArcs: "equal" } as const;
  switch (type) {
    case "rectangle":
    case "cloud":
      // A cloud and a rectangle with a cloud border give the same cloudy square, which
      // toolKindOfMarkup takes for a cloud.
      return createAnnotation("square", { ...boxed, ...(isCloudy && { border: { style: "cloudy" } }) });
    case "ellipse":
      return createAnnotation("circle", boxed);
    case "line":
    case "arrow":
      return createAnnotation("line", line);
    case "length":
      return createAnnotation("line", { ...line, intent: "LineDimension" });
    case "polygon":
      return createAnnotation("polygon", ring);
    case "area":
      return createAnnotation("polygon", { ...ring, intent: "PolygonDimension" });
    case "polyline":
      return createAnnotation("polyline", path);
    case "perimeter":
    case "polylength":
      // The same markup serves both kinds; MEASURE_TYPES sets them apart in the file.
      return createAnnotation("polyline", { ...path, intent: "PolyLineDimension" });
    case "ink":
      return createAnnotation("ink", { ...common, strokes: [WAVE], highlighter: false });
    case "freeText":
      return createAnnotation("freetext", {
        ...{ ...boxed, kind: "plain", callout: null, align: "left", verticalAlign: "top", autoSize: "none" },
        font: {
          ...{ family: style.fontFamily || "Helvetica", size: style.fontSize || 12 },
          ...{ colour: common.colour ?? TRANSPARENT, bold: style.bold, italic: style.italic },
        },
      });
    default:
      // toolToBtxItem then gives null too, and the tool's name goes into skipped.
      return null;
  }
}
