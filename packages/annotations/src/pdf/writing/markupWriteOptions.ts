import type { Rect } from "@quorvel/core/geometry/geometry";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { Annotation, ReviewStatus } from "../../model/markupRecord";
import type { ViewportEntry } from "../../model/moves-and-reactions/viewportEntries";
import type { MeasureLookup } from "../../xfdf/elements/writeMeasure";
import type { FontFileLoader } from "../appearance-fonts/fontFiles";

export interface MarkupWriteOptions {
  /**
   * The ids of all markups that the drawing has held since it was opened, the deleted ones too. Markup annotations that it
   * never held stay in the file as they are; without this set every one is taken for a deleted markup and removed.
   */
  readonly heldIds?: ReadonlySet<string>;
  /** Loads the faces to embed: from the application's own folder when it is missing, none at all when it is null. */
  readonly fonts?: FontFileLoader | null;
  /** Whether nobody changed a markup since it was read: another program's annotation then stays as it is, and in its place. */
  readonly untouched?: (markup: Annotation) => boolean;
  /**
   * The object that a markup was read from, told as in `KeptAppearance`. A markup that was deleted, saved and brought back
   * is still there, though no page lists it.
   */
  readonly objectOf?: (id: string) => string | null | undefined;
  /**
   * The file isn't the one that the markups were read from, but a later one. No update is made of it when it lacks a markup
   * that is as it was read.
   */
  readonly isLater?: boolean;
  /** How much of the later file is the one that they were read from, where it begins with that. */
  readonly readSize?: number;
  /** Whether a markup still looks as it was read, so that its annotation keeps its own appearance. */
  readonly keepOwn?: (markup: Annotation) => boolean;
  /** For those who see only what is drawn: also the notes whose icons other programs draw by their names get a look. */
  readonly drawsNamedIcons?: boolean;
  /** The status to publish; those that the file tells stay when it is missing. */
  readonly status?: (markup: Annotation) => ReviewStatus;
  /** The ids of the markups on hidden markup layers: other programs are not to show them either. */
  readonly hiddenByLayer?: ReadonlySet<string>;
  /** For a copied markup the id of the one whose PDF layer it is on. */
  readonly layerFrom?: (id: string) => string | null | undefined;
  /** What other programs are told of a markup's measure, in place of its own settings. */
  readonly measure?: MeasureLookup;
  /** What the drawing holds beside markups; the file's own elements stay when it is missing. */
  readonly other?: readonly XmlElement[];
  /** To be added to the file's own elements, where `other` is missing. */
  readonly added?: readonly XmlElement[];
  /** The file says the same as `other` and `viewports` already, though in other words. */
  readonly leavesBeside?: boolean;
  /** By page, counted from 0. Pages that aren't among them keep theirs; those with an empty list lose their scales. */
  readonly viewports?: ReadonlyMap<number, readonly ViewportEntry[]>;
  /**
   * What the labels of measurements keep clear of, by page, counted from 0. On other pages labels stay where the file has
   * them already.
   */
  readonly textLines?: ReadonlyMap<number, readonly Rect[]>;
  /** The file claims to follow a standard by which nothing in it may be hidden. */
  readonly hidesNothing?: boolean;
  /** Some of the drawing's markups are not to be in the file, nor to be found in what it no longer uses. */
  readonly leftOut?: boolean;
}
