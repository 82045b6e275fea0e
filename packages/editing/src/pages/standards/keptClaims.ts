/** A file that says that it keeps to a standard says so no more once a change has broken it. */
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { preflight } from "../files/document-facts/preflight";
import { readClaims, withoutClaims } from "./fileClaims";
import { checkPdfX } from "./pdfXChecks/checkPdfX";
import { preflightX } from "./pdfXChecks/preflightX";
import { standardName } from "./pdfXStandards";

/** Whether a file keeps to all standards that it claims. Of one that isn't known here nobody can tell after a change. */
export async function keepsClaims(bytes: Uint8Array): Promise<boolean> {
  const claims = await readClaims(bytesAsBlob(bytes));
  for (const standard of claims?.standards ?? []) if (!(await keepsTo(bytes, standard))) return false;
  return true;
}

/** The very bytes of a file that is right in what it claims. `keeps` may look at it elsewhere, since that takes long. */
export async function withTrueClaims(bytes: Uint8Array, keeps = keepsClaims): Promise<Uint8Array> {
  const claims = await readClaims(bytesAsBlob(bytes));
  return !claims || (await keeps(bytes)) ? bytes : withoutClaims(bytes);
}

async function keepsTo(bytes: Uint8Array, standard: string): Promise<boolean> {
  try {
    if (standard === "PDF/A-2b") return (await preflight(bytes, "2b")).pass;
    if (standard === "PDF/A-3b") return (await preflight(bytes, "3b")).pass;
    if (standard === "PDF/E-1") return (await preflightX(bytes, "e1")).clean;
    const part = (["x1a", "x3", "x4"] as const).find((candidate) => standardName(candidate) === standard);
    return part !== undefined && (await checkPdfX(bytes, part)).pass;
  } catch {
    return false; // it is too large to be checked
  }
}
