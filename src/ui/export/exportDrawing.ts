/*
 * Exports the drawing in front to an office, text, web or picture format. `exportDrawing` checks
 * that it may run, takes a copy of the PDF, reads from its pages what the format's entry in
 * `EXPORT_FORMATS` asks for and passes them to `saveAs`. There, documents go through a background
 * writer, while pictures are kept directly, alone or in a zip. The drawing is fixed at the start
 * and handed on to the end, so the file belongs to it even if another comes in front. Stopping,
 * refusal and failure all end in false.
 */
import { drawingBaseName, keepFile } from "@app/drawings/exporting/downloads";
import { hiddenLeftOutText } from "@app/drawings/exporting/hiddenMarkups";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { copyOfOpenPdf, shownContentOfOpenPdf } from "@app/drawings/exporting/pdfCopies";
import { formsStore } from "@app/forms/formsStore";
import { safeFileName } from "@app/model/drawing-set/sheet-index/disciplineFileNames";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { PagePictureFile } from "@quorvel/convert/reading/pageRecord";
import type { WritingRequest, WrittenFormat } from "@quorvel/convert/writers/fileWriting";
import { storedZip } from "@quorvel/core/zip/storedZip";

export type ExportFormat = WrittenFormat | "png" | "jpeg";

interface FormatFacts {
  readonly label: string;
  readonly type: string;
  /** What is needed of each page. */
  readonly reading: {
    /**
     * Left out is not the same as false: `exportDrawing` compares `text` with false, so a format
     * with an empty `reading` still gets a copy prepared for its text.
     */
    readonly text?: boolean;
    readonly looks?: boolean;
    readonly render?: "png" | "jpeg";
  };
}

const OFFICE = "application/vnd.openxmlformats-officedocument";
const PICTURE_ONLY = { text: false, looks: false };

/** In the order in which they are offered. */
export const EXPORT_FORMATS: Readonly<Record<ExportFormat, FormatFacts>> = {
  docx: { label: "Word (.docx)", type: `${OFFICE}.wordprocessingml.document`, reading: {} },
  xlsx: { label: "Excel (.xlsx)", type: `${OFFICE}.spreadsheetml.sheet`, reading: {} },
  pptx: {
    label: "PowerPoint (.pptx)",
    type: `${OFFICE}.presentationml.presentation`,
    reading: { ...PICTURE_ONLY, render: "png" },
  },
  txt: { label: "Text (.txt)", type: "text/plain;charset=utf-8", reading: { looks: false } },
  rtf: { label: "Rich text (.rtf)", type: "application/rtf", reading: {} },
  html: { label: "Web page (.html)", type: "text/html;charset=utf-8", reading: {} },
  png: { label: "PNG images", type: "image/png", reading: { ...PICTURE_ONLY, render: "png" } },
  jpeg: { label: "JPEG images", type: "image/jpeg", reading: { ...PICTURE_ONLY, render: "jpeg" } },
};

export interface ExportRun {
  readonly signal: AbortSignal;
  readonly onProgress: (done: number, count: number) => void;
}

/** Saves the drawing in front as a file of another kind. False when there is none, which the person was told unless they stopped it. */
export async function exportDrawing(format: ExportFormat, { signal, onProgress }: ExportRun): Promise<boolean> {
  const drawing = frontDrawing();
  if (!drawing || appStore.get().doc.phase !== "ready" || sessionRefuses("saveCopy", drawing)) return false;
  const { reading } = EXPORT_FORMATS[format];
  // Read before the first await, while this drawing is still the one in front. Undefined when no
  // form is open; otherwise the writer gets what it needs to make numbers of formatted fields,
  // such as 1234.50 for "1.234,5" in Excel.
  const numbers = formsStore.get().model?.shownNumbers;
  try {
    // The reader module and the copy don't depend on each other, so they are fetched together.
    // `left` is the number of hidden markups that were left out, for the toast.
    const [{ readPagesForWriting }, { bytes, left }] = await Promise.all([
      import("@quorvel/convert/reading/pageReading"),
      reading.text === false ? copyOfOpenPdf({ forPictures: true }) : shownContentOfOpenPdf(),
    ]);
    const pages = await readPagesForWriting(bytes, { ...reading, signal, onProgress });
    // Catches a stop that came as the last page was read, before any file is written or offered.
    signal.throwIfAborted();
    const name = await saveAs(format, { pages, numbers }, drawing, signal);
    // No name means that nothing was kept, so there is no toast, and the false result leaves the
    // dialog open.
    if (!name) return false;
    showToast(`Exported ${name}${left > 0 ? `. ${hiddenLeftOutText(left)}` : ""}`);
    return true;
  } catch (error) {
    // After a stop, an error here is the expected way out of the reading or writing and isn't
    // reported.
    if (!signal.aborted) reportEngineFailure("Export", error);
    return false;
  }
}

/** The name of the file; null when the person or the drawing's session wants none. */
async function saveAs(
  format: ExportFormat,
  { pages, numbers }: Pick<WritingRequest, "pages" | "numbers">,
  drawing: Drawing,
  signal: AbortSignal,
): Promise<string | null> {
  const base = drawingBaseName(drawing.name);
  const { type } = EXPORT_FORMATS[format];
  if (format !== "png" && format !== "jpeg") {
    const { writeInBackground } = await import("@quorvel/convert/writers/fileWriting");
    const file = await writeInBackground({ pages, format, title: base, numbers }, signal);
    const kept = await keepFile(file, `${base}.${format}`, type, drawing);
    return kept?.name ?? null;
  }
  const ending = format === "png" ? "png" : "jpg";
  // Pages without a picture are skipped.
  const pictures = pages.flatMap(({ picture }) => picture ?? []);
  if (pictures.length === 1) {
    const kept = await keepFile(pictures[0].bytes, `${base}.${ending}`, type, drawing);
    return kept?.name ?? null;
  }
  // The name of a file may mean a folder, or nothing at all, where the zip is unpacked.
  const stem = safeFileName(base, "drawing");
  // The cleaned stem is used only inside the zip: "Block A\Level 2: plan" gives "Block A Level 2
  // plan page 1.png". The numbers start at 1.
  const named = ({ bytes }: PagePictureFile, index: number) => ({ name: `${stem} page ${index + 1}.${ending}`, bytes });
  const kept = await keepCopy(drawing, storedZip(pictures.map(named)), `${base} pages.zip`, "zip");
  return kept?.name ?? null;
}
