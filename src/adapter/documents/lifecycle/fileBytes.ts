import { canBeHeld, readFileBytes } from "@app/state/app-store/fileReading";
import type { Drawing } from "@app/state/drawing/drawing";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { newestWholeState, withLostEnd, withoutLostPages } from "@quorvel/pdf/files/lostEnd";
import { withOwnPages } from "@quorvel/pdf/files/ownPages";
import { hasClearPages, withRightIndex } from "@quorvel/pdf/files/rightIndex";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import type { RendererLibrary } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { openProtectedBytes } from "../protectedOpening";
import { isSignedFileBytes } from "../saving/signedOriginals";
import { damagedText } from "./shownFile";

/** The page answers while a file with very many objects is looked through. */
const SLICE_MS = 12;

export interface ReadableBytes extends Pick<Drawing, "lock" | "disk"> {
  /** Unlocked and mended. */
  readonly bytes: Uint8Array;
  /** Nobody opens the file without a password or a certificate. */
  readonly hasPassword: boolean;
  /** The end of the file is missing, as after a download that broke off. */
  readonly isCutOff: boolean;
  /** Only what the renderer shows is left of the file. */
  readonly isRebuilt: boolean;
}

/** The file's protection isn't known here. */
export class UnknownProtectionError extends Error {}

/** Makes a file's bytes ready to be shown: without their protection, and mended where that is possible. */
export async function readableBytes(
  given: Uint8Array,
  name: string,
  signal?: AbortSignal,
  { library, passwordTries }: { library?: RendererLibrary; passwordTries?: number } = {},
): Promise<ReadableBytes> {
  if (given.length === 0) throw new Error(`${name} could not be opened: the file is empty.`);
  const whole = newestWholeState(given);
  const pause = pauseEvery(SLICE_MS);
  const objects = PdfObjects.open(whole);
  await pause();
  if (!objects.trailer) throw new Error(damagedText(name)); // the renderer would look through it for minutes
  const ended = withLostEnd(whole, objects);
  const unlocked = objects.encrypted ? await openProtectedBytes(ended, name, signal, passwordTries) : null;
  signal?.throwIfAborted();
  if (objects.encrypted && !unlocked) {
    const handler = objects.securityHandler?.filter ?? "unknown";
    throw new UnknownProtectionError(`${name} can't be opened: the file uses the ${handler} security handler.`);
  }
  const plain = unlocked?.bytes ?? ended;
  const found = plain === whole ? objects : PdfObjects.open(plain);
  const indexed = withRightIndex(plain, found);
  await pause();
  const mended = withoutLostPages(indexed, indexed === plain ? found : PdfObjects.open(indexed));
  await pause();
  const isClear = mended === plain && (await hasClearPages(found, pause));
  // Only damaged files need the object library before their first picture.
  const form = isClear
    ? { bytes: plain, isRebuilt: false }
    : await (await import("./damagedFile")).savableForm(plain, mended, library);
  if (!form) throw new Error(damagedText(name));
  signal?.throwIfAborted();
  const { isRebuilt } = form;
  const own = withOwnPages(form.bytes, form.bytes === plain ? found : PdfObjects.open(form.bytes));
  // What was signed has to stay as it is.
  const bytes = own !== form.bytes && isSignedFileBytes(form.bytes) ? form.bytes : own;
  const isMended = ended !== whole || bytes !== plain;
  return {
    bytes,
    lock: unlocked?.lock ?? null,
    hasPassword: unlocked?.hasPassword ?? false,
    disk: isMended ? null : { bytes: whole, plain, from: bytes },
    isCutOff: ended !== whole || !given.subarray(whole.length).every(isWhitespace),
    isRebuilt,
  };
}

/** What people have to know of a damaged file before they use it; null for others. */
export function lossText(name: string, { isCutOff, isRebuilt }: ReadableBytes): string | null {
  if (isCutOff) return `The end of ${name} is missing. Sheets may be lost or incomplete.`;
  return isRebuilt ? `${name} is damaged. What its sheets show is kept, but layers may be lost.` : null;
}

export async function wholeBytes(file: BlobLike): Promise<Uint8Array> {
  if (!canBeHeld(file)) throw new Error("it is too large to be read whole");
  return readFileBytes(file);
}
