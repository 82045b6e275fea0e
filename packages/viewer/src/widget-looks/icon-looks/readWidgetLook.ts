/*
 * Turns a widget's dictionary into a description of its looks that can be drawn without going back
 * to that dictionary. Appearance streams win: where the widget has them, their rollover and down
 * references are handed on and no icon look is built. Otherwise the normal icon look is read from
 * the characteristics together with the field's default appearance, and the rollover and down
 * looks are derived from it by replacing the icon, the caption or both. Values out of range fall
 * back to a default or to null, so one bad entry seldom costs the whole look.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { documentFont } from "@quorvel/fonts/pdf-fonts/document-fonts/readPdfFont";
import { type CaptionFont, standardFaceOf } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { IconFit, IconLook, TextPosition, WidgetLook } from "../widgetLook";
import { cleanCaption } from "./captionText";
import { formOf, isComponent, readMkColour, readNumberArray, streamRefOf } from "./iconValues";

/**
 * Bounds the text that the two patterns below have to search.
 */
const MAX_READ = 512;
const MAX_FONT_NAME = 64;
const MAX_SIZE = 72;

/**
 * Takes a resource name and a size: `/Helv 12 Tf` gives `Helv` and `12`.
 */
const FONT = /\/([^\s/()<>[\]{}%]+)\s+([-+.\d]+)\s+Tf\b/;
/**
 * The lookbehind makes the operands start at a whole token, so a run can't begin in the middle of
 * a number or name.
 */
const COLOUR = /(?<!\S)((?:[-+.\d]+\s+){1,4})(g|rg|k)\b/;
const COMPONENTS: Readonly<Record<string, number>> = { g: 1, rg: 3, k: 4 };

const MAX_BORDER_WIDTH = 100;

/** Null when the object isn't a dictionary. */
export function readWidgetLook(objects: PdfObjects, ref: ObjectRef): WidgetLook | null {
  const widget = objects.dict(objects.get(ref.num));
  if (!widget) return null;
  const appearances = objects.dict(widget.entries.get("AP"));
  // Left undefined when there is an appearance dictionary, which makes all three icon looks below
  // null.
  const characteristics = appearances ? undefined : objects.dict(widget.entries.get("MK"));
  const icon = characteristics ? readIconLook(objects, widget, characteristics) : null;
  return {
    rollover: streamRefOf(objects, appearances?.entries.get("R")),
    down: streamRefOf(objects, appearances?.entries.get("D")),
    hasAppearance: appearances !== undefined,
    icon,
    rolloverIcon: icon && otherLook(objects, icon, characteristics, "RI", "RC"),
    downIcon: icon && otherLook(objects, icon, characteristics, "IX", "AC"),
  };
}

/**
 * The icon is the one entry that can't be done without: no stream, no usable box or no fitting
 * layout means no look at all. Layout 1 shows the icon alone, so its caption isn't even read.
 */
function readIconLook(objects: PdfObjects, widget: PdfDict, { entries }: PdfDict): IconLook | null {
  const icon = streamRefOf(objects, entries.get("I"));
  const layout = objects.number(entries.get("TP")) ?? 0;
  const bbox = icon && boundingBox(objects, icon);
  if (!icon || !bbox || !isTextPosition(layout)) return null;
  const { fontName, size, colour } = parseFieldAppearance(defaultAppearanceOf(objects, widget));
  const captionFont = captionFontOf(objects, widget, fontName);
  return {
    caption: layout > 1 ? captionOf(objects, entries.get("CA"), captionFont) : null,
    captionSize: size,
    captionFont,
    captionColour: colour,
    icon,
    bbox,
    layout,
    background: readMkColour(objects, entries.get("BG")),
    border: readMkColour(objects, entries.get("BC")),
    borderWidth: borderWidthOf(objects, widget),
    fit: iconFitOf(objects, objects.dict(entries.get("IF"))),
  };
}

/** The normal look with another icon or caption, or null when the widget names neither. */
function otherLook(
  objects: PdfObjects,
  normal: IconLook,
  characteristics: PdfDict | undefined,
  iconKey: string,
  captionKey: string,
): IconLook | null {
  // A caption entry counts as soon as it is present, even if cleaning leaves nothing of it,
  // whereas a missing one keeps the normal caption. An own icon without a usable box gives null
  // instead of falling back to the normal icon, because the normal box wouldn't belong to it.
  const ownIcon = streamRefOf(objects, characteristics?.entries.get(iconKey));
  const ownCaption = normal.layout > 1 ? characteristics?.entries.get(captionKey) : undefined;
  if (!ownIcon && ownCaption === undefined) return null;
  const icon = ownIcon ?? normal.icon;
  const bbox = ownIcon ? boundingBox(objects, ownIcon) : normal.bbox;
  const caption = ownCaption === undefined ? normal.caption : captionOf(objects, ownCaption, normal.captionFont);
  return bbox && { ...normal, icon, bbox, caption };
}

/**
 * Refuses 0, which is also what a missing `TP` is read as, since that layout has no icon.
 */
function isTextPosition(layout: number): layout is TextPosition {
  return Number.isInteger(layout) && layout >= 1 && layout <= 6;
}

function boundingBox(objects: PdfObjects, form: ObjectRef): Rect | null {
  const numbers = readNumberArray(objects, objects.dict(objects.get(form.num))?.entries.get("BBox"), 4);
  return numbers && rectFromArray(numbers);
}

function captionOf(objects: PdfObjects, value: PdfValue | undefined, { embedded }: CaptionFont): string | null {
  return cleanCaption(objects.text(value), embedded?.codes !== undefined);
}

/**
 * Looks at the widget, then at its direct parent, no further up. The empty text that remains
 * parses to no font, size 0 and no colour.
 */
function defaultAppearanceOf(objects: PdfObjects, { entries }: PdfDict): string {
  const parent = objects.dict(entries.get("Parent"));
  return objects.text(entries.get("DA")) ?? objects.text(parent?.entries.get("DA")) ?? "";
}

/**
 * The widget's own resources go before the form's. An entry without a base font is passed over
 * unless it is Type3, which needs none, so the search can still succeed in the form. If neither
 * holder has the font, the name alone picks a standard face.
 */
function captionFontOf(objects: PdfObjects, widget: PdfDict, fontName: string | null): CaptionFont {
  if (fontName === null) return standardFaceOf(null);
  for (const holder of [widget, formOf(objects)]) {
    const fonts = objects.dict(objects.dict(holder?.entries.get("DR"))?.entries.get("Font"));
    const value = fonts?.entries.get(fontName);
    const font = objects.dict(value);
    const baseFont = objects.name(font?.entries.get("BaseFont"));
    if (baseFont === undefined && objects.name(font?.entries.get("Subtype")) !== "Type3") continue;
    return { ...standardFaceOf(fontName, baseFont), embedded: documentFont(objects, value) ?? undefined };
  }
  return standardFaceOf(fontName);
}

/**
 * A width out of range becomes 1 instead of the nearest limit: 250 gives 1, not 100. Zero is kept
 * and means no border.
 */
function borderWidthOf(objects: PdfObjects, widget: PdfDict): number {
  const width = objects.number(objects.dict(widget.entries.get("BS"))?.entries.get("W"));
  return width !== undefined && width >= 0 && width <= MAX_BORDER_WIDTH ? width : 1;
}

/**
 * Works without a fit dictionary too: the icon is then scaled always, in proportion, and centred.
 * A position of [1.4, 0.2] is clamped to [1, 0.2].
 */
function iconFitOf(objects: PdfObjects, fit: PdfDict | undefined): IconFit {
  const when = objects.name(fit?.entries.get("SW"));
  const [left, below] = readNumberArray(objects, fit?.entries.get("A"), 2) ?? [0.5, 0.5];
  return {
    when: when === "B" || when === "S" || when === "N" ? when : "A",
    how: objects.name(fit?.entries.get("S")) === "A" ? "A" : "P",
    at: [clamp(left, 0, 1), clamp(below, 0, 1)],
  };
}

/** What the default appearance of a form field says of its text. */
interface DefaultAppearance {
  /** A resource name. */
  readonly fontName: string | null;
  /** 0 stands for a size that fits. */
  readonly size: number;
  /**
   * Null when no colour is set or the one set can't be used.
   */
  readonly colour: readonly number[] | null;
}

/**
 * Reads the first font and the first colour, in either order. `0 0 1 rg /Helv 90 Tf` gives `Helv`,
 * size 72 after clamping and [0, 0, 1]. A size that isn't a number, such as `1.2.3`, or is
 * negative ends up as 0.
 */
function parseFieldAppearance(text: string): DefaultAppearance {
  const start = text.slice(0, MAX_READ);
  const [, name, size] = FONT.exec(start) ?? [];
  const [, operands, operator] = COLOUR.exec(start) ?? [];
  return {
    fontName: name?.slice(0, MAX_FONT_NAME) ?? null,
    size: clamp(Number(size) || 0, 0, MAX_SIZE),
    colour: operands === undefined ? null : colourOf(operands.trim().split(/\s+/).map(Number), operator),
  };
}

/**
 * The operator decides how many operands there must be, so `0.5 0.5 rg` is dropped. An operand
 * that parsed to NaN fails the range test as well.
 */
function colourOf(components: readonly number[], operator: string): readonly number[] | null {
  return components.length === COMPONENTS[operator] && components.every(isComponent) ? components : null;
}
