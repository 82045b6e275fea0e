import { hexText } from "@quorvel/core/hexText";
import { PDFArray, type PDFDocument, PDFHexString } from "@quorvel/pdf/library/pdfLibrary";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";

/** About how many bytes of a file its fingerprint is made of. */
const SAMPLES = 65_536;

/** Gives the document an identifier of its own; the first one, of the file that it began as, stays. */
export function writeFileIdentifier({ context }: PDFDocument, formerFile: Uint8Array): void {
  const identifier = PDFHexString.of(`${fingerprint(formerFile)}${hexText(secureRandom(12))}`);
  const former = context.lookup(context.trailerInfo.ID);
  const first = former instanceof PDFArray && former.size() === 2 ? former.get(0) : identifier;
  context.trailerInfo.ID = context.obj([first, identifier]);
}

/** The FNV-1a hash of some of the bytes. */
function fingerprint(bytes: Uint8Array): string {
  const step = Math.max(1, Math.floor(bytes.length / SAMPLES));
  let hash = 2_166_136_261;
  for (let at = 0; at < bytes.length; at += step) hash = Math.imul(hash ^ bytes[at], 16_777_619);
  return (hash >>> 0).toString(16).padStart(8, "0");
}
