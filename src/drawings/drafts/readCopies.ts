import type { BrowserDatabase } from "@app/state/browserDatabase";
import type { KeptFileMeta } from "./draftRecords";

/** A blob, or the plain bytes where the browser can't store blobs. */
export type StoredCopy = { readonly meta: KeptFileMeta } & ({ readonly blob: Blob } | { readonly bytes: Uint8Array });

export interface ReadCopy {
  readonly meta: KeptFileMeta;
  /** None when all copies were asked for. */
  readonly bytes: Uint8Array<ArrayBuffer>;
}

/** One copy, or what is told of all of them. */
export async function readCopies(database: BrowserDatabase, id: string | null): Promise<readonly ReadCopy[]> {
  const stored: StoredCopy[] = await database.ask("files", "readonly", (store) => store.getAll(id));
  const read = async (copy: StoredCopy) => {
    const content =
      id === null
        ? new ArrayBuffer(0)
        : await ("blob" in copy ? copy.blob : new Blob([copy.bytes as Uint8Array<ArrayBuffer>])).arrayBuffer();
    return { meta: copy.meta, bytes: new Uint8Array(content) };
  };
  return Promise.all(stored.map(read));
}
