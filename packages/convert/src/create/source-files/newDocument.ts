/*
 * Starts an empty PDF with its producer and creation date, and embeds pictures into such a
 * document under a shared limit of pixels. A picture that can't be embedded gives null and is
 * noted, so the caller can go on.
 */
import { embedPicture } from "@quorvel/editing/pages/output/pageDrawing";
import { PDFDocument, type PDFImage } from "@quorvel/pdf/library/pdfLibrary";
import { imageInfo } from "./pictureFiles";
import { type NoteLeftOut, SOURCE_PICTURE_LIMITS } from "./sourceFileLimits";

export async function newDocument(): Promise<PDFDocument> {
  const document = await PDFDocument.create({ updateMetadata: false });
  document.setProducer("Quorvel PDF");
  document.setCreationDate(new Date());
  return document;
}

/** The pictures of a new PDF, each in it once. */
export class DocumentPictures {
  /**
   * Keyed by the array itself, not its content: equal bytes in two arrays are embedded twice.
   */
  readonly #embedded = new Map<Uint8Array, Promise<PDFImage | null>>();
  #pixels = 0;

  constructor(
    private readonly document: PDFDocument,
    private readonly leftOut: NoteLeftOut,
  ) {}

  /** Null for one that can't be shown: a document is still worth reading without it. */
  async embed(bytes: Uint8Array): Promise<PDFImage | null> {
    const picture = this.#embedded.get(bytes) ?? this.#embed(bytes);
    // Stored before the await, so that overlapping calls share one embedding.
    this.#embedded.set(bytes, picture);
    if (!(await picture)) this.leftOut("picture");
    return picture;
  }

  async #embed(bytes: Uint8Array): Promise<PDFImage | null> {
    const info = imageInfo(bytes);
    if (!info || this.#pixels + info.w * info.h > SOURCE_PICTURE_LIMITS.documentPixels) return null;
    // Counted before embedding, and still counted if that fails.
    this.#pixels += info.w * info.h;
    return embedPicture(this.document, { type: info.kind, data: bytes }).catch(() => null);
  }
}
