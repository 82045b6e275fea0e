/*
 * Makes the PDF bytes that go out for signing, either from the drawing in front or from a row of
 * the list, and reads the page geometry of such bytes. For the drawing in front, the checks and
 * questions come first and the bytes are written after them. Because another drawing can come to
 * the front during those waits, the front drawing is compared again before its bytes are used. A
 * person who declines gets null back, while failures are thrown with text meant for the panel.
 */
import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { allMarkupsHidden, hideModeOfView } from "@app/drawings/exporting/hiddenMarkups";
import { copyOfOpenPdf, hiddenPdfLayers } from "@app/drawings/exporting/pdfCopies";
import { bytesWithoutHidden } from "@app/drawings/exporting/presentFiles";
import { signatureBreakWarning } from "@app/drawings/exporting/signatureWarning";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import type { SaveReport } from "@app/state/engine-access/operations/saving";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { askInForm, type DrawingCopy, type FileRow } from "./requestForm";

const PROTECTED =
  "This drawing is protected, so it cannot be sent for signing as it is. To send it: remove its protection with its " +
  "permissions password (Insert, Document tools, Remove protection), open the unprotected copy, then send. Nothing was sent.";
const SIGNED =
  "Send a signed drawing? This file is signed, so the copy keeps its signed part as it is; a hidden markup inside that " +
  "part can still be read there.";
const LAYERS_SHOW = " Layers that are hidden in the Layers panel will be visible in it.";
const GONE = "Another drawing was opened, so nothing was sent";

/** The drawing in front with its markups, but for the hidden ones. Null when the person would rather not send it. */
export async function copyOfFront(): Promise<DrawingCopy | null> {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("Open a drawing first");
  if (sessionRefuses("saveCopy", drawing)) return null;
  if (drawing.lock) throw new Error(PROTECTED);
  const isSigned = await openDocumentIsSigned();
  const warning = hiddenPdfLayers().size > 0 ? `${SIGNED}${LAYERS_SHOW}` : SIGNED;
  if (isSigned && !(await askInForm(warning, "Send"))) return null;
  // The checks and the answer above were about this drawing, so another one that came to the front
  // meanwhile must not be sent on the strength of them.
  if (frontDrawing() !== drawing) throw new Error(GONE);

  // Held from before the copy is written and compared by identity afterwards: a page list replaced
  // in the meantime stops the sending, because fields are matched to pages through these ids.
  const { pageIds } = drawing;
  const { breaks, holdsDeleted, ...copy } = await copyAsShown(drawing, isSigned).catch((cause: unknown) => {
    throw new Error(frontDrawing() === drawing ? "The drawing could not be saved" : GONE, { cause });
  });
  if (holdsDeleted) await (await import("@app/drawings/exporting/hiddenInFile")).askAboutRemains(drawing.name, "Share");
  if (frontDrawing() !== drawing || drawing.pageIds !== pageIds) throw new Error(GONE);
  // An unsigned drawing comes back with no breaks, so this second question can only come up for a
  // signed one.
  const isWanted = breaks.length === 0 || (await askInForm(`${signatureBreakWarning(breaks)} Send anyway?`, "Send"));
  return isWanted ? { drawingId: drawing.id, name: drawing.name, pageIds, ...copy } : null;
}

type ShownCopy = Pick<DrawingCopy, "bytes" | "left" | "hiddenLayers"> & Pick<SaveReport, "breaks" | "holdsDeleted">;

async function copyAsShown(drawing: Drawing, isSigned: boolean): Promise<ShownCopy> {
  if (!isSigned) {
    const hiddenLayers = hiddenPdfLayers().size;
    return { ...(await copyOfOpenPdf({ drawing })), hiddenLayers, breaks: [] };
  }
  // Writing which layers show would break the signatures.
  const adapter = engineFor(drawing);
  await adapter.settleBackgroundWork("reading"); // the file's own markups can be hidden, too
  const left = adapter.hiddenMarkupCount(allMarkupsHidden());
  // Zero however many layers are hidden: they show in this copy, as the person was warned, so none
  // comes along unseen.
  return { ...(await adapter.savePdfReport({ hideMarkups: hideModeOfView() })), left, hiddenLayers: 0 };
}

/**
 * A File goes through bytesWithoutHidden at the moment it is needed. A DrawingCopy was dealt with
 * when copyOfFront made it, so its bytes are used as they were stored.
 */
export async function bytesOfFile({ source }: FileRow): Promise<Uint8Array> {
  return source instanceof File ? bytesWithoutHidden(source) : source.bytes;
}

export async function copySheets(bytes: Uint8Array): Promise<readonly PageGeometry[]> {
  const { readPageInfo } = await import("@quorvel/editing/pages/sequence/pageGeometry");
  try {
    const pages = await readPageInfo(bytes);
    return pages.map(({ index, mediaBox, ...page }) => makePageGeometry(index, mediaBox, page));
  } catch (error) {
    // Only the code "encrypted" leads to the advice on removing protection. Anything else, such as
    // plain text in a file named .pdf, is reported as unreadable.
    const isProtected = (error as { readonly code?: unknown }).code === "encrypted";
    throw new Error(isProtected ? PROTECTED : "That file could not be read as a PDF.", { cause: error });
  }
}
