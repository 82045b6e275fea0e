import { inPieces } from "@quorvel/core/atOnce";
import {
  asParsed,
  attributeOf,
  elementsInText,
  makeElement,
  serializeXml,
  withAttribute,
  type XmlElement,
} from "@quorvel/core/guardedXml";
import { isLinkElement } from "@quorvel/core/links/linkRecord";
import { OTHER_XFDF_KEY } from "@quorvel/pdf/files/pageExtract";
import { loadPdfAsIs, PDFDict, type PDFDocument, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isSwappingProducer } from "../../geometry/bounds/fringe";
import type { ReviewDecision } from "../../model/reviewData";
import { xfdfRoot } from "../../xfdf/documents";
import { decisionElements } from "../../xfdf/reviewNotes";
import { showWithoutLayer } from "../hiddenLayers";
import { currentLink } from "../links/currentLink";
import type { OptionalContentMembership } from "../optional-content/membership";
import { layerReadBudget, readOptionalContent } from "../optional-content/readMembership";
import type { GeoMeasures } from "../page-measures/currentGeoMeasures";
import { readGeoMeasures } from "../page-measures/geoMeasures";
import { readMeasureElements } from "../page-measures/rectilinear";
import { pause } from "../pauses";
import { ForeignCounts, isForeignCount } from "./countMarkers";
import { isUnedited, withEditsElsewhere } from "./editedElsewhere";
import { textIn } from "./entryValues";
import { annotationToXfdf } from "./foreignMarkup";
import type { ForeignSource } from "./foreignTypes";
import { noteIdStamps } from "./idStamps";
import { type KeptAppearance, keptAppearanceOf, keptIconOf, MARKUP_SOURCE_LIMITS } from "./keptAppearance";
import { type MarkupEntry, markupEntrySteps, ReplyTargets } from "./markupEntries";
import { decisionsAbout } from "./reviewStatuses";

export interface PdfAnnotations {
  /** The root of the XFDF, for `readXfdfTree`: text takes long to write and to read. */
  readonly tree: XmlElement | null;
  /** With what people decided. Null when the file has neither markups nor anything else that XFDF holds. */
  readonly xfdf: string | null;
  /** The markups in it. */
  readonly count: number;
  /** What people decided about each markup, the oldest first. */
  readonly decisions: ReadonlyMap<string, readonly ReviewDecision[]>;
  /** The markups that are drawn from their own appearance streams. */
  readonly appearances: readonly KeptAppearance[];
  /** The layers that markups are on. */
  readonly optional: ReadonlyMap<string, OptionalContentMembership>;
  /** The markups with an appearance of their own that the screen doesn't show: it may show in print alone, or be hidden. */
  readonly printOnly: readonly string[];
  /** The markups whose markup layer was hidden. */
  readonly hiddenByLayer: ReadonlySet<string>;
  /** The markups that another program wrote. */
  readonly foreign: ReadonlySet<string>;
  /** Those, and the markups of this program that another one has changed since. */
  readonly leftByOthers: ReadonlySet<string>;
  /** Where on earth the file places its pages. */
  readonly geoMeasures: GeoMeasures;
}

/** The markups of a file, which must not be encrypted. */
export async function readPdfAnnotations(bytes: Uint8Array): Promise<PdfAnnotations> {
  const reader = PdfObjects.open(bytes);
  await pause();
  const document = await loadPdfAsIs(bytes, reader);
  await pause();
  const entries = await inPieces(markupEntrySteps(document), pause);
  const hidden = new Set(entries.filter(({ annotation }) => showWithoutLayer(annotation)).map(({ id }) => id));
  await pause();
  noteIdStamps(bytes, entries);
  await pause();
  const replies = new ReplyTargets(entries);
  await pause();
  const markups = entries.filter((entry) => !replies.reviewedBy(entry));
  const elements = await elementsOf(document, markups, replies);
  await pause();
  const other = otherElements(document);
  const isEmpty = elements.size + other.length === 0;
  const rootWith = (notes: readonly XmlElement[]) =>
    xfdfRoot([makeElement("annots", [], [...elements.values(), ...notes]), ...other]);
  const decisions = decisionsAbout(entries, replies);
  return {
    tree: isEmpty ? null : rootWith([]),
    get xfdf() {
      return isEmpty ? null : serializeXml(rootWith(decisionElements(decisions)), { declaration: true });
    },
    count: elements.size,
    decisions,
    hiddenByLayer: hidden,
    foreign: new Set([...elements.keys()].filter((entry) => !entry.own).map(({ id }) => id)),
    get leftByOthers() {
      return new Set([...elements.keys()].filter((entry) => !entry.own || !isUnedited(entry)).map(({ id }) => id));
    },
    geoMeasures: readGeoMeasures(document),
    ...(await looksOf(document, [...elements.keys()], hidden)),
  };
}

interface Source extends ForeignSource {
  readonly pages: readonly PDFRef[];
}

async function elementsOf(
  document: PDFDocument,
  entries: readonly MarkupEntry[],
  replies: ReplyTargets,
): Promise<Map<MarkupEntry, XmlElement>> {
  const elements = new Map<MarkupEntry, XmlElement>();
  const counts = new ForeignCounts();
  const source = {
    pages: document.getPages().map(({ ref }) => ref),
    swappingProducer: isSwappingProducer(producerOf(document)),
    // Who answers a decision answers the markup that it is about.
    parentOf(entry: MarkupEntry) {
      const parent = replies.parentOf(entry);
      return parent && (replies.reviewedBy(parent) ?? parent);
    },
  };
  for (const entry of entries) {
    await pause();
    if (entry.own) {
      elements.set(entry, ownMarkup(entry.own, entry, source));
      continue;
    }
    const element = annotationToXfdf(entry, source);
    if (element) elements.set(entry, asParsed(isForeignCount(entry) ? counts.grouped(element, entry) : element));
  }
  return elements;
}

function producerOf({ context }: PDFDocument): string {
  const info = context.lookup(context.trailerInfo.Info);
  return (info instanceof PDFDict && textIn(info, "Producer")) || "";
}

/** Pages may have been moved or copied since the element was written, and the annotation changed. */
function ownMarkup(written: XmlElement, entry: MarkupEntry, source: Source): XmlElement {
  const { id, page, annotation } = entry;
  const isLink = isLinkElement(written);
  const own = isLink ? currentLink(written, annotation, source.pages) : withEditsElsewhere(written, entry, source);
  const isPlaced = attributeOf(own, "page") === String(page);
  const element = isPlaced ? own : withAttribute(withAttribute(own, "page", null), "page", String(page));
  const named = attributeOf(own, "name") === id ? element : withAttribute(element, "name", id);
  const parent = source.parentOf(entry)?.id ?? null;
  const isReplyTo = attributeOf(own, "inreplyto");
  return isReplyTo === null || parent === null || parent === isReplyTo
    ? named
    : withAttribute(named, "inreplyto", parent);
}

async function looksOf(
  document: PDFDocument,
  entries: readonly MarkupEntry[],
  hidden: ReadonlySet<string>,
): Promise<Pick<PdfAnnotations, "appearances" | "optional" | "printOnly">> {
  const appearances: KeptAppearance[] = [];
  const printOnly: string[] = [];
  const optional = new Map<string, OptionalContentMembership>();
  const budget = layerReadBudget();
  for (const entry of entries) {
    await pause();
    const membership = readOptionalContent(document, entry.annotation, budget);
    if (membership) optional.set(entry.id, membership);
    if (appearances.length >= MARKUP_SOURCE_LIMITS.perFile) continue;
    const appearance = keptAppearanceOf(entry) ?? keptIconOf(entry);
    if (appearance) appearances.push(hidden.has(entry.id) ? { ...appearance, isLayerHidden: true } : appearance);
    else if (keptAppearanceOf(entry, true)) printOnly.push(entry.id);
  }
  return { appearances, optional, printOnly };
}

/** What the drawing holds beside markups; the scales of files that other programs wrote. */
export function otherElements(document: PDFDocument): XmlElement[] {
  const text = textIn(document.catalog, OTHER_XFDF_KEY);
  return text ? elementsInText(text) : readMeasureElements(document);
}
