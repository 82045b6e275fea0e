import type { PdfObjects } from "@quorvel/pdf/objects/reader";
import { isRefValue, type PdfValue } from "@quorvel/pdf/objects/syntax";
import type { CidCMap } from "../cmaps/cidCMap";
import { readEmbeddedCMap } from "../cmaps/embeddedCMap";
import { keptWithFonts } from "./fontCache";

/** The CMap stream of a font, read once for the document whose font is being loaded. */
export function cachedEmbeddedCMap(objects: PdfObjects, encoding: PdfValue | undefined): CidCMap | null {
  const read = () => readEmbeddedCMap(objects, encoding);
  return isRefValue(encoding) ? keptWithFonts("cmap", encoding, read, sizeOf) : read();
}

const sizeOf = (cmap: CidCMap | null) => 64 + 40 * (cmap?.cids.size ?? 0);
