import { openDocumentIsSigned } from "@app/commands/document-tools/commands/changeDrawing";
import { allMarkupsHidden, hideModeOfView } from "@app/drawings/exporting/hiddenMarkups";
import { presentBytes } from "@app/drawings/exporting/presentFiles";
import { signatureBreakWarning } from "@app/drawings/exporting/signatureWarning";
import { frontDrawing } from "@app/state/drawing/front";
import { currentAdapter, engineFor } from "@app/state/engine-access/adapterAccess";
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
const GONE = "Another drawing was opened, so nothing was sent";

/** The drawing in front with its markups, but for the hidden ones. Null when the person would rather not send it. */
export async function copyOfFront(): Promise<DrawingCopy | null> {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("Open a drawing first");
  if (sessionRefuses("saveCopy", drawing)) return null;
  if (drawing.lock || currentAdapter().protection()) throw new Error(PROTECTED);
  if ((await openDocumentIsSigned()) && !(await askInForm(SIGNED, "Send"))) return null;
  if (frontDrawing() !== drawing) throw new Error(GONE);

  const adapter = engineFor(drawing);
  const left = adapter.hiddenMarkupCount(allMarkupsHidden());
  const { pageIds } = drawing;
  const { bytes, breaks } = await adapter.savePdfReport({ hideMarkups: hideModeOfView() }).catch((cause: unknown) => {
    throw new Error("The drawing could not be saved", { cause });
  });
  if (frontDrawing() !== drawing || drawing.pageIds !== pageIds) throw new Error(GONE);
  const isWanted = breaks.length === 0 || (await askInForm(`${signatureBreakWarning(breaks)} Send anyway?`, "Send"));
  return isWanted ? { drawingId: drawing.id, name: drawing.name, pageIds, bytes, left } : null;
}

export async function bytesOfFile({ name, source }: FileRow): Promise<Uint8Array> {
  if (!(source instanceof File)) return source.bytes;
  return presentBytes(source).catch((cause: unknown) => {
    throw new Error(`${name} could not be read`, { cause });
  });
}

export async function copySheets(bytes: Uint8Array): Promise<readonly PageGeometry[]> {
  const { readPageInfo } = await import("@quorvel/editing/pages/sequence/pageGeometry");
  try {
    const pages = await readPageInfo(bytes);
    return pages.map(({ index, mediaBox, cropBox, rotation }) =>
      makePageGeometry(index, mediaBox, { cropBox, rotation }),
    );
  } catch (error) {
    const isProtected = (error as { readonly code?: unknown }).code === "encrypted";
    throw new Error(isProtected ? PROTECTED : "That file could not be read as a PDF.", { cause: error });
  }
}
