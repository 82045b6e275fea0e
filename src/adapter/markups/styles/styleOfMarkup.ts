/*
 * Reads a stored markup and tells how it looks, leaving out most of what is plain, such as a solid
 * line or missing endings. Separate functions read the border, endings, text, fill, count symbol,
 * cloud and group members, and styleOfMarkup merges their answers. Sizes and angles are turned
 * from those of the stored sheet into those that people see. A text that was drawn with a cloud
 * takes its fill and line from that cloud, which is looked up in its group.
 */
import type { MarkupStyleProps } from "@app/model/markupRow";
import { dashPatternName } from "@quorvel/annotations/drawing/borderStyles";
import { canBeCloudy, isCloudy } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { countStyleOf, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { hatchSettingsOf, normaliseHatchAngle } from "@quorvel/annotations/model/data-records/hatchSettings";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { labelAndComment } from "@quorvel/annotations/model/operations/labelAndComment";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { isTransparent, toHexColour } from "@quorvel/core/geometry/colour";
import type { Colour, PageGeometry } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { groupChildren } from "@quorvel/tools/selection/markupSelection";
import { textDecorations } from "../../tools/drawing-tools/textLook";
import { isStruckForReplacement, kindOfType } from "../rows/markupKind";

export function hexColourOf(colour: Colour): string {
  return toHexColour(colour).toLowerCase();
}

/** A text that was drawn together with a cloud, or its cloud. */
export function isOfCloudPlus({ toolName }: Annotation): boolean {
  return toolName === "cloudPlus" || toolName === "cloud-plus";
}

/** The cloud that belongs to such a text. */
function cloudOf(markup: Annotation, members: readonly Annotation[]): Annotation | null {
  if (markup.type !== "freetext" || !isOfCloudPlus(markup)) return null;
  // The first cloudy square of the group counts. Without one the text is told with its own fill
  // and border.
  return members.find((member) => member.type === "square" && isCloudy(member)) ?? null;
}

/** What the sheet of a markup says of the sizes and angles in it. */
export type StoredSheet = Pick<PageGeometry, "userUnit" | "rotation">;

const PLAIN_SHEET: StoredSheet = { userUnit: 1, rotation: 0 };

/** A size that is stored in the units of a page, as people are told it. */
export function inPoints(size: number, userUnit: number): number {
  // Rounded because dividing by the user unit when storing and multiplying here need not give back
  // the exact number. With a unit of 1 nothing was divided, so the size passes unchanged.
  return userUnit === 1 ? size : roundTo(size * userUnit, 4);
}

/** How a markup looks, as far as it differs from the plain look; null when it doesn't. Without a store it stands alone. */
export function styleOfMarkup(
  markup: Annotation,
  store: AnnotationStore | null,
  sheet: StoredSheet | null = PLAIN_SHEET,
): MarkupStyleProps | null {
  // Without a store there is no group, so neither a cloud nor members are told.
  const group = store ? groupChildren(store, markup.id) : [];
  // The order matters: cloudProps comes after borderProps and fillProps, so the values of the
  // cloud replace those of the text.
  const props: MarkupStyleProps = {
    ...borderProps(markup),
    ...endingProps(markup),
    ...textProps(markup),
    ...fillProps(markup, sheet ?? PLAIN_SHEET),
    ...countProps(markup),
    ...cloudProps(markup, cloudOf(markup, group), sheet ?? PLAIN_SHEET),
    ...memberProps(markup, group),
  };
  // Drops the members that cloudProps sets to undefined to blot out those of the text, so that
  // they don't count as a difference.
  const says = Object.entries(props).filter(([, value]) => value !== undefined);
  return says.length > 0 ? Object.fromEntries(says) : null;
}

function borderProps(markup: Annotation): MarkupStyleProps {
  const { border, strokeWidth, type } = markup;
  const lineStyle = dashPatternName(border, strokeWidth);
  // The same condition under which lineChanges lets a cloudBorder edit act. For a text with its
  // cloud, cloudProps sets the flag instead.
  const isCloud = border.style === "cloudy" && canBeCloudy(type) && !isOfCloudPlus(markup);
  return { ...(lineStyle !== "solid" && { lineStyle }), ...(isCloud && { cloudBorder: true }) };
}

function endingProps(markup: Annotation): MarkupStyleProps {
  if (markup.type !== "line" && markup.type !== "polyline") return {};
  const { startEnding, endEnding } = markup;
  return { ...(startEnding !== "None" && { startEnding }), ...(endEnding !== "None" && { endEnding }) };
}

function textProps(markup: Annotation): MarkupStyleProps {
  if (markup.type !== "freetext") return {};
  const { font, align, verticalAlign } = markup;
  // The colour is told even when it is the usual one, so styleOfMarkup doesn't return null for a
  // free text.
  return {
    fontColor: hexColourOf(font.colour),
    ...Object.fromEntries(textDecorations.filter((name) => font[name]).map((name) => [name, true])),
    ...(align !== "left" && { align }),
    ...(verticalAlign !== "top" && { verticalAlign }),
  };
}

function fillProps(markup: Annotation, { userUnit, rotation }: StoredSheet): MarkupStyleProps {
  const { fillColour } = markup;
  const { pattern, spacing, width, angle } = hatchSettingsOf(markup);
  // The opacity is told only for a fill that is partly see-through: 0.35 is told, while 1 and a
  // transparent fill are left out. A stored hatch angle of 135 on a sheet rotated by 90 goes to
  // normaliseHatchAngle as 45.
  return {
    ...(!isTransparent(fillColour) && fillColour.a < 1 && { fillOpacity: fillColour.a }),
    ...(pattern && {
      hatch: pattern,
      hatchSpacing: inPoints(spacing, userUnit),
      hatchWidth: inPoints(width, userUnit),
      hatchAngle: normaliseHatchAngle(angle - rotation),
    }),
  };
}

function countProps(markup: Annotation): MarkupStyleProps {
  if (!isCountMarker(markup)) return {};
  const {
    shape,
    rotation = 0,
    scale = 1,
    lengthEach,
    lengthUnit = "m",
    areaEach,
    areaUnit = "m",
  } = countStyleOf(markup);
  // A unit is told only beside its amount, so the default "m" doesn't turn up for a marker that
  // has no length or area.
  return {
    countShape: shape,
    countSymbol: {
      rotation,
      scale,
      ...(lengthEach !== undefined && { lengthEach, lengthUnit }),
      ...(areaEach !== undefined && { areaEach, areaUnit }),
    },
  };
}

/** The fill and the lines that people see behind the text are those of its cloud. */
function cloudProps(markup: Annotation, cloud: Annotation | null, sheet: StoredSheet): MarkupStyleProps {
  if (!cloud) return {};
  const { fillOpacity, hatch, hatchSpacing, hatchWidth, hatchAngle } = fillProps(cloud, sheet);
  const { lineStyle } = borderProps(cloud);
  const isFilled = !isTransparent(cloud.fillColour);
  // The members are set even where they are undefined. If the cloud has no hatch but the text has
  // one, the undefined value overwrites that of the text in styleOfMarkup, which then drops it.
  return {
    cloudPlus: isOfCloudPlus(markup),
    ...(isFilled && { cloudFill: hexColourOf(cloud.fillColour) }),
    fillOpacity,
    ...{ hatch, hatchSpacing, hatchWidth, hatchAngle },
    lineStyle,
    cloudBorder: true,
  };
}

function memberProps(markup: Annotation, group: readonly Annotation[]): MarkupStyleProps {
  // A marker of a count stands for itself only once somebody has written something about it.
  const isListed = (member: Annotation) =>
    !(isCountMarker(member) && !labelAndComment(member).trim()) &&
    !(markup.type === "caret" && isStruckForReplacement(member));
  const members = group.filter(isListed).map((member) => ({
    id: member.id,
    kind: kindOfType(member),
    subject: member.subject ?? "",
    contents: labelAndComment(member),
  }));
  // An empty list is left out, so a group with nothing to list doesn't by itself give the markup a
  // style.
  return members.length > 0 ? { members } : {};
}
