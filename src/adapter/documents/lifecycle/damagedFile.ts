import { createAnnotation } from "@quorvel/annotations/model/operations";
import { markupsAsUpdate, pdfWithMarkups } from "@quorvel/annotations/pdf/writing";
import { withClearObjects } from "@quorvel/pdf/files/rightIndex";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import { joinBytes } from "@quorvel/pdf/security/standard-handler/bytes";
import { type FoundPages, pagesFound, writtenByRenderer } from "@quorvel/viewer/document/foundPages";
import type { RendererLibrary } from "@quorvel/viewer/document/renderer";

const TRIAL_KIND = "Square";

/**
 * Damaged files can be read in more ways than one. What we save would then be missing for other programs, or take away what
 * they show. So a save is tried before a damaged file is shown: this gives the first form of it in which the renderer finds
 * the new markups beside all that was there before. Where none is like that, it gives the mended one.
 */
export async function savableForm(
  stored: Uint8Array,
  mended: Uint8Array,
  library?: RendererLibrary,
): Promise<Uint8Array> {
  const before = await pagesFound(stored, library);
  if (!before?.some((page) => page)) return mended; // it won't be shown either
  const forms = [
    () => mended,
    () => withClearObjects(mended, PdfObjects.open(mended)),
    () => writtenByRenderer(stored, library),
  ];
  for (const form of forms) {
    try {
      const bytes = await form();
      if (bytes && (await keepsSaves(bytes, before, library))) return bytes;
    } catch {
      // It can't be written in this form.
    }
  }
  return mended;
}

async function keepsSaves(bytes: Uint8Array, before: FoundPages, library?: RendererLibrary): Promise<boolean> {
  const drawnOn = new Set([before.findIndex((page) => page), before.findLastIndex((page) => page)]);
  const box = { x1: 10, y1: 10, x2: 20, y2: 20 };
  const markups = Array.from(drawnOn, (page) =>
    createAnnotation("square", { id: `trial-${page}`, page, box, rotation: 0 }),
  );
  const options = { fonts: null, heldIds: new Set<string>() };
  const update = await markupsAsUpdate(bytes, markups, options);
  const saved = update ? joinBytes([bytes, update]) : await pdfWithMarkups(bytes, markups, options);
  const after = await pagesFound(saved, library);
  return before.every((kinds, page) => {
    const found = after?.[page];
    if (found === undefined) return false;
    return kinds === null || holdsAll(found ?? [], drawnOn.has(page) ? [...kinds, TRIAL_KIND] : kinds);
  });
}

function holdsAll(found: readonly string[], wanted: readonly string[]): boolean {
  const left = [...found];
  return wanted.every((kind) => {
    const at = left.indexOf(kind);
    if (at >= 0) left.splice(at, 1);
    return at >= 0;
  });
}
