import type { Drawing, FileOnDisk } from "@app/state/drawing/drawing";
import type { SignedUpdate } from "@app/state/engine-access/operations/saving";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { doFileWork } from "../file-work/fileWork";

/** Big files take a moment to look through, and they are asked for at every save. */
const answers = new WeakMap<Uint8Array, boolean>();

export function isSignedFileBytes(bytes: Uint8Array): boolean {
  const answer = answers.get(bytes) ?? looksSigned(bytes);
  answers.set(bytes, answer);
  return answer;
}

/** The file that every save of a signed drawing has to begin with. A redaction takes it away: it would keep what was blacked out. */
export function signedOriginal({ disk }: Pick<Drawing, "disk">): FileOnDisk | null {
  return disk && isSignedFileBytes(disk.plain) ? disk : null;
}

/** Plain bytes as a revision after the signed ones. */
export async function signedRevision(
  { bytes: stored, plain }: FileOnDisk,
  edited: Uint8Array,
  lock: DocumentSecurity | null,
): Promise<SignedUpdate> {
  const encrypted = lock && stored !== plain ? stored : null;
  const { bytes, signatures } = await doFileWork({ kind: "revise", original: plain, edited, encrypted }, lock);
  if (!bytes) throw new Error("Nothing was written");
  const broken = signatures.filter(({ status }) => status === "disallowed" || status === "warning");
  const unsealed = signatures.filter(({ breaksSeal }) => breaksSeal);
  return { bytes, breaks: broken.map(({ field }) => field), unsealed: unsealed.map(({ field }) => field) };
}
