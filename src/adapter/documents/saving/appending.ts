import { canBeHeld } from "@app/state/app-store/fileReading";
import type { Drawing } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { AppendPlan, SaveParts, WrittenMarkups } from "@app/state/engine-access/operations/saving";
import { markupsAsUpdate, markupUpdateByRange, openHeldFile } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { joinBytes, sameBytes } from "@quorvel/core/bytes";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { asBlob, bytesAsBlob, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { wholeBytes } from "../lifecycle/fileBytes";
import { hasClaims, updateWithTrueClaims } from "./claims";
import { isSignedFileBytes } from "./signedOriginals";
import { saveReport } from "./wholeFiles";
import { type Written, writtenOf } from "./written";

/** What to put behind the file on the disk; null when the drawing has to be written whole. */
export async function appendPlan(picture: SavePicture): Promise<AppendPlan | null> {
  const { drawing, bytes } = picture;
  if (!(bytes instanceof Uint8Array)) return rangedPlan(drawing, bytes, writtenOf(picture));
  const { disk, lock } = drawing;
  if (!disk) return null;
  if (lock || isSignedFileBytes(disk.plain)) {
    const report = await saveReport(picture);
    const size = disk.bytes.length;
    if (!sameBytes(report.bytes.subarray(0, size), disk.bytes)) return null;
    return { baseSize: size, update: report.bytes.subarray(size), breaks: report.breaks };
  }
  const { markups, options } = writtenOf(picture);
  const isLater = disk.plain !== bytes;
  if (disk.from !== bytes || (isLater && (options.added || hasLostLook(picture)))) return null;
  const readSize = !isLater || sameBytes(disk.plain.subarray(0, bytes.length), bytes) ? bytes.length : 0;
  const reader = await openHeldFile(disk.plain);
  const isClaiming = await hasClaims(bytes, isLater ? null : reader);
  const given = { ...options, isLater, readSize, hidesNothing: isClaiming };
  const update = await markupsAsUpdate(disk.plain, markups, given, reader);
  if (!update) return null;
  await yieldToLoop(); // joining it took a while
  const whole =
    isClaiming && update.length > 0 ? await updateWithTrueClaims(bytesAsBlob(disk.plain), update, drawing) : update;
  return { baseSize: disk.plain.length, update: whole, breaks: [] };
}

/** A markup looks as another program left it again, after a save had drawn it anew: the drawing's own bytes have that look. */
function hasLostLook({ drawing, markups, options }: SavePicture): boolean {
  return markups.some((markup) => {
    const look = drawing.looks.get(markup.id);
    return look?.isReplaced === true && look.layerFrom === undefined && options.keepOwn?.(markup) === true;
  });
}

/**
 * A big file is never held where that can be helped. What page edits have put behind it, which the disk lacks, goes out with
 * the markups.
 */
async function rangedPlan(drawing: Drawing, file: BlobLike, written: Written): Promise<AppendPlan | null> {
  const { seen } = drawing;
  const update = await rangedUpdate(file, written, drawing);
  if (!update) return null;
  const baseSize = Math.min(seen?.size ?? file.size, file.size);
  const edits = baseSize < file.size ? [await readByteRange(file, baseSize, file.size)] : [];
  return { baseSize, update: joinBytes([...edits, update]), breaks: [] };
}

/**
 * As `saveParts`, of a drawing that isn't held: null where all of it has to be written. What was deleted earlier isn't to be
 * found in a copy or a new file, unless `holdsDeleted` says that nobody could take it out.
 */
export async function rangedParts(picture: SavePicture, mode: WrittenMarkups = false): Promise<SaveParts | null> {
  const { drawing, bytes: file } = picture;
  if (file instanceof Uint8Array || drawing.lock) return null;
  const update = await rangedUpdate(file, writtenOf(picture, mode), drawing);
  if (!update) return null;
  const written = file instanceof Blob ? new Blob([file, update as BlobPart]) : withAppendedBytes(file, update);
  if (typeof mode !== "string") return { parts: [await asBlob(written)], breaks: [] };
  const { withoutRemains } = await import("@quorvel/annotations/pdf/writing/withoutRemains");
  const cleared = await withoutRemains(written);
  if (!cleared && canBeHeld(file)) return null;
  return { parts: [await asBlob(cleared ?? written)], breaks: [], holdsDeleted: !cleared };
}

/** Made of a few parts of the file, or else, where memory allows, of all of it. */
export async function rangedUpdate(
  file: BlobLike,
  { markups, options }: Written,
  drawing: Drawing,
): Promise<Uint8Array | null> {
  const found = await markupUpdateByRange(file, markups, options);
  const update =
    found?.update ?? (canBeHeld(file) ? await markupsAsUpdate(await wholeBytes(file), markups, options) : null);
  const isChanged = update !== null && (update.length > 0 || file.size !== (drawing.seen?.size ?? file.size));
  return isChanged ? updateWithTrueClaims(file, update, drawing) : update;
}
