/*
 * Gives out the bytes of drawings, whether they are held in memory or still in their file, and
 * takes in new ones. Held bytes go first; a file is read only where there are none. The record of
 * versions belongs to the drawing in front, so another drawing's file is read without it.
 */
import { canBeHeld, readFileBytes, readTrackedFile } from "@app/state/app-store/fileReading";
import type { LifecycleOperations } from "@app/state/engine-access/operations/lifecycle";
import { markupFileBytes } from "@quorvel/pdf/files/pageExtract";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { Adapter } from "../../engine/adapter";
import type { InnerLifecycleOperations } from "../../engine/innerOperations";

type BytesOperations = Pick<
  LifecycleOperations,
  "documentBytes" | "documentFile" | "readDocumentBytes" | "isDocumentBytes" | "documentVersion" | "setDocumentBytes"
> &
  Pick<InnerLifecycleOperations, "readWhole" | "markupSource">;

/** The bytes of the drawing in front. */
export function bytesOperations(adapter: Adapter): BytesOperations {
  const { state } = adapter;
  return {
    documentBytes: () => state.doc?.drawing.bytes ?? null,
    documentFile: () => state.doc?.drawing.file ?? null,
    readDocumentBytes: async () => (state.doc ? adapter.readWhole(state.doc) : null),
    isDocumentBytes: (bytes) => state.versions.isCurrent(bytes),
    documentVersion: () => state.versions.version,
    setDocumentBytes(bytes) {
      const { drawing } = adapter.needDoc();
      drawing.bytes = state.versions.adopt(bytes);
      // With both set, documentFile would go on giving out the older content beside the new bytes.
      drawing.file = null;
    },

    async readWhole({ drawing }) {
      const { bytes, file } = drawing;
      if (bytes) return bytes;
      if (!file) throw new Error("the drawing's bytes are not held and it has no file to read");
      if (!canBeHeld(file)) throw new Error(`${drawing.name} is too large to be read whole`);
      // Another drawing may be in front by now, whose versions these bytes have nothing to do with.
      return state.doc?.drawing === drawing ? readTrackedFile(file, state.versions) : readFileBytes(file);
    },
    async markupSource(open) {
      const { drawing, backend } = open;
      const content = drawing.bytes ?? drawing.file;
      if (!content) return adapter.readWhole(open); // fails with its sentence
      // Reading the whole is handed over as a function, so it doesn't start here unless that
      // function is called.
      const { bytes, ranged } = await markupFileBytes(content, backend.pageCount, () => adapter.readWhole(open));
      // This is awaited before the bytes are returned: if the geometry can't be taken over, the
      // caller gets the error and no bytes.
      if (ranged) await backend.takeGeometryFrom(PdfObjects.open(bytes));
      return bytes;
    },
  };
}
