import type { PdfAPart } from "@quorvel/editing/pages/files/document-facts/checkReport";
import type { PdfAReport } from "@quorvel/editing/pages/files/document-facts/preflight";
import type { PrintReport } from "@quorvel/editing/pages/standards/printCheck/printCheck";
import { sess } from "../../pages/command-frame/drawingBytes";
import { recordStep } from "../action-lists/recorder";
import { changeDrawing, type ToolOutcome } from "./changeDrawing";
import { standardFonts } from "./standardFonts";

export type PdfAOutcome =
  | { readonly ok: true; readonly fixed: readonly string[]; readonly report: PdfAReport }
  | { readonly ok: false; readonly reasons: readonly string[]; readonly report: PdfAReport };

/** The drawing as a save would write it, since markups can break the rules, too. */
const written = () => sess().savePlainPdf();

/**
 * Converts the drawing in front. Null when it was refused or failed, which the person is told. The report is on what a save
 * writes now: markups are written as they are, and hidden ones break the standard again. Then the file doesn't say that it
 * keeps to it.
 */
export async function pdfaOpenDrawing(part: PdfAPart, allowSigned: boolean): Promise<PdfAOutcome | null> {
  const outcome = await convert(part, allowSigned);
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

function convert(part: PdfAPart, allowSigned: boolean): Promise<PdfAOutcome | null> {
  return changeDrawing<PdfAOutcome>(
    "PDF/A",
    async (before) => {
      const { PdfAError, toPdfA } = await import("@quorvel/editing/pages/standards/pdfA");
      try {
        const made = await toPdfA(before, { part, allowSigned, fonts: await standardFonts() });
        return { bytes: made.bytes, result: { ok: true, fixed: made.fixed, report: made.report } };
      } catch (error) {
        if (!(error instanceof PdfAError)) throw error;
        return { bytes: before, result: { ok: false, reasons: error.reasons, report: error.report } };
      }
    },
    { read: written, startsAfresh: true, review: (outcome) => review(outcome, part) },
  );
}

export async function pdfaCheckOpenDrawing(part: PdfAPart): Promise<PdfAReport> {
  const [{ preflight }, saved] = await Promise.all([
    import("@quorvel/editing/pages/files/document-facts/preflight"),
    written(),
  ]);
  return preflight(saved, part, { fonts: await standardFonts() });
}

export async function printCheckOfDrawing(): Promise<PrintReport> {
  const [{ printCheck }, saved] = await Promise.all([
    import("@quorvel/editing/pages/standards/printCheck/printCheck"),
    written(),
  ]);
  return printCheck(saved);
}
