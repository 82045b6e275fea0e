import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { PDFBool, type PDFDict, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { layerIdOf } from "../optional-content/readMembership";
import { DRAWN_KEY, OWN_APPEARANCE_KEY, OWN_XFDF_KEY } from "../ownKeys";
import { dictEntry, nameEntry, numberEntry } from "../page-measures/readEntries";
import { isForeignCount } from "./countMarkers";
import { rectIn } from "./entryValues";
import type { MarkupEntry } from "./markupEntries";
import { isMarkupSubtype } from "./markupSubtypes";
import { writtenState } from "./writtenState";

export const MARKUP_SOURCE_LIMITS = Object.freeze({
  /** Kept appearances and id stamps. */
  perFile: 100_000,
  /** The stored data of an appearance stream. */
  streamBytes: 4_194_304,
});

/** A markup that is drawn from its own appearance stream, as long as nobody changes it. */
export interface KeptAppearance {
  readonly id: string;
  /** The annotation's object: "417R", or "417R2" for another generation than 0. */
  readonly pdfId: string;
  /** Counted from 0. */
  readonly page: number;
  readonly rect: Rect;
  /** The file hides the annotation, since its markup layer is hidden. */
  readonly isLayerHidden?: true;
}

/** Invisible, hidden and not viewed. */
export const HIDING_FLAGS = 1 | 2 | 32;

/** With `unseen` also an appearance that the screen can't show, but that must not be lost from the file. */
export function keptAppearanceOf(entry: MarkupEntry, unseen = false): KeptAppearance | null {
  const look = lookOf(entry.annotation);
  return look && isOthersLook(entry.annotation, look) ? placedLook(entry, look, unseen) : null;
}

/** The icon that another program has drawn for a note. What the note says may change without it. */
export function keptIconOf(entry: MarkupEntry): KeptAppearance | null {
  const { annotation } = entry;
  const look = lookOf(annotation);
  const isNote = nameEntry(annotation, "Subtype") === "Text" && !annotation.has(PDFName.of("IRT"));
  return isNote && look && isOthersIcon(entry, look) && !isForeignCount(entry) ? placedLook(entry, look) : null;
}

function placedLook(
  { ref, annotation, id, page }: MarkupEntry,
  look: PDFStream,
  unseen = false,
): KeptAppearance | null {
  const isHidden = ((numberEntry(annotation, "F") ?? 0) & HIDING_FLAGS) !== 0;
  if (!unseen && (isHidden || look.getContentsSize() > MARKUP_SOURCE_LIMITS.streamBytes)) return null;
  const rect = rectIn(annotation, "Rect");
  const isSized = rect && rectWidth(rect) > 0 && rectHeight(rect) > 0;
  return ref && isSized ? { id, pdfId: layerIdOf(ref), page, rect } : null;
}

/** In a part of a large file, looks are empty: then nobody can tell of a note that this program has written. */
export function isOthersIcon({ annotation, own }: MarkupEntry, { dict }: PDFStream): boolean {
  const isDrawnHere = dict.has(PDFName.of(DRAWN_KEY)) || !dict.has(PDFName.of("BBox"));
  return !own || (!isDrawnHere && writtenState(annotation) !== null);
}

/** What an annotation is drawn with. */
export function lookOf(annotation: PDFDict): PDFStream | null {
  const look = dictEntry(annotation, "AP")?.lookup(PDFName.of("N"));
  return look instanceof PDFStream ? look : null;
}

/** Its own markups are always drawn as this program draws them. The icons of notes are kept apart. */
function isOthersLook(annotation: PDFDict, look: PDFStream): boolean {
  const subtype = nameEntry(annotation, "Subtype");
  if (!isMarkupSubtype(subtype) || subtype === "Text") return false;
  if (!annotation.has(PDFName.of(OWN_XFDF_KEY)) || annotation.lookup(PDFName.of(OWN_APPEARANCE_KEY)) === PDFBool.True) {
    return true;
  }
  // Nothing but its look tells what another program has put on a stamp. In a part of a large file, looks are empty.
  const has = (key: string) => look.dict.has(PDFName.of(key));
  return subtype === "Stamp" && writtenState(annotation) !== null && has("BBox") && !has(DRAWN_KEY);
}
