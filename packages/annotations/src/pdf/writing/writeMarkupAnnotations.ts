/*
 * Puts a list of markups into a PDF document as annotations, in place of those that it had.
 * `writeMarkupAnnotations` loads the bytes and hands over to `writeMarkupsInto`, which also serves
 * a document that is already open. There, small functions decide by id and page which annotations
 * give way, stay untouched or keep their status notes, and `FormerAnnotations` gets them as
 * callbacks. After that the looks are settled, fonts are loaded for what is drawn, the markups are
 * written in the order given, and layers, other elements and viewports come last.
 */
import { linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { loadPdfAsIs, type PDFDict, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation, ReviewStatus } from "../../model/markupRecord";
import { decisionOn, knowsDecision } from "../../model/reviewData";
import { AppearanceFonts } from "../appearance-fonts/appearanceFonts";
import { pdfFontFetcher } from "../appearance-fonts/fontFiles";
import { hideWithLayer, showWithoutLayer } from "../hiddenLayers";
import { writeLinkAnnotation } from "../links/linkAnnotation";
import { pause } from "../pauses";
import { isReadableMarkup } from "../reading/foreignMarkup";
import { type MarkupEntry, markupEntries } from "../reading/markupEntries";
import { decisionIn } from "../reading/reviewStatuses";
import { AnnotationWriter } from "./annotationWriter";
import { AppearanceWriter } from "./appearanceWriter";
import { addOtherElements, writeOtherElements, writeViewports } from "./drawingEntries";
import { FormerAnnotations, type StayingNotes } from "./formerAnnotations";
import { SUBTYPE_OF } from "./markupEntries";
import type { MarkupWriteOptions } from "./markupWriteOptions";
import { reviewNoteId } from "./reviewNote";
import { SavedLooks } from "./savedLooks";

/** The file with the markups in it as annotations, in their stacking order, in place of those that it had before. */
export async function writeMarkupAnnotations(
  bytes: Uint8Array,
  markups: readonly Annotation[],
  options: MarkupWriteOptions = {},
): Promise<PDFDocument> {
  const document = await loadPdfAsIs(bytes);
  if (document.isEncrypted) throw new Error("Markups can only be written into a decrypted copy of a protected PDF");
  await writeMarkupsInto(document, markups, options);
  return document;
}

export async function writeMarkupsInto(
  document: PDFDocument,
  markups: readonly Annotation[],
  options: MarkupWriteOptions,
  entries = markupEntries(document),
): Promise<void> {
  const { heldIds, fonts = pdfFontFetcher(), other, added, viewports } = options;
  const pages = document.getPages();
  // Remembers the annotations for which `showWithoutLayer` says yes, so that those which aren't
  // held can be hidden again at the end.
  const hidden = entries.filter(({ annotation }) => showWithoutLayer(annotation));
  // Pages count from 0: a markup with page 5 in a file of three pages stops the write with "page
  // 6" in the message.
  const stray = markups.find((markup) => !pages[markup.page] && needsPage(markup));
  if (stray) throw new Error(`there are markups on page ${stray.page + 1}, which the file doesn't have`);
  const pageRefs = pages.map(({ ref }) => ref);
  const links = new Map<Annotation, PDFDict>();
  // Links come first because `isWritable` asks this map.
  for (const markup of markups) {
    const link = writeLinkAnnotation(document, pageRefs, markup);
    if (link) links.set(markup, link);
  }
  // A markup that can't be written keeps the annotation that it was read from.
  const isWritable = (markup: Annotation) => SUBTYPE_OF[markup.type] || links.has(markup);
  const unwritable = new Set(markups.filter((markup) => !isWritable(markup)).map(({ id }) => id));
  // Without `heldIds` all entries give way but those whose markup can't be written. `isHeld` is
  // declared further down, so this must not be called before that line is reached.
  const isReplaced = (entry: MarkupEntry) => {
    if (unwritable.has(entry.id)) return false;
    if (!heldIds) return true;
    // One that can't be read was never the drawing's, though it may have the name of one that is.
    return (isHeld(entry.id) || isHeld(entry.givenId)) && isReadableMarkup(entry);
  };
  const written = markups.filter(isWritable);
  const writtenById = new Map(written.map((markup) => [markup.id, markup]));
  // With `heldIds`, an id that is held but no longer among the markups counts too, which is how a
  // deleted markup loses its annotation.
  const isHeld = (id: string) =>
    writtenById.has(id) || (heldIds !== undefined && (heldIds.has(id) || unwritable.has(id)));
  // The caller's word isn't enough: the entry must also stand on the markup's page and have no
  // `own`. A markup that was deleted and brought back has no entry, so it is written in full.
  const isUntouched = ({ id, page, own }: MarkupEntry) => {
    const markup = writtenById.get(id);
    return markup?.page === page && own === null && options.untouched?.(markup) === true;
  };
  // Which status notes outlive the rewriting of their markup. If the file tells "accepted" by Eve
  // and she has now rejected, the result is `{ exceptBy: "Eve" }`: her old note goes and those of
  // others stay. If the status is the same as told, all stay.
  const staying = (entry: MarkupEntry, told: ReviewStatus): StayingNotes => {
    const markup = writtenById.get(entry.id);
    if (markup?.page !== entry.page) return "none";
    if (markup.inReplyTo !== null) return "all"; // only other programs have a status for answers
    const status = options.status?.(markup) ?? told;
    const decision = status === told || isUntouched(entry) ? null : decisionOn(markup, status);
    return decision ? { exceptBy: decision.author } : "all";
  };
  // A note goes as undone when its name begins like the ones written here, its status isn't the
  // present one and the markup's data doesn't know the decision. Notes with other names give null
  // for `told` and stay.
  const isUndone = (note: MarkupEntry, reviewed: MarkupEntry) => {
    const markup = writtenById.get(reviewed.id);
    if (!markup || !options.status || isUntouched(reviewed)) return false;
    const told = note.givenId.startsWith(reviewNoteId(markup)) ? decisionIn(note) : null;
    return told !== null && told.status !== options.status(markup) && !knowsDecision(markup.data, told);
  };
  await pause();
  const former = new FormerAnnotations(
    document,
    entries,
    isReplaced,
    { staying, isUndone },
    isUntouched,
    ({ id, page }) => writtenById.get(id)?.page === page,
  );
  const annotated = written.filter(({ type }) => SUBTYPE_OF[type]);
  await pause();
  // Fonts are asked for with `looks.drawn`, so the looks have to be settled before the fonts.
  const looks = await SavedLooks.for(document, annotated, former, options);
  await pause();
  const appearances = new AppearanceWriter(document, await AppearanceFonts.for(looks.drawn, fonts));

  const writer = new AnnotationWriter(document, former, looks, appearances, options);
  for (const markup of written) {
    await pause();
    const link = links.get(markup);
    if (link) writer.addLink(markup, link);
    else await writer.write(markup);
  }
  appearances.finish();
  await pause();
  await writer.finish();
  for (const id of options.hiddenByLayer ?? []) {
    const annotation = writtenById.has(id) && writer.annotationOf(id);
    if (annotation) hideWithLayer(annotation);
  }
  // Nobody knows here whether the layers of the others are shown again.
  for (const { id, annotation } of hidden) if (!isHeld(id)) hideWithLayer(annotation);
  await pause();

  // `added` is written even with `leavesBeside`, which holds back `other` and the viewports. An
  // empty `other` still counts as given, whereas undefined leaves the file's elements alone.
  if (added) addOtherElements(document, added);
  if (options.leavesBeside) return;
  if (other) writeOtherElements(document, other);
  for (const [page, entries] of viewports ?? []) if (pages[page]) writeViewports(pages[page].node, entries);
}

/** The drawing holds other markups beside its pages. */
function needsPage(markup: Annotation): boolean {
  return markup.type === "unknown" ? linkFromXfdf(markup.element) !== null : SUBTYPE_OF[markup.type] !== undefined;
}
