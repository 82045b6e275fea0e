import { sess } from "@app/commands/pages/command-frame";
import type { PdfXCheck, PdfXReport } from "@quorvel/editing/pages/standards/pdfXChecks";
import { type PdfXPart, standardName } from "@quorvel/editing/pages/standards/pdfXStandards";
import { changeDrawing } from "./changeDrawing";
import { standardFonts } from "./standardFonts";

export type PdfXOutcome =
  | {
      readonly ok: true;
      readonly fixed: readonly string[];
      readonly report: PdfXReport;
      /** Of the finished file, where there are rules for it. */
      readonly check?: PdfXCheck;
    }
  | { readonly ok: false; readonly reasons: readonly string[]; readonly report: PdfXReport };

/** The drawing as a save would write it, since markups can break the rules, too. */
const written = () => sess().savePlainPdf();

/**
 * Makes the drawing in front a file for the press. Null when it was refused or failed, which the person is told. The report
 * is on what a save writes now: markups are written as they are, and may break the standard again.
 */
export async function pdfxOpenDrawing(part: PdfXPart, allowSigned: boolean): Promise<PdfXOutcome | null> {
  const outcome = await convert(part, allowSigned);
  return outcome?.ok ? { ...outcome, report: await pdfxCheckOpenDrawing(part).catch(() => outcome.report) } : outcome;
}

function convert(part: PdfXPart, allowSigned: boolean): Promise<PdfXOutcome | null> {
  return changeDrawing<PdfXOutcome>(
    standardName(part),
    async (before) => {
      const { PdfXError, toPdfX } = await import("@quorvel/editing/pages/standards/pdfX");
      const profile = part === "e1" ? undefined : await pressProfile();
      try {
        const made = await toPdfX(before, { part, allowSigned, profile, fonts: await standardFonts() });
        const { fixed, report, check } = made;
        return { bytes: made.bytes, result: { ok: true, fixed, report, ...(check && { check }) } };
      } catch (error) {
        if (!(error instanceof PdfXError)) throw error;
        return { bytes: before, result: { ok: false, reasons: error.reasons, report: error.report } };
      }
    },
    { read: written, startsAfresh: true },
  );
}

export async function pdfxCheckOpenDrawing(part: PdfXPart): Promise<PdfXReport> {
  const { preflightX } = await import("@quorvel/editing/pages/standards/pdfXChecks");
  return preflightX(await written(), part, await standardFonts());
}

let profile: Uint8Array | null = null;

/** The inks of the press that drawings are made for. A failure isn't kept: the next call tries again. */
async function pressProfile(): Promise<Uint8Array> {
  if (profile) return profile;
  const reply = await fetch(new URL("icc/coated-press.icc", document.baseURI)).catch(() => null);
  const bytes = reply?.ok ? await reply.arrayBuffer().catch(() => null) : null;
  if (!bytes) throw new Error("The press profile could not be read.");
  const [{ sha256 }, { PDFX_PROFILE_SHA256 }] = await Promise.all([
    import("@quorvel/pdf/security/ciphers"),
    import("@quorvel/editing/pages/standards/colour-profiles"),
  ]);
  const file = new Uint8Array(bytes);
  const digest = Array.from(sha256(file), (byte) => byte.toString(16).padStart(2, "0")).join("");
  if (digest !== PDFX_PROFILE_SHA256) throw new Error("The press profile does not match its checksum.");
  profile = file;
  return file;
}
