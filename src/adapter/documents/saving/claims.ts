/** A drawing may be saved as a file that no longer keeps to a standard which it claims: then it has to claim it no more. */
import { showRemark } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing/markupWriteOptions";
import { joinBytes } from "@quorvel/core/bytes";
import { readClaims } from "@quorvel/editing/pages/standards/fileClaims";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { stillKeepsClaims } from "../file-work/fileWork";
import { wholeBytes } from "../lifecycle/fileBytes";

/** A larger file isn't read whole for a check: after a change nobody can tell whether it is right. */
const MAX_CHECKED_BYTES = 256 * 1024 ** 2;

/** The drawings whose person knows it. */
const told = new WeakSet<ClaimedDrawing>();

type ClaimedDrawing = Pick<Drawing, "lock">;

const claiming = new WeakMap<Uint8Array, Promise<boolean>>();

/** Asked at each save, and read once. Markups that are put behind the bytes never add a claim. */
export function hasClaims(bytes: Uint8Array, reader?: RangedPdfReader | null): Promise<boolean> {
  const known = claiming.get(bytes) ?? readClaims(bytesAsBlob(bytes), reader).then((claims) => claims !== null);
  claiming.set(bytes, known);
  return known;
}

/** For markups that are written into this file: what it claims forbids some of what they may else be written with. */
export async function optionsFor(bytes: Uint8Array, options: MarkupWriteOptions): Promise<MarkupWriteOptions> {
  return (await hasClaims(bytes)) ? { ...options, hidesNothing: true } : options;
}

/** The update with what else has to go behind the changed file. */
export async function updateWithTrueClaims(
  file: BlobLike,
  update: Uint8Array,
  drawing: ClaimedDrawing,
): Promise<Uint8Array> {
  const changed = withAppendedBytes(file, update);
  const claims = await readClaims(changed);
  // All these standards forbid encryption.
  const canBeKept = !drawing.lock && changed.size <= MAX_CHECKED_BYTES;
  if (!claims || (canBeKept && (await stillKeepsClaims(await wholeBytes(changed))))) return update;
  if (!told.has(drawing)) {
    told.add(drawing);
    const standards = claims.standards.join(" and ");
    showRemark(`The saved file is no longer ${standards}: what was changed doesn't keep to its rules.`);
  }
  return joinBytes([update, await claims.withdrawal()]);
}

/** As `updateWithTrueClaims`, for a whole file. The very bytes when it may go on as it is. */
export async function fileWithTrueClaims(bytes: Uint8Array, drawing: ClaimedDrawing): Promise<Uint8Array> {
  const update = await updateWithTrueClaims(bytesAsBlob(bytes), new Uint8Array(), drawing);
  return update.length > 0 ? joinBytes([bytes, update]) : bytes;
}
