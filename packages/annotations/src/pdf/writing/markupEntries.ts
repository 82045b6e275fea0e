/*
 * Turns a markup into annotation entries of three sorts, which callers ask for separately. One
 * tells other programs about it in the format's own terms, put together from common, border and
 * kind-specific parts; one holds its id and its whole XFDF, to read it back from; the last depends
 * on the annotation's final rect and so needs that first. A value of undefined stands for an entry
 * that the markup has no need of. The serialised XFDF is the only state kept between calls.
 */
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees, roundTo } from "@quorvel/core/geometry/numbers";
import { quadsToQuadPoints } from "@quorvel/core/geometry/quad";
import { inflateRect, rectContainsRect } from "@quorvel/core/geometry/rect";
import { attributeOf, childNamed, serializeXml, type XmlElement } from "@quorvel/core/guardedXml";
import { PDFHexString, type PDFObject, PDFString, textString } from "@quorvel/pdf/library/pdfLibrary";
import { isDashedBorder } from "../../drawing/borderStyles";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import { isCloudy } from "../../geometry/bounds/boxKinds";
import { type BoxedMarkup, type Fringe, fringeOf, swappedFringeOf } from "../../geometry/bounds/fringe";
import { cloudIntensityOf } from "../../geometry/paths/clouds";
import { unsignedSealKey } from "../../model/dataKeys";
import { CUSTOM_DATA_CHILD } from "../../model/kept-extras/customData";
import type { Annotation, FreeTextMarkup, LineMarkup, MarkupType } from "../../model/markupRecord";
import { labelAndComment } from "../../model/operations/labelAndComment";
import { cleanCustomData, customDataHex } from "../../rich-text/runs/cleanCustomData";
import { defaultStyleText } from "../../xfdf/elements/freeText";
import { writeXfdfElement } from "../../xfdf/elements/writeElement";
import { OWN_XFDF_KEY, SEAL_KEY } from "../ownKeys";
import type { MarkupSubtype } from "../reading/markupSubtypes";
import {
  colourNumbers,
  dateValue,
  type Entries,
  numbers,
  pointNumbers,
  textValue,
  utf8Name,
  xmlValue,
} from "../writtenEntries";
import { freeTextRichText, plainRichText } from "./richText";

const ALIGNMENTS = { left: undefined, centre: 1, right: 2, justify: undefined };

/** Kinds without a subtype get no annotation. */
export const SUBTYPE_OF: { readonly [type in MarkupType]?: MarkupSubtype } = {
  line: "Line",
  polyline: "PolyLine",
  polygon: "Polygon",
  square: "Square",
  circle: "Circle",
  ink: "Ink",
  arc: "Ink",
  freetext: "FreeText",
  text: "Text",
  stamp: "Stamp",
  caret: "Caret",
  highlight: "Highlight",
  underline: "Underline",
  strikeout: "StrikeOut",
  squiggly: "Squiggly",
};

/** What other programs read of a markup, but for its id, its place and its appearance; `element` is its XFDF. */
export function entriesForOthers(markup: Annotation, element: XmlElement, subtype = SUBTYPE_OF[markup.type]): Entries {
  // Free text has its fill in C, as its text or border colour goes into DA; the other kinds have
  // their own colour in C and the fill in IC.
  const isFreeText = markup.type === "freetext";
  // The order counts: the kind's entries are spread last, so the RC of a free text replaces the
  // undefined one set just before. A measured markup gets no RC here.
  return {
    Type: "Annot",
    Subtype: subtype,
    Contents: textValue(labelAndComment(markup)),
    T: textValue(markup.author),
    Subj: textValue(markup.subject),
    M: dateValue(markup.modifiedAt),
    CreationDate: dateValue(markup.createdAt),
    C: colourNumbers(isFreeText ? markup.fillColour : markup.colour),
    IC: isFreeText ? undefined : colourNumbers(markup.fillColour),
    CA: numbers([markup.opacity])[0],
    IT: utf8Name(attributeOf(element, "IT")),
    ...borderEntries(markup),
    TrnCustomData: customDataEntry(element),
    RC: isFreeText || markup.measure ? undefined : plainRichText(markup),
    ...kindEntries(markup),
  };
}

/** Kept, because every save asks for them and most markups haven't changed since the last one. */
const ownValues = new WeakMap<Annotation, PDFObject>();

/** What the markup is read back from. */
export function ownEntries(markup: Annotation): Entries {
  // The key is the markup object itself, not its id. An edit must therefore make a new object: one
  // changed in place would be written with its earlier XML.
  const value = ownValues.get(markup) ?? xmlValue(serializeXml(writeXfdfElement(markup)));
  ownValues.set(markup, value);
  return { NM: textString(markup.id), [OWN_XFDF_KEY]: value };
}

function borderEntries({ border, strokeWidth }: Annotation): Entries {
  const { style, dashes = [] } = border;
  // A cloudy border still counts as solid in BS, with the clouds told in BE alone. A dashed one
  // without any dash lengths keeps S as "D" but names no pattern.
  return {
    BS: {
      W: numbers([strokeWidth])[0],
      S: style === "dashed" ? "D" : "S",
      D: isDashedBorder(border) && dashes.length > 0 ? numbers(dashes) : undefined,
    },
    BE: style === "cloudy" ? { S: "C", I: cloudIntensityOf(border) } : undefined,
  };
}

function customDataEntry(element: XmlElement): PDFHexString | undefined {
  const child = childNamed(element, CUSTOM_DATA_CHILD);
  // A missing child and a missing attribute both go through the cleaning as empty text; only a
  // null result drops the entry.
  const data = cleanCustomData((child && attributeOf(child, "bytes")) ?? "");
  return data === null ? undefined : PDFHexString.of(customDataHex(data));
}

function kindEntries(markup: Annotation): Entries {
  switch (markup.type) {
    case "line":
      return lineEntries(markup);
    case "polyline":
      return { Vertices: pointNumbers(markup.points), LE: [markup.startEnding, markup.endEnding] };
    case "polygon":
      return { Vertices: pointNumbers(markup.points) };
    case "ink":
      return { InkList: markup.strokes.map(pointNumbers) };
    case "arc":
      // An arc is written under the Ink subtype, whose list holds strokes, so its points are
      // wrapped as a single stroke.
      return { InkList: [pointNumbers(markup.points)] };
    case "stamp":
      // The name keeps only ASCII letters and digits: "Not Approved!" becomes "NotApproved", and
      // one with nothing left becomes "Approved". The seal entry appears only for a value of
      // exactly true.
      return {
        Name: markup.name.replace(/[^a-z\d]/gi, "") || "Approved",
        [SEAL_KEY]: markup.data[unsignedSealKey] === true || undefined,
      };
    case "text":
      return { Name: utf8Name(markup.icon || "Comment") };
    case "caret":
      return { Sy: markup.symbol };
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      // Without quads the entry is left out instead of being written as an empty list.
      return { QuadPoints: markup.quads.length > 0 ? numbers(quadsToQuadPoints(markup.quads)) : undefined };
    case "freetext":
      return freeTextEntries(markup);
    default:
      return {};
  }
}

function lineEntries({ start, end, startEnding, endEnding, leader, caption, measure }: LineMarkup): Entries {
  // Zero, negative values and NaN all give undefined. The leader's length is tested against zero
  // alone, since its sign tells the side: length -12, extension 4 and offset 0 give LL -12 and LLE
  // 4, but no LLO.
  const positive = (value: number) => (value > 0 ? numbers([value])[0] : undefined);
  // A measured line without caption settings shows its caption; settings that hide it win over the
  // measure.
  return {
    L: pointNumbers([start, end]),
    LE: [startEnding, endEnding],
    ...(leader &&
      leader.length !== 0 && {
        LL: numbers([leader.length])[0],
        LLE: positive(leader.extension),
        LLO: positive(leader.offset),
      }),
    ...(caption
      ? {
          Cap: caption.show,
          CP: caption.position === "top" ? "Top" : undefined,
          CO: caption.offset.x !== 0 || caption.offset.y !== 0 ? pointNumbers([caption.offset]) : undefined,
        }
      : { Cap: measure ? true : undefined }),
  };
}

/** A rect as it is written may be this much wider. */
const ROUNDING = 1e-4;

/** How the drawn box lies in the annotation's rect, which holds all that the appearance paints. */
export function boxEntries(markup: Annotation, rect: Rect): Entries {
  if (markup.type !== "square" && markup.type !== "circle" && markup.type !== "freetext") return {};
  const fringe = writtenFringe(markup, rect);
  // The remainder is taken after rounding, as 359.9996 would become 360; that turns into 0, and no
  // Rotate is written.
  const rotation = thousandths(normaliseDegrees(markup.rotation)) % 360;
  return {
    RD:
      fringe &&
      [fringe.left, fringe.top, fringe.right, fringe.bottom].map((margin) => Math.max(0, thousandths(margin))),
    Rotate: rotation || undefined,
  };
}

/**
 * Undefined means that the annotation's rect can stand for the box itself, so no RD is needed.
 */
function writtenFringe(markup: BoxedMarkup, rect: Rect): Fringe | undefined {
  if (markup.type === "freetext" && markup.kind === "callout" && markup.callout) return swappedFringeOf(markup, rect);
  // A label may reach out of the shape that it measures.
  const isWider = markup.type !== "freetext" && !rectContainsRect(inflateRect(markup.rect, ROUNDING), rect);
  // With a right edge at 100, a rect reaching 100.00005 counts as the same box, while one reaching
  // 103 needs margins. Free text that isn't a callout gets them only when cloudy.
  return isCloudy(markup) || isWider ? fringeOf(markup, rect) : undefined;
}

function thousandths(value: number): number {
  // NaN and infinities become 0, so that they can't end up as numbers in the file.
  return Number.isFinite(value) ? roundTo(value, 3) : 0;
}

function freeTextEntries(markup: FreeTextMarkup): Entries {
  // The line's points are written whenever there is a callout, its ending only for the callout
  // kind, and as one name where lines have a pair.
  const { callout, kind, align } = markup;
  return {
    DA: PDFString.of(defaultAppearance(markup)),
    Q: ALIGNMENTS[align],
    DS: textValue(defaultStyleText(markup)),
    RC: freeTextRichText(markup),
    CL: callout ? pointNumbers(callout.points) : undefined,
    LE: callout && kind === "callout" ? callout.ending : undefined,
  };
}

/** Its colour is that of the border where one is drawn, since other programs draw the border in it. */
function defaultAppearance(markup: FreeTextMarkup): string {
  const { r, g, b } = hasDrawnBorder(markup) ? markup.colour : markup.font.colour;
  return `/Helv ${markup.font.size} Tf ${[r, g, b].map((channel) => channel / 255).join(" ")} rg`;
}

function hasDrawnBorder(markup: FreeTextMarkup): boolean {
  // Settles the transparent case without building the drawing list.
  if (isTransparent(markup.colour)) return false;
  // Asks what is really drawn, not the stroke setting: a path without a stroke counts as width 0,
  // and then DA takes the font's colour.
  return markupDrawingList(markup).some((item) => item.kind === "path" && (item.stroke?.width ?? 0) > 0);
}
