import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { loadRenderer } from "../renderer/loadRenderer";
import type { RendererDocument } from "../renderer/rendererLibrary";
import { cmapBaseUrl, dataFolders } from "./dataFolders";
import { rendererSource } from "./rendererSource";

/** A file that is only looked through, and never shown. */
export interface PlainDocument {
  readonly document: RendererDocument;
  close(): Promise<void>;
}

/** Opens a file with a worker of its own. A big one is read by ranges. */
export async function openPlainDocument(file: Uint8Array | BlobLike): Promise<PlainDocument> {
  const library = await loadRenderer();
  const { options, abort } = await rendererSource(library, file, {});
  // Drawing lists stay in this thread, where they are read.
  const task = library.getDocument({ ...dataFolders(cmapBaseUrl()), ...options, disableWorkerRendering: true });
  const close = async () => {
    abort();
    await task.destroy().catch(() => {}); // whatever is left ends with its worker
  };
  try {
    return { document: await task.promise, close };
  } catch (error) {
    await close();
    throw error;
  }
}
