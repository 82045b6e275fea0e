import { FontCache, ResourceScope } from "@quorvel/editing/content/fonts/font-metrics/resourceScope";
import { interpretContent } from "@quorvel/editing/content/stream/interpreter";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { lookupEntry, readStreamBytes } from "@quorvel/editing/content/stream/streamData";
import { PDFDict, type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { FileWidget } from "./fileFields";

/** In bytes; longer ones are pictures of something else. */
const MAX_LOOK = 1024 * 1024;
/** Some programs put the text of a field into a picture within its picture. */
const MAX_DEPTH = 3;

/** Reads what the pictures say that a file has of its fields. */
export class ShownTexts {
  readonly #scope: ResourceScope;

  constructor(document: PDFDocument) {
    const shared = lookupEntry(document.catalog, "AcroForm");
    const resources = shared instanceof PDFDict ? lookupEntry(shared, "DR") : undefined;
    this.#scope = new ResourceScope(
      document,
      resources instanceof PDFDict ? resources : undefined,
      new FontCache(document),
    );
  }

  /** Null where nobody can tell, as with letters that the font has no names for. Empty for a field without a picture. */
  of({ dict }: Pick<FileWidget, "dict">): string | null {
    const looks = lookupEntry(dict, "AP");
    const look = looks instanceof PDFDict ? lookupEntry(looks, "N") : undefined;
    return look instanceof PDFStream ? this.#read(look, this.#scope, MAX_DEPTH) : "";
  }

  #read(look: PDFStream, outer: ResourceScope, depth: number): string | null {
    const bytes = readStreamBytes(look, undefined, MAX_LOOK);
    if (!bytes || depth === 0) return null;
    const scope = outer.child(look);
    let text = "";
    for (const item of interpretContent(parseContentStream(bytes), scope)) {
      const part =
        item.kind === "text"
          ? item.glyphs.reduce<string | null>(
              (all, { unicode }) => (all === null || unicode === null ? null : all + unicode),
              "",
            )
          : item.kind === "form"
            ? this.#read(item.stream, scope, depth - 1)
            : "";
      if (part === null) return null;
      text += part;
    }
    return text;
  }
}
