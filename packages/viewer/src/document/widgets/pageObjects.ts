import { loadDocumentCMaps } from "@quorvel/fonts/pdf-fonts/cmaps/documentCMaps";
import { parseRefId } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfRef } from "@quorvel/pdf/objects/syntax/pdfValue";
import { cMapLoader } from "../opening/dataFolders";
import type { AnnotationData } from "../renderer/rendererLibrary";
import type { WidgetDocument } from "./widgetDocument";

const PUSH_BUTTON_FLAG = 65_536;
/** In the place of a page, for pages without push buttons, which need only what the form says. */
const FORM_ONLY = -1;

export function isPushButton({ fieldType, pushButton, fieldFlags = 0 }: AnnotationData): boolean {
  return fieldType === "Btn" && (pushButton === true || (fieldFlags & PUSH_BUTTON_FLAG) !== 0);
}

/**
 * A reader of the objects behind a page's widgets: the whole file's, or one of the page's push buttons and the form in a
 * file that is read by ranges. Null when there is no way to read them.
 */
export async function widgetObjects(
  document: WidgetDocument,
  page: number,
  widgets: readonly AnnotationData[],
): Promise<PdfObjects | null> {
  if (document.file.objects || widgets.length === 0) return document.file.objects;
  const buttons = widgets.filter(isPushButton).flatMap(({ id }): PdfRef[] => {
    const ref = parseRefId(id);
    return ref ? [{ kind: "ref", ...ref }] : [];
  });
  const { rangedReaders } = document.widgetState;
  const key = buttons.length > 0 ? page : FORM_ONLY;
  let reader = rangedReaders.get(key);
  if (!reader) {
    reader = readByRanges(document, buttons).catch(() => {
      rangedReaders.delete(key); // the next look tries again
      return null; // the renderer's own facts have to do
    });
    rangedReaders.set(key, reader);
  }
  return reader;
}

async function readByRanges(document: WidgetDocument, buttons: readonly PdfRef[]): Promise<PdfObjects | null> {
  const { file, widgetState, cMapUrl } = document;
  const objects = await widgetState.rangedReading.run(
    async () => (await file.rangedObjects())?.pageObjects(buttons) ?? null,
  );
  if (objects && cMapUrl) await loadDocumentCMaps(objects, cMapLoader(cMapUrl));
  return objects;
}
