import { withShownLayers } from "@app/drawings/exporting/pdfCopies";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { PdfXCheck } from "@quorvel/editing/pages/standards/pdfXChecks/checkPdfX";
import type { PdfXReport } from "@quorvel/editing/pages/standards/pdfXChecks/preflightX";
import { isInkOnly, type PdfXPart, standardName } from "@quorvel/editing/pages/standards/pdfXStandards";
import { changeDrawing, type ToolOutcome } from "../../pages/command-frame/changeDrawing";
import { recordStep } from "../action-lists/recorder";
import { inStandardsWorker } from "../standards/inStandardsWorker";
import { orCancelled } from "./archiving";
import { pressProfile } from "./pressProfile";
import { standardFonts } from "./standardFonts";

interface Converted {
  readonly ok: true;
  readonly fixed: readonly string[];
  readonly report: PdfXReport;
  /** Of the finished file, where there are rules for it. */
  readonly check?: PdfXCheck;
}

export type PdfXOutcome =
  Converted | { readonly ok: false; readonly reasons: readonly string[]; readonly report: PdfXReport };

/** Whether nothing is wrong with a converted drawing. */
export function keepsStandard({ report, check }: Pick<Converted, "report" | "check">): boolean {
  return report.clean && check?.pass !== false;
}

/** As for PDF/A: what a save writes now. */
const written = () => engineInFront().savePlainPdf({ asSaved: true });

/**
 * Makes the drawing in front a file for the press. Null when it was refused or failed, which the person is told. The report
 * is on what a save writes now: markups are written as they are, and may break the standard again. Then the file doesn't say
 * that it keeps to it.
 */
export async function pdfxOpenDrawing(
  part: PdfXPart,
  allowSigned: boolean,
  of = frontDrawing(),
  signal?: AbortSignal,
): Promise<PdfXOutcome | null> {
  const outcome = await convert(part, allowSigned, of, signal);
  if (outcome?.ok) recordStep("pdfx", { part, allowSigned });
  return outcome;
}

async function review(outcome: ToolOutcome<PdfXOutcome>, part: PdfXPart): Promise<ToolOutcome<PdfXOutcome>> {
  const { bytes, result } = outcome;
  if (!result.ok || !result.report.pass) return outcome;
  const { withoutClaims } = await import("@quorvel/editing/pages/standards/fileClaims");
  const saved = await written();
  const [report, check] = await Promise.all([
    inStandardsWorker("checkPdfX", saved, { part, fonts: await standardFonts() }),
    part === "e1" ? undefined : inStandardsWorker("checkPress", saved, { part }),
  ]);
  const reviewed = { ...result, report, ...(check && { check }) };
  return { bytes: keepsStandard(reviewed) ? bytes : await withoutClaims(bytes), result: reviewed };
}

function convert(
  part: PdfXPart,
  allowSigned: boolean,
  of: Drawing | null,
  signal?: AbortSignal,
): Promise<PdfXOutcome | null> {
  const name = standardName(part);
  return changeDrawing<PdfXOutcome | null>(
    name,
    (before) =>
      orCancelled<PdfXOutcome>(name, before, signal, async () => {
        const profile = part === "e1" ? undefined : await pressProfile();
        const options = { part, allowSigned, profile, fonts: await standardFonts() };
        const made = await inStandardsWorker("toPdfX", before, options, signal);
        if (!("bytes" in made)) return { bytes: before, result: { ok: false, ...made } };
        const { bytes, fixed, report, check } = made;
        return { bytes, result: { ok: true, fixed, report, ...(check && { check }) } };
      }),
    {
      of,
      read: async () => withShownLayers(await engineInFront().savePlainPdf()), // a press prints what the file shows
      startsAfresh: true,
      flattensLayers: isInkOnly(part),
      review: async ({ bytes, result }) => (result ? review({ bytes, result }, part) : { bytes, result }),
    },
  );
}

export async function pdfxCheckOpenDrawing(part: PdfXPart, signal?: AbortSignal): Promise<PdfXReport> {
  return inStandardsWorker("checkPdfX", await written(), { part, fonts: await standardFonts() }, signal);
}
