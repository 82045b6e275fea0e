import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";
import { relayRevocationFetch } from "@quorvel/forms/digital/signing/page-worker/relayFetches";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { scanPdfSignatures } from "@quorvel/forms/digital/verification/revisions/scanSignatures";
import { checkSeals } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import { checkSignatures } from "@quorvel/forms/digital/verification/signature-check/checkSignatures";
import type { ReadDrawn } from "@quorvel/pdf/objects/drawnObjects";
import { DocumentSecurity, type SentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { decryptWithHandler } from "@quorvel/pdf/security/document-security/unlocking";
import type { SignaturesState } from "./signaturesState";
import { readStampedRecords } from "./stampedRecords";

export interface FileToCheck {
  /** As it stands on the disk. */
  readonly bytes: Uint8Array;
  /** What the sheets on the screen are drawn from, where it is another state of a plain file. */
  readonly shown?: Uint8Array;
  /** The lock of an encrypted file, and its plain copy where there is one already. */
  readonly security?: SentSecurity;
  readonly plain?: Uint8Array;
  /** As `TrustStore.toJSON` gives it. */
  readonly trust: readonly string[];
  /** Null unless issuers may be asked about revocation; else the address that passes such requests on. */
  readonly relay: string | null;
}

export type FoundSignatures = Partial<Pick<SignaturesState, "signatures" | "seals" | "unsigned" | "stamped">>;

/** All that is known of a file's signatures. It needs no page. */
export async function lookAtSignatures(
  file: FileToCheck,
  readDrawn: ReadDrawn,
  onProgress?: (share: number) => void,
): Promise<FoundSignatures> {
  const { bytes, shown, security, relay } = file;
  const lock = security && DocumentSecurity.received(security);
  const plain = file.plain ?? (lock && decryptWithHandler(bytes, lock)) ?? bytes;
  const stamped = await readStampedRecords(plain).catch(() => []);
  // Another program may have packed the signatures away, where only reading the file's objects finds them.
  if (!looksSigned(bytes)) {
    const scan = await scanPdfSignatures(plain).catch(() => ({ signatures: [], unsigned: [] }));
    if (scan.signatures.length === 0) {
      return { stamped, unsigned: scan.unsigned, seals: await checkSeals(plain, []).catch(() => []) };
    }
  }
  const { signatures, unsigned } = await checkSignatures(bytes, {
    trust: TrustStore.fromJSON(file.trust),
    onProgress,
    readDrawn,
    shown,
    ...(lock && { lock }),
    ...(relay !== null && { fetchRevocation: relayRevocationFetch(relay) }),
  });
  return { stamped, signatures, unsigned, seals: await checkSeals(plain, signatures).catch(() => []) };
}
