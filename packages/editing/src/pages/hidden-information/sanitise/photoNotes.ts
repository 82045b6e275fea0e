import { isPhotoNote, jpegEnd, withoutSegments } from "@quorvel/core/pictures/jpegSegments";
import { PDFArray, type PDFDict, type PDFDocument, PDFName, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { zlibSync } from "fflate";
import { filtersOf } from "../../content/streams/storedStreams";
import { pictureFileIn } from "../../content/streams/streamBytes";
import { lookupEntry } from "../../frame/resolvedValues";

/** Some files end with a line break, which tells nobody anything. */
const MOST_PADDING = 4;

/** Takes out of the photos of a document what their cameras noted. They look as before. Gives how many had some. */
export function removePhotoNotes({ context }: PDFDocument): number {
  let count = 0;
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFRawStream) || filtersOf(object.dict).at(-1) !== "DCTDecode") continue;
    const photo = pictureFileIn(object);
    const contents = photo && withoutSegments(withoutRest(photo), isPhotoNote);
    if (!contents || contents === photo) continue;
    context.assign(ref, packedAs(object.dict, contents));
    count++;
  }
  return count;
}

/** Some photos are packed once more: a blank scan is much smaller for it. */
function packedAs(dict: PDFDict, photo: Uint8Array): PDFRawStream {
  if (filtersOf(dict).length === 1) return PDFRawStream.of(dict, photo);
  const { context } = dict;
  const parameters = lookupEntry(dict, "DecodeParms");
  dict.set(PDFName.of("Filter"), context.obj(["FlateDecode", "DCTDecode"]));
  if (parameters instanceof PDFArray) {
    dict.set(PDFName.of("DecodeParms"), context.obj([null, parameters.get(parameters.size() - 1)]));
  }
  return PDFRawStream.of(dict, zlibSync(photo));
}

/** Phones put more pictures behind the one that is shown, with notes of their own. */
function withoutRest(photo: Uint8Array): Uint8Array {
  const end = jpegEnd(photo, 0) ?? photo.length;
  return photo.length - end > MOST_PADDING ? photo.subarray(0, end) : photo;
}
