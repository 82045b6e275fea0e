import type { Drawing, FileOnDisk } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { PlainReport, SaveParts, SaveReport, WrittenMarkups } from "@app/state/engine-access/operations/saving";
import { markupsAsUpdate } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { pdfWithMarkups, withoutFormerStates } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { joinBytes } from "@quorvel/core/bytes";
import { scanPdfSignatures } from "@quorvel/forms/digital/verification/revisions/scanSignatures";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { isUpdatedFile } from "@quorvel/pdf/objects/syntax/startxref";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { encryptFile, updateEncryptedFile } from "../file-work/fileWork";
import { wholeBytes } from "../lifecycle/fileBytes";
import { fileWithTrueClaims, optionsFor, updateWithTrueClaims } from "./claims";
import { isSignedFileBytes, signedRevision } from "./signedOriginals";
import { type Written, writtenOf } from "./written";

/**
 * A plain file with the markups in it. Where that is possible they go behind the bytes, which stay as they are: whatever is
 * wrong with them, nothing of them is lost. The very bytes when there is nothing to write.
 */
export async function plainFile(bytes: Uint8Array, written: Written): Promise<PlainReport> {
  const { markups } = written;
  const options = await optionsFor(bytes, written.options);
  const update = await markupsAsUpdate(bytes, markups, options);
  if (!update) return { bytes: await pdfWithMarkups(bytes, markups, options) };
  const whole = update.length > 0 ? joinBytes([bytes, update]) : bytes;
  if (!written.forgets) return { bytes: whole };
  const cleared = await withoutFormerStates(whole);
  return cleared ? { bytes: cleared } : { bytes: whole, holdsDeleted: true };
}

/** What is written of a drawing, which needn't be an open one. */
type FilePicture = Pick<SavePicture, "bytes" | "markups" | "options" | "unseen"> & {
  readonly drawing: Pick<Drawing, "disk" | "lock">;
};

/** The whole file to write: signed ones as a revision behind the signed bytes, protected ones encrypted. */
export async function saveReport(picture: FilePicture, mode?: WrittenMarkups): Promise<SaveReport> {
  const { disk, lock } = picture.drawing;
  const bytes = await bytesOf(picture);
  const { bytes: written, holdsDeleted } = await plainFile(bytes, writtenOf({ ...picture, bytes }, mode));
  const signed = disk && isSignedFileBytes(disk.plain) ? disk : null;
  // Whoever can open a protected file can also read what was deleted in it. Its plain bytes don't tell of that.
  const mayKeepFile = !mode || signed !== null || (disk !== null && !isUpdatedFile(disk.bytes));
  if (written === disk?.plain && mayKeepFile) return { bytes: disk.bytes, breaks: [] };
  const plain = await fileWithTrueClaims(written, picture.drawing);
  if (signed || isSignedFileBytes(bytes)) {
    const base = signed ?? { bytes, plain: bytes, from: bytes };
    return signedReport(base, plain, lock);
  }
  return { bytes: lock ? await encryptFile(plain, lock) : plain, breaks: [], holdsDeleted };
}

/** Spares a big plain drawing another copy. */
export async function saveParts(picture: SavePicture, mode?: WrittenMarkups): Promise<SaveParts> {
  const { disk, lock } = picture.drawing;
  const bytes = await bytesOf(picture);
  const isPlain = !lock && !isSignedFileBytes(disk?.plain ?? bytes) && !isSignedFileBytes(bytes);
  const { markups, options, forgets } = writtenOf({ ...picture, bytes }, mode);
  const written = isPlain && !forgets ? await markupsAsUpdate(bytes, markups, await optionsFor(bytes, options)) : null;
  if (written) {
    const isChanged = written.length > 0 || bytes !== disk?.plain;
    const update = isChanged ? await updateWithTrueClaims(bytesAsBlob(bytes), written, picture.drawing) : written;
    return { parts: update.length > 0 ? [bytes, update] : [bytes], breaks: [] };
  }
  const { bytes: whole, ...report } = await saveReport(picture, mode);
  return { parts: [whole], ...report };
}

export async function bytesOf({ bytes }: Pick<SavePicture, "bytes">): Promise<Uint8Array> {
  return bytes instanceof Uint8Array ? bytes : wholeBytes(bytes);
}

async function signedReport(base: FileOnDisk, plain: Uint8Array, lock: DocumentSecurity | null): Promise<SaveReport> {
  try {
    const { bytes, breaks } = await signedRevision(base, plain, lock);
    if (!lock) return { bytes, breaks };
    if (base.bytes !== base.plain) {
      return { bytes: await updateEncryptedFile(base.bytes, base.plain, bytes, lock), breaks };
    }
  } catch (error) {
    console.error("The signed file can't be continued, so it is written anew:", error);
  }
  // Without its signatures, when the person agrees, the work still has somewhere to go.
  const { signatures } = await scanPdfSignatures(base.plain);
  return { bytes: lock ? await encryptFile(plain, lock) : plain, breaks: signatures.map(({ field }) => field) };
}
