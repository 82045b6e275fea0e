/** A dictionary of the file, as the renderer's parsing side has it. */
export interface Entries {
  has(key: string): boolean;
  get(key: string, otherKey?: string): unknown;
  /** The same, with the members of an array looked up as well. */
  getArray(key: string): unknown;
  set(key: string, value: unknown): void;
}

export interface PictureStream {
  readonly dict: Entries;
  /** What it has unpacked. */
  readonly buffer?: Uint8Array;
  reset(): void;
  getBytes(): Uint8Array;
  getImageData(length: number): Promise<Uint8Array>;
  /** Asked for first. With null the renderer decodes the picture itself. */
  getTransferableImage(width: number, height: number): Promise<unknown>;
}

interface ParsedDocument {
  readonly stream?: PictureStream;
  readonly xref?: { readonly trailer?: Entries };
}

/** Calls `change` with the file and the trailer of the first document that the renderer's parsing side reads. */
export function onFirstDocument(change: (stream: PictureStream, trailer: Entries) => void): void {
  const define = Object.defineProperty;
  // The renderer keeps what it has found out about a document this way: the one place that leads to its classes.
  Object.defineProperty = (target, key, attributes) => {
    const { stream, xref } = target as ParsedDocument;
    if (key === "numPages" && stream && xref?.trailer) {
      Object.defineProperty = define;
      change(stream, xref.trailer);
    }
    return define(target, key, attributes);
  };
}
