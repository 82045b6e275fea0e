/** What the engine adapter tells of the open drawing's bytes. */
export interface DocumentBytes {
  /** Null without a drawing, and for one that is read by ranges. */
  documentBytes(): Uint8Array | null;
  isDocumentBytes(bytes: Uint8Array): boolean;
  /** Reads a drawing whole that is read by ranges. */
  readDocumentBytes(): Promise<Uint8Array | null>;
}

export async function requireDocumentBytes(
  adapter: Pick<DocumentBytes, "documentBytes" | "readDocumentBytes">,
): Promise<Uint8Array> {
  const bytes = adapter.documentBytes() ?? (await adapter.readDocumentBytes());
  if (!bytes) throw new Error("no drawing is open");
  return bytes;
}
