/*
 * Works out which fields of a markup a requested change of style alters, and returns them as a
 * patch without storing anything. The edit is first brought from paper points and seen angles to
 * the user unit and rotation of the stored sheet. The line, fill, ending and text parts are then
 * worked out separately and merged, and keys that the edit doesn't touch are left out, so an empty
 * patch means there is nothing to do. A free text is refitted last, because its box has to follow
 * the patched look.
 */
import type { StyleEdit } from "@app/state/engine-access/operations/styles";
import {
  borderForDash,
  cloudyBorder,
  colourFromHex,
  dashPatternName,
  isDashedBorder,
} from "@quorvel/annotations/drawing/borderStyles";
import { canBeCloudy, isCloudy } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { toolNameOf } from "@quorvel/annotations/geometry/bounds/measured";
import { scaledBorder } from "@quorvel/annotations/geometry/paths/clouds";
import {
  type HatchPatch,
  hatchOnPage,
  hatchSettingsOf,
  normaliseHatchAngle,
  setHatch,
} from "@quorvel/annotations/model/data-records/hatchSettings";
import { withPaperPoint } from "@quorvel/annotations/model/data-records/textPoint";
import type { Annotation, FreeTextMarkup, MarkupBorder, MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { isTransparent, TRANSPARENT, withAlpha } from "@quorvel/core/geometry/colour";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { textDecorations } from "../../tools/drawing-tools/textLook";
import { refitFreeText } from "../creation/freeTextBoxes";
import { isOfCloudPlus, type StoredSheet } from "./styleOfMarkup";

const CLOUD_INTENTS: readonly (string | null)[] = ["PolygonCloud", "SquareCloud"];
const CLOUD_TOOLS: readonly (string | null)[] = ["cloud", "cloudPlus", "cloud-plus"];
const LEAST_FILL_OPACITY = 0.05;
/** The plan stays readable under a measured area that gets its first fill. */
export const MEASURED_FILL_OPACITY = 0.35;

/** Drawn as a cloud, not as a shape that got a cloudy border. */
function isDrawnAsCloud(markup: Annotation): boolean {
  // A stored tool name wins; toolNameOf is asked only where there is none.
  const isOfTool = CLOUD_TOOLS.includes(markup.toolName ?? toolNameOf(markup));
  return isCloudy(markup) && (CLOUD_INTENTS.includes(markup.intent) || isOfTool);
}

/** An edit, whose sizes are points of paper and whose angles are those that people see, as its sheet stores them. */
function editOnSheet(edit: StyleEdit, { userUnit, rotation }: StoredSheet): StyleEdit {
  // Callers tell "not mentioned" from a value by testing for undefined, so the copy below adds a
  // key only for a size or angle that the edit has.
  if (userUnit === 1 && rotation === 0) return edit;
  const { lineWidth, fontSize, hatchSpacing, hatchWidth, hatchAngle } = edit;
  // With a user unit of 2, a line width of 3 points is stored as 1.5. On a sheet rotated by 90, a
  // seen hatch angle of 45 goes to normaliseHatchAngle as 135. fillProps does the reverse when it
  // reads.
  return {
    ...edit,
    ...(lineWidth !== undefined && { lineWidth: lineWidth / userUnit }),
    ...(fontSize !== undefined && { fontSize: fontSize / userUnit }),
    ...(hatchSpacing !== undefined && { hatchSpacing: hatchSpacing / userUnit }),
    ...(hatchWidth !== undefined && { hatchWidth: hatchWidth / userUnit }),
    ...(hatchAngle !== undefined && { hatchAngle: normaliseHatchAngle(hatchAngle + rotation) }),
  };
}

/** What the edit, told in points of paper, changes in a markup on that sheet; null for nothing. */
export function styleEditFor(markup: Annotation, told: StyleEdit, sheet: PageGeometry | null): MarkupPatch | null {
  const edit = sheet ? editOnSheet(told, sheet) : told;
  const patch: MarkupPatch = {
    ...(edit.lineColor !== undefined && { colour: colourFromHex(edit.lineColor) }),
    ...(edit.lineOpacity !== undefined && { opacity: edit.lineOpacity }),
    ...lineChanges(markup, edit, sheet?.userUnit ?? 1),
    ...fillChanges(markup, edit, sheet),
    ...endingChanges(markup, edit),
    ...(markup.type === "freetext" && textChanges(markup, edit)),
  };
  // Tested before the refit, so a free text that the edit doesn't change isn't refitted either.
  if (Object.keys(patch).length === 0) return null;
  if (markup.type !== "freetext") return patch;
  // The refit gets the markup as it was and as the patch makes it. Its keys are spread last and
  // win over those of the patch.
  return { ...patch, ...refitFreeText(markup, updateAnnotation(markup, patch), sheet?.cropBox ?? null) };
}

function lineChanges(markup: Annotation, edit: StyleEdit, userUnit: number): MarkupPatch {
  const { lineWidth, lineStyle, cloudBorder } = edit;
  // A change of style alone still needs a width to size its dashes, so the stored one stands in.
  const strokeWidth = lineWidth ?? markup.strokeWidth;
  let border: MarkupBorder | null = null;
  // Dashes grow with the line.
  if (lineWidth !== undefined && isDashedBorder(markup.border)) {
    // The pattern is recognised with the old width, for which its dashes were made, and built
    // again with the new one.
    border = borderForDash(dashPatternName(markup.border, markup.strokeWidth), strokeWidth, markup.border);
  }
  // A style that is asked for replaces the border that the new width alone would give.
  if (lineStyle) border = borderForDash(lineStyle, strokeWidth, markup.border, isDrawnAsCloud(markup));
  // Only true acts here: a false cloudBorder changes nothing by itself.
  const becomesCloudy = cloudBorder === true && canBeCloudy(markup.type) && !isOfCloudPlus(markup);
  // This comes last, so the cloud wins over a dash border from above. A markup that is cloudy
  // already passes on its border; a new cloud is scaled to the paper, to half its size in page
  // units where the user unit is 2.
  if (becomesCloudy)
    border = isCloudy(markup) ? cloudyBorder(markup.border) : scaledBorder(cloudyBorder(), 1 / userUnit);
  // A cloud on a text box without a line would have nothing to be drawn with, so it gets a line of
  // one paper point, unless the edit brings a width.
  const needsLine = becomesCloudy && markup.type === "freetext" && lineWidth === undefined && markup.strokeWidth <= 0;
  return {
    ...(lineWidth !== undefined && { strokeWidth }),
    ...(needsLine && { strokeWidth: 1 / userUnit }),
    ...(border && { border }),
  };
}

function fillChanges(markup: Annotation, edit: StyleEdit, sheet: StoredSheet | null): MarkupPatch {
  const { fillColor, fillOpacity, hatch, hatchSpacing, hatchWidth, hatchAngle } = edit;
  let fill = markup.fillColour;
  if (fillColor !== undefined) {
    const firstOpacity = markup.measure ? MEASURED_FILL_OPACITY : 1;
    // A new colour keeps the opacity of the old fill. A transparent fill has none worth keeping,
    // so a first fill gets 0.35 on a measured markup and 1 on others. A falsy colour takes the
    // fill away.
    fill = fillColor ? colourFromHex(fillColor, isTransparent(fill) ? firstOpacity : fill.a) : TRANSPARENT;
  }
  // Tests the fill as the edit leaves it, so colour and opacity can come together, but opacity
  // alone doesn't create a fill. An opacity of 0 becomes 0.05: removing the fill is left to
  // fillColor.
  if (fillOpacity !== undefined && !isTransparent(fill)) {
    fill = withAlpha(fill, clamp(fillOpacity, LEAST_FILL_OPACITY, 1));
  }
  const hatchPatch: HatchPatch = {
    ...(hatch !== undefined && { pattern: hatch === "none" ? null : hatch }),
    ...(hatchSpacing !== undefined && { spacing: hatchSpacing }),
    ...(hatchWidth !== undefined && { width: hatchWidth }),
    ...(hatchAngle !== undefined && { angle: hatchAngle }),
  };
  // Where nothing is said of a new hatch, it has the usual size on paper.
  const isNew = hatchPatch.pattern && !hatchSettingsOf(markup).pattern;
  // Spread beneath the patch in setHatch, so sizes that the edit names win over the usual ones.
  const usual = isNew && sheet ? hatchOnPage({ pattern: hatchPatch.pattern }, sheet) : {};
  const data = sheet ? withPaperPoint(markup.type, markup.data, sheet.userUnit) : markup.data;
  const extras =
    Object.keys(hatchPatch).length > 0 ? setHatch({ ...markup, data }, { ...usual, ...hatchPatch }) : undefined;
  // An untouched fill is still the same object and adds no key. The data is written only together
  // with the hatch extras that were made from it.
  return { ...(fill !== markup.fillColour && { fillColour: fill }), ...(extras !== undefined && { extras, data }) };
}

function endingChanges({ type }: Annotation, { lineStart, lineEnd }: StyleEdit): MarkupPatch {
  if (type !== "line" && type !== "polyline") return {};
  return { ...(lineStart && { startEnding: lineStart }), ...(lineEnd && { endEnding: lineEnd }) };
}

function textChanges({ font }: FreeTextMarkup, edit: StyleEdit): MarkupPatch {
  const { fontFamily, fontSize, fontColor, align, verticalAlign } = edit;
  // A value of false counts as a change too, or a decoration could not be switched off.
  const decorations = textDecorations.filter((name) => edit[name] !== undefined);
  const changesFont = decorations.length > 0 || [fontFamily, fontSize, fontColor].some((value) => value !== undefined);
  return {
    ...(changesFont && { font: changedFont(font, edit) }),
    ...(align && { align }),
    ...(verticalAlign && { verticalAlign }),
  };
}

function changedFont(font: MarkupFont, edit: StyleEdit): MarkupFont {
  const { family, size, colour } = font;
  const isOn = (name: (typeof textDecorations)[number]) => edit[name] ?? font[name] ?? false;
  // Built anew instead of spread from the old font, so that a decoration that is switched off
  // disappears.
  return {
    family: edit.fontFamily ?? family,
    size: edit.fontSize ?? size,
    colour: edit.fontColor === undefined ? colour : colourFromHex(edit.fontColor),
    ...Object.fromEntries(textDecorations.filter(isOn).map((name) => [name, true])),
  };
}
