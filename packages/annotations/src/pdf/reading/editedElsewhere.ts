import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectContainsRect } from "@quorvel/core/geometry/rect";
import { attributeOf, type XmlElement } from "@quorvel/core/guardedXml";
import { type PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { isCountMarker } from "../../model/data-records/countStyle";
import type { Annotation, StampMarkup } from "../../model/markupRecord";
import { carriesLabel, withTextElsewhere } from "../../model/operations/labelAndComment";
import { normaliseLineBreaks } from "../../rich-text/lineBreaks";
import { readXfdfElement } from "../../xfdf/documents";
import { writeXfdfElement } from "../../xfdf/elements/writeElement";
import { readPdfDate } from "../../xfdf/reader/dates";
import { OWN_XFDF_KEY, UPRIGHT_KEY } from "../ownKeys";
import { nameEntry, numberEntry, withoutEntry } from "../page-measures/readEntries";
import { boxEntries, entriesForOthers } from "../writing/markupEntries";
import { rectNumbers } from "../writtenEntries";
import { numbersIn, rectIn, textIn } from "./entryValues";
import { annotationToXfdf, NO_SOURCE } from "./foreignMarkup";
import type { ForeignSource } from "./foreignTypes";
import { keptAppearanceOf, lookOf } from "./keptAppearance";
import type { MarkupEntry } from "./markupEntries";
import { mergedMarkup } from "./mergedMarkup";
import { type WrittenState, writtenState } from "./writtenState";

/** Programs that know nothing of these drop them with whatever they change. */
const EASILY_DROPPED = ["DS", "RC", "IT"];
/** Rects are written a little rounded. */
const ROUNDING = 0.01;

/**
 * A markup that this program wrote, as its annotation now is. Other programs know nothing of its element and change the
 * entries beside it: that is taken over, and all that the entries have no place for stays. The same element when nothing
 * was changed.
 */
export function withEditsElsewhere(own: XmlElement, entry: MarkupEntry, source: ForeignSource): XmlElement {
  const { annotation } = entry;
  const state = writtenState(annotation);
  if (state ? state.isCurrent : hasOwnDate(annotation, own)) return own;
  const markup = readXfdfElement(own);
  const edited = markup && editedMarkup(markup, own, entry, { source, state });
  return edited && edited !== markup ? writeXfdfElement(edited) : own;
}

/** Whether this program's annotation still says what it said when it was written. */
export function isUnedited(entry: MarkupEntry): boolean {
  return !entry.own || withEditsElsewhere(entry.own, entry, NO_SOURCE) === entry.own;
}

/** Where nothing else tells, an annotation was changed when it has another date. */
function hasOwnDate(annotation: PDFDict, own: XmlElement): boolean {
  const time = readPdfDate(textIn(annotation, "M"));
  return time === null || time === readPdfDate(attributeOf(own, "date"));
}

function editedMarkup(
  markup: Annotation,
  own: XmlElement,
  entry: MarkupEntry,
  { source, state }: { readonly source: ForeignSource; readonly state: WrittenState | null },
): Annotation {
  const { annotation } = entry;
  const look = lookOf(annotation)?.dict;
  const shown = look ? rectIn(look, "BBox") : null;
  const present = rectIn(annotation, "Rect");
  if (!present) return markup;
  // Where nothing tells, it was one that holds the markup.
  const holdsMarkup = (place: Rect | null) =>
    place !== null && rectContainsRect(inflateRect(place, ROUNDING), markup.rect);
  const { rect, flags } = state ?? {
    rect: [shown, present].find(holdsMarkup) ?? markup.rect,
    flags: numberEntry(annotation, "F") ?? 0,
  };
  const written = asWritten(markup, own, annotation, { rect, flags });

  // Some programs know of the font in the default appearance alone.
  const isSame = (key: string) => textIn(written, key) === textIn(annotation, key);
  const isStyleStale = isSame("DS") && !isSame("DA");
  const [before, now] = [written, annotation].map((told) => {
    const element = annotationToXfdf({ ...entry, annotation: isStyleStale ? withoutEntry(told, "DS") : told }, source);
    const read = element && readXfdfElement(element, { userUnitOf: () => markup.measure?.settings.userUnit ?? 1 });
    return read && markup.type === "arc" ? asArc(read) : read;
  });
  if (!before || !now) return markup;
  // Another program's picture fills the rect, however ours was turned.
  const isFilled = markup.type === "stamp" && keptAppearanceOf(entry, true) && !look?.has(PDFName.of(UPRIGHT_KEY));
  const { box, rotation } = before as StampMarkup;
  const stamp = isFilled ? { ...markup, box, rotation } : markup;
  const margins = [numbersIn(written, "RD"), numbersIn(annotation, "RD")] as const;
  // The text of a measurement is label and comment in one, and its label is measured here.
  const { contents, richContents } = markup;
  const told = [before, now].map((read) => (carriesLabel(markup) ? { ...read, contents, richContents } : read));
  const merged = mergedMarkup(stamp, { before: told[0], now: told[1], rects: [rect, present], margins, shown });
  const isReworded = carriesLabel(markup) && normaliseLineBreaks(now.contents) !== normaliseLineBreaks(before.contents);
  if (merged === markup && !isReworded) return markup;
  const worded = isReworded ? withTextElsewhere(merged, now.contents, contents) : merged;
  return { ...worded, modifiedAt: now.modifiedAt ?? markup.modifiedAt };
}

/** The annotation of a markup as this program writes it, but for its appearance. */
function asWritten(
  markup: Annotation,
  own: XmlElement,
  annotation: PDFDict,
  { rect, flags }: Pick<WrittenState, "rect" | "flags">,
): PDFDict {
  const written: PDFDict = annotation.context.obj({
    // The symbols of counts are stamps on turned pages, and notes on others.
    ...entriesForOthers(markup, own, isCountMarker(markup) && isStamp(annotation) ? "Stamp" : undefined),
    ...boxEntries(markup, rect),
    [OWN_XFDF_KEY]: true,
    Rect: rectNumbers(rect),
    F: flags,
  });
  return EASILY_DROPPED.filter((key) => !annotation.has(PDFName.of(key))).reduce(withoutEntry, written);
}

const isStamp = (annotation: PDFDict) => nameEntry(annotation, "Subtype") === "Stamp";

/** Other programs read an arc as ink with the arc's three points. */
function asArc(read: Annotation): Annotation {
  const points = read.type === "ink" && read.strokes.length === 1 ? read.strokes[0] : [];
  return points.length === 3 ? ({ ...read, type: "arc", points, strokes: undefined } as unknown as Annotation) : read;
}
