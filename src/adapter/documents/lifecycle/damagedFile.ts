import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { markupsAsUpdate } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { joinBytes } from "@quorvel/core/bytes";
import { withoutLostPages } from "@quorvel/pdf/files/lostEnd";
import { hasPages } from "@quorvel/pdf/files/lostPageTree";
import { withClearObjects } from "@quorvel/pdf/files/rightIndex";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { type FoundPage, type FoundPages, pagesFound, writtenByRenderer } from "@quorvel/viewer/document/foundPages";
import type { RendererLibrary } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { isSignedFileBytes } from "../saving/signedOriginals";

const TRIAL_KIND = "Square";
/** Of its operations, a page that was saved still has at least so many. */
const LEAST_SHARE = 0.9;
/** After this time no other form is tried: the person waits. What isn't tried may lose work, so a busy machine gets long enough. */
const MOST_MS = 20_000;

export interface SavableForm {
  readonly bytes: Uint8Array;
  /** Only what the renderer shows is left of the file. */
  readonly isRebuilt: boolean;
}

/**
 * Damaged files can be read in more ways than one. What we save would then be missing for other programs, or take away what
 * they show. So a save is tried before a damaged file is shown: this gives the first form of it in which the renderer finds
 * the new markups beside all that was there before. Where none is like that, it gives the mended one. Null for a file
 * without pages: the renderer takes anything for an empty one.
 */
export async function savableForm(
  stored: Uint8Array,
  mended: Uint8Array,
  library?: RendererLibrary,
): Promise<SavableForm | null> {
  const started = performance.now();
  const before = await pagesFound(stored, library);
  if (!before) return { bytes: mended, isRebuilt: false };
  const filled = before.filter((page) => page && page.kinds.length + (page.operations ?? 1) > 0);
  const isRead = hasPages(PdfObjects.open(mended));
  if (filled.length === 0 && !isRead) return null;
  const keepsAll = async (form: () => Uint8Array | null | Promise<Uint8Array | null>, wanted = before) => {
    if (performance.now() - started > MOST_MS) return null;
    try {
      const bytes = await form();
      return bytes && (await keepsSaves(bytes, wanted, library)) ? bytes : null;
    } catch {
      return null; // no markups can be written into it
    }
  };
  const whole = isRead
    ? ((await keepsAll(() => mended)) ??
      (await keepsAll(() => clearForm(mended))) ??
      (await keepsAll(() => stored)) ??
      // The renderer makes up an empty page in place of one that it can't find.
      (filled.length < before.length ? await keepsAll(() => clearForm(mended), filled) : null))
    : null; // nothing could be written into it
  // A rebuilt file has lost its signatures.
  const rebuilt = whole || isSignedFileBytes(stored) ? null : await keepsAll(() => writtenByRenderer(stored, library));
  // What the renderer refuses isn't shown as empty sheets, nor less than it finds.
  const showsAll = !whole && !rebuilt && before.some(isReadable) && (await showsAsMuch(mended, before, library));
  const bytes = whole ?? rebuilt ?? (showsAll ? mended : stored);
  return { bytes, isRebuilt: rebuilt !== null };
}

function clearForm(bytes: Uint8Array): Uint8Array {
  const clear = withClearObjects(bytes, PdfObjects.open(bytes));
  return withoutLostPages(clear, PdfObjects.open(clear));
}

async function keepsSaves(bytes: Uint8Array, before: FoundPages, library?: RendererLibrary): Promise<boolean> {
  const pages = (await pagesFound(bytes, library)) ?? [];
  if (!pages.some(isReadable) || !holdsPages(pages, before)) return false;
  // One by one: a save mends the page that it writes, and what is wrong with another one can hide the markups of all.
  for (const page of new Set([pages.findLastIndex(isReadable), pages.findIndex(isReadable)])) {
    const after = (await pagesFound(await savedOn(bytes, page), library)) ?? [];
    const [now, former] = [after[page], pages[page]!];
    const isKept = now && holdsAll(now.kinds, [...former.kinds, TRIAL_KIND]) && drawsAll(now, former);
    if (!isKept || !holdsPages(after, before)) return false;
  }
  return true;
}

async function savedOn(bytes: Uint8Array, page: number): Promise<Uint8Array> {
  const box = { x1: 10, y1: 10, x2: 20, y2: 20 };
  const markups = [createAnnotation("square", { id: "trial", page, box, rotation: 0 })];
  const options = { fonts: null, heldIds: new Set<string>() };
  const update = await markupsAsUpdate(bytes, markups, options);
  return update ? joinBytes([bytes, update]) : pdfWithMarkups(bytes, markups, options);
}

async function showsAsMuch(bytes: Uint8Array, before: FoundPages, library?: RendererLibrary): Promise<boolean> {
  const pages = await pagesFound(bytes, library);
  return pages === null || holdsPages(pages, before);
}

/** Whether all that could be read is there, in its order. Pages that nobody could read may be gone, or there again. */
function holdsPages(pages: FoundPages, before: FoundPages): boolean {
  const found = pages.filter(isReadable);
  return before.filter(isReadable).every((page) => {
    // What was mended may show a newer state, but not an empty sheet.
    const at = found.findIndex((now) => holdsAll(now.kinds, page.kinds) && !(now.operations === 0 && page.operations));
    found.splice(0, at + 1);
    return at >= 0;
  });
}

/** A font that can be read now takes other steps. */
function drawsAll(now: FoundPage, before: FoundPage): boolean {
  return now.operations === null || now.operations >= LEAST_SHARE * (before.operations ?? 0);
}

const isReadable = (page: FoundPages[number]): page is FoundPage => page !== null;

function holdsAll(found: readonly string[], wanted: readonly string[]): boolean {
  const left = [...found];
  return wanted.every((kind) => {
    const at = left.indexOf(kind);
    if (at >= 0) left.splice(at, 1);
    return at >= 0;
  });
}
