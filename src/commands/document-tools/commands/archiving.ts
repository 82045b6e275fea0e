import { withShownLayers } from "@app/drawings/exporting/pdfCopies";
import { showToast } from "@app/state/app-store/toasts";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { PdfAPart } from "@quorvel/editing/pages/files/document-facts/checkReport";
import type { PdfAReport } from "@quorvel/editing/pages/files/document-facts/preflight";
import type { PrintReport } from "@quorvel/editing/pages/standards/printCheck/printCheck";
import { changeDrawing, type ToolOutcome } from "../../pages/command-frame/changeDrawing";
import { recordStep } from "../action-lists/recorder";
import { inStandardsWorker } from "../standards/inStandardsWorker";
import { standardFonts } from "./standardFonts";

export type PdfAOutcome =
  | { readonly ok: true; readonly fixed: readonly string[]; readonly report: PdfAReport }
  | { readonly ok: false; readonly reasons: readonly string[]; readonly report: PdfAReport };

/** What a save writes now: markups can break the rules, too, and those on hidden layers are written as hidden ones. */
const saved = () => engineInFront().savePlainPdf({ asSaved: true });

/**
 * Converts the drawing in front. Null when it was refused or failed, which the person is told. The report is on what a save
 * writes now: markups are written as they are, and hidden ones break the standard again. Then the file doesn't say that it
 * keeps to it.
 */
export async function pdfaOpenDrawing(
  part: PdfAPart,
  allowSigned: boolean,
  signal?: AbortSignal,
): Promise<PdfAOutcome | null> {
  const outcome = await convert(part, allowSigned, signal);
  if (outcome?.ok) recordStep("pdfa", { part, allowSigned });
  return outcome;
}

async function review(outcome: ToolOutcome<PdfAOutcome>, part: PdfAPart): Promise<ToolOutcome<PdfAOutcome>> {
  const { bytes, result } = outcome;
  const report = await pdfaCheckOpenDrawing(part);
  const reviewed = { ...result, report };
  if (report.pass) return { bytes, result: reviewed };
  const { withoutClaims } = await import("@quorvel/editing/pages/standards/fileClaims");
  return { bytes: await withoutClaims(bytes), result: reviewed };
}

function convert(part: PdfAPart, allowSigned: boolean, signal?: AbortSignal): Promise<PdfAOutcome | null> {
  return changeDrawing<PdfAOutcome | null>(
    "PDF/A",
    (before) =>
      orCancelled<PdfAOutcome>("PDF/A", before, signal, async () => {
        const options = { part, allowSigned, fonts: await standardFonts() };
        const made = await inStandardsWorker("toPdfA", before, options, signal);
        if (!("bytes" in made)) return { bytes: before, result: { ok: false, ...made } };
        return { bytes: made.bytes, result: { ok: true, fixed: made.fixed, report: made.report } };
      }),
    {
      read: async () => withShownLayers(await engineInFront().savePlainPdf()), // nobody can ask later which ones were meant
      startsAfresh: true,
      review: async ({ bytes, result }) => (result ? review({ bytes, result }, part) : { bytes, result }),
    },
  );
}

/** A conversion that the person stops leaves the drawing as it was. */
export async function orCancelled<Result>(
  label: string,
  before: Uint8Array,
  signal: AbortSignal | undefined,
  convert: () => Promise<ToolOutcome<Result | null>>,
): Promise<ToolOutcome<Result | null>> {
  try {
    return await convert();
  } catch (error) {
    if (!signal?.aborted) throw error;
    showToast(`${label} was cancelled. The drawing is as it was.`);
    return { bytes: before, result: null };
  }
}

export async function pdfaCheckOpenDrawing(part: PdfAPart, signal?: AbortSignal): Promise<PdfAReport> {
  return inStandardsWorker("checkPdfA", await saved(), { part, fonts: await standardFonts() }, signal);
}

export async function printCheckOfDrawing(signal?: AbortSignal): Promise<PrintReport> {
  return inStandardsWorker("checkPrint", await saved(), {}, signal);
}
