import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { readXfdfTree } from "../../xfdf/documents";
import { dictEntry, numberEntry } from "../page-measures/readEntries";
import { markupEntries } from "../reading/markupEntries";
import { type PdfAnnotations, readPdfAnnotations } from "../reading/readPdfAnnotations";
import { writeMarkupsInto } from "./writeMarkupAnnotations";

/** Flags of annotations that nobody sees. */
const HIDDEN = 2;
const NO_VIEW = 32;

/**
 * Some programs leave it to others how their markups look. The document, which was read from these bytes, with such markups
 * drawn as the window draws them; null when it has none.
 */
export async function withMissingLooks(
  bytes: Uint8Array,
  document: PDFDocument,
  pages?: ReadonlySet<PageIndex>,
): Promise<PDFDocument | null> {
  const lacking = new Set(
    markupEntries(document)
      .filter(({ page, annotation }) => {
        const isSeen = ((numberEntry(annotation, "F") ?? 0) & (HIDDEN | NO_VIEW)) === 0;
        const isReply = annotation.has(PDFName.of("IRT"));
        return isSeen && !isReply && dictEntry(annotation, "AP") === null && (pages?.has(page) ?? true);
      })
      .map(({ id }) => id),
  );
  if (lacking.size === 0) return null;
  const { tree }: PdfAnnotations = await readPdfAnnotations(bytes);
  const { annotations } = tree ? await readXfdfTree(tree, {}, yieldToLoop) : { annotations: [] };
  const markups = annotations.filter(({ id }) => lacking.has(id));
  if (markups.length === 0) return null;
  // What can't be read as a markup stays as it is.
  await writeMarkupsInto(document, markups, {
    heldIds: new Set(markups.map(({ id }) => id)),
    drawsNamedIcons: true,
  });
  return document;
}
