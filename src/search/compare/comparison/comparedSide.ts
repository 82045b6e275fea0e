import { readableBytes } from "@app/adapter/documents/lifecycle/fileBytes";
import { openShownFile } from "@app/adapter/documents/lifecycle/shownFile";
import { withoutLayers } from "@app/drawings/exporting/pdfCopies";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { needsFormValues, withFormValues } from "@app/state/engine-access/hooks/adapterHooks";
import { shownName } from "@app/state/viewer-store/viewerStore";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { shownLayers } from "@quorvel/viewer/document/pdf-document/shownLayers";

/** One of the two drawings that are compared. */
export interface ComparedSide {
  readonly backend: PdfDocument;
  readonly text: PageTextCache;
  readonly name: string;
  /** Null for a file that isn't open. */
  readonly drawing: Drawing | null;
  /** The drawing in front, which stays open when the comparison ends. */
  readonly current: boolean;
  /** Never encrypted. */
  readonly content: Uint8Array | BlobLike;
  /** What the drawing's own file is protected with. */
  readonly lock: Drawing["lock"];
  readonly close: () => void;
}

/** The drawing in front; null when none is ready. */
export function frontSide(): ComparedSide | null {
  const drawing = frontDrawing();
  const handles = engineFor(drawing).engineHandles();
  const content = drawing?.bytes ?? drawing?.file;
  if (!drawing || !handles || !content) return null;
  const { backend } = handles;
  const text = handles.text ?? new PageTextCache(backend);
  return { backend, text, name: shownName(drawing), drawing, current: true, content, lock: drawing.lock, close() {} };
}

/**
 * Opens another drawing beside the one in front, asking for its password when needed. `drawing` is the open one that the
 * content was taken from.
 */
export async function openSide(
  given: Uint8Array | BlobLike,
  name: string,
  signal?: AbortSignal,
  drawing: Drawing | null = null,
): Promise<ComparedSide> {
  const readable = given instanceof Uint8Array ? await readableBytes(given, name, signal) : null;
  const content = readable?.bytes ?? given;
  const { backend, source, releaseRanges } = await openShownFile(content, { name, signal });
  releaseRanges();
  const close = () => {
    source?.close();
    backend.destroy().catch((error) => console.warn(`${name} was not closed as it should:`, error));
  };
  const lock = drawing?.lock ?? readable?.lock ?? null;
  return { backend, text: new PageTextCache(backend), name, drawing, current: false, content, lock, close };
}

/** The file of the drawing in front, with what is filled into its form by now. */
async function withAnswers(drawing: Drawing, content: Uint8Array): Promise<Uint8Array> {
  const bytes = await engineFor(drawing).readDocumentBytes();
  assertInFront(drawing); // the answers are those of the drawing in front
  return withFormValues(bytes ?? content);
}

/** More than this isn't written anew: words on its hidden layers are compared, too. */
const MAX_REWRITTEN_BYTES = 64 * 1024 * 1024;

/**
 * What is filled into a form counts as much as what is printed, and what lies on hidden layers doesn't: such a side is opened
 * anew, with its fields drawn on its pages and without these layers.
 */
export async function withSeenContent(side: ComparedSide, signal?: AbortSignal): Promise<ComparedSide> {
  const { backend, content, current, name, lock } = side;
  if (!(content instanceof Uint8Array)) return side;
  const front = current ? frontDrawing() : null;
  const isAnswered = current && needsFormValues();
  let hasFields = true;
  try {
    hasFields = isAnswered || Boolean((await backend.fieldPages())?.length);
    const hidden = content.length <= MAX_REWRITTEN_BYTES ? await hiddenLayersOf(backend) : new Set<string>();
    if (!hasFields && hidden.size === 0) return side;
    const file = front ? await withAnswers(front, content) : content;
    const seen = await openSide(
      await withoutLayers(hasFields ? await withDrawnFields(file) : file, hidden),
      name,
      signal,
    );
    if (current) seen.backend.optionalContentConfig = backend.optionalContentConfig;
    side.close();
    return { ...seen, drawing: side.drawing, current, content, lock };
  } catch (error) {
    signal?.throwIfAborted();
    console.warn(`The fields and layers of ${name} could not be read:`, error);
    const fault = hasFields
      ? `What is filled into the form of ${name} is not compared.`
      : `What lies on hidden layers of ${name} is compared, too.`;
    showToast(fault, "error");
    return side;
  }
}

async function withDrawnFields(file: Uint8Array): Promise<Uint8Array> {
  const { flattenPdf } = await import("@quorvel/editing/pages/output/flatten/flatten");
  return (await flattenPdf(file, { markups: false, allowSigned: true })).bytes;
}

async function hiddenLayersOf(backend: PdfDocument): Promise<ReadonlySet<string>> {
  return new Set([...(await shownLayers(backend))].flatMap(([id, { visible }]) => (visible ? [] : [id])));
}
