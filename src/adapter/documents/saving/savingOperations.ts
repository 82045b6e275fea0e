/*
 * Turns a drawing into PDF bytes in the forms that callers ask for: whole, in parts, as bytes to
 * append, plain, or as a revision of a signed file. The saves start from a picture, handed in or
 * taken on the spot, which `writtenOf` narrows to what goes into the file before the functions of
 * `./writers` make the bytes. Handing the same picture to several calls makes them write the same
 * state, whatever is drawn in between. The questions about left-out markups need no picture and
 * read the drawing in front.
 */
import { countLeftOut, leftOutIds } from "@app/model/measuring/rules/leftOutMarkups";
import { DrawingLeftError } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { withFormValues } from "@app/state/engine-access/hooks/adapterHooks";
import type {
  PlainReport,
  PlainSaveOptions,
  SaveOptions,
  SavingOperations,
} from "@app/state/engine-access/operations/saving";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";
import type { Adapter } from "../../engine/adapter";
import { unseenMarkups } from "../../markups/exchange/layerStates";
import { protectionOperations } from "./protection";
import { isSignedFileBytes, signedOriginal, signedRevision } from "./signedOriginals";
import { takePicture } from "./takePicture";
import { appendPlan, bytesOf, plainFile, rangedParts, rangedUpdate, saveParts, saveReport } from "./writers";
import { writtenOf } from "./written";

/** What is for the screen alone stays off paper. */
function printedOnly(picture: SavePicture): SavePicture {
  const { markups, unseen = [] } = picture;
  const forScreen = markups.filter(({ flags }) => !flags.print).map(({ id }) => id);
  // The markups stay in the list and only their ids are added, to a new set, so the caller's
  // picture is unchanged. `writtenOf` uses `unseen` only for a mode other than true, false and
  // "all".
  return { ...picture, unseen: new Set([...unseen, ...forScreen]) };
}

/** What its file has no look for is drawn anew, as the window draws it: tools can't draw it by themselves. */
function drawnInFile({ drawing, options }: SavePicture): (markup: Annotation) => boolean {
  return (markup) => options.untouched?.(markup) === true && drawing.looks.get(markup.id)?.appearance != null;
}

/** The drawing as bytes. Where they go is decided elsewhere. */
export function savingOperations(adapter: Adapter): SavingOperations {
  const { state } = adapter;
  // A picture that is handed in is used as it stands. One taken here leaves the fields being typed
  // in alone.
  const pictureOf = async ({ picture }: SaveOptions) => picture ?? takePicture(adapter);
  const markupsInFront = () => state.doc?.drawing.store.all() ?? [];
  const savePlain = async (options: PlainSaveOptions = {}): Promise<PlainReport> => {
    const picture = await pictureOf(options);
    const bytes = await bytesOf(picture);
    // When undefined, this still replaces the set in the picture's options, because the spread for
    // `shown` writes the key either way.
    const hiddenByLayer = options.hidesUnseen ? picture.unseen : undefined;
    const untouched = options.hidesUnseen || options.forPrint ? drawnInFile(picture) : picture.options.untouched;
    const drawn = { ...picture, options: { ...picture.options, untouched, drawsNamedIcons: true } };
    const shown = { ...drawn, options: { ...drawn.options, hiddenByLayer } };
    // `forPrint` wins over `asSaved`: with both set, the print choice is written. `asSaved` takes
    // the picture with its own options, so none of the changes above reach it.
    const chosen = options.forPrint ? printedOnly(drawn) : options.asSaved ? picture : shown;
    const written = await plainFile(bytes, writtenOf({ ...chosen, bytes }, options.hideMarkups));
    // With nothing to write, `plainFile` gives back the very array it got, which may be the
    // drawing's own. Callers get a copy unless they ask for `incremental`.
    return written.bytes === bytes && !options.incremental ? { ...written, bytes: bytes.slice() } : written;
  };
  return {
    ...protectionOperations(adapter),

    takeSavePicture: () => takePicture(adapter, { takesInput: true }),
    savePdfAppend: async (options = {}) => appendPlan(await pictureOf(options)),
    savePdfReport: async (options = {}) => saveReport(await pictureOf(options), options.hideMarkups),
    async savePdfParts(options = {}) {
      const picture = await pictureOf(options);
      const { hideMarkups } = options;
      return (await rangedParts(picture, hideMarkups)) ?? saveParts(picture, hideMarkups);
    },
    // Gives the bytes alone: the fields in `breaks` are dropped, so a caller that has to name
    // broken signatures needs `savePdfReport`.
    savePdf: async () => (await saveReport(await takePicture(adapter))).bytes,
    savePlainPdf: async (options) => (await savePlain(options)).bytes,
    savePlainReport: savePlain,

    async savedSource(options = {}) {
      const picture = await pictureOf(options);
      const { drawing, bytes } = picture;
      const isHeld = bytes instanceof Uint8Array;
      const size = isHeld ? bytes.length : bytes.size;
      // The cheap tests come first, so a drawing below the size limit is never searched for
      // signatures.
      if (drawing.lock || size < LAZY_OPEN_MIN_BYTES || (isHeld && isSignedFileBytes(drawing.disk?.plain ?? bytes))) {
        return null;
      }
      const source = isHeld ? bytesAsBlob(bytes) : bytes;
      const update = await rangedUpdate(source, writtenOf(picture), drawing);
      return update && withAppendedBytes(source, update);
    },

    async signedUpdate({ picture } = {}) {
      if (picture) {
        const original = signedOriginal(picture.drawing);
        const written = original && (await plainFile(await bytesOf(picture), writtenOf(picture))).bytes;
        // Compared by identity: the same array means that nothing was written, so there is no
        // revision to make.
        return written && written !== original.plain ? signedRevision(original, written, picture.drawing.lock) : null;
      }
      const drawing = state.doc?.drawing ?? null;
      await adapter.settleBackgroundWork();
      const open = state.doc;
      // Another drawing may have come to the front during the wait. If the drawing was closed
      // instead, `open` is null and the answer is null.
      if (open && open.drawing !== drawing) throw new DrawingLeftError(drawing);
      const original = open && signedOriginal(open.drawing);
      if (!original) return null;
      const bytes = await withFormValues(await adapter.readWhole(open));
      return bytes === original.plain ? null : signedRevision(original, bytes, open.drawing.lock);
    },

    hiddenMarkupCount: (allHidden, pages) => countLeftOut(markupsInFront(), allHidden, pages, unseenMarkups(state)),
    hiddenMarkupIds: (allHidden) => leftOutIds(markupsInFront(), allHidden, unseenMarkups(state)),
    leftOutStaysSigned(allHidden) {
      const { disk = null, bytes = null } = state.doc?.drawing ?? {};
      // The file on disk decides, as in `signedOriginal`; the held bytes count only without one.
      // With neither, the answer is false.
      const file = disk?.plain ?? bytes;
      return (
        file !== null &&
        leftOutIds(markupsInFront(), allHidden, unseenMarkups(state)).size > 0 &&
        isSignedFileBytes(file)
      );
    },
  };
}
