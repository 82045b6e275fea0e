import type { SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import type { CertificateSummary } from "../../keys/test-ids/certificateSummary";

/** What the page asks of the signing worker. The id is one of the page's, and comes back with every answer. */
export type SigningWorkerRequest = { readonly id: number } & (
  | {
      readonly op: "sign";
      readonly request: SignRequest;
      /** The address that passes requests on to servers; null when they are asked directly. */
      readonly relay: string | null;
    }
  | { readonly op: "inspect"; readonly bytes: Uint8Array; readonly password: string }
  | { readonly op: "makeTest"; readonly name: string; readonly password: string }
  /** The answer to `lock`: the encrypted file, or why there is none. */
  | { readonly op: "locked"; readonly bytes?: Uint8Array; readonly error?: string }
);

export type SigningWorkerReply = { readonly id: number } & (
  | { readonly reply: SignResult }
  | { readonly info: CertificateSummary }
  | { readonly made: { readonly p12: Uint8Array; readonly info: CertificateSummary } }
  | { readonly error: string }
  /** The signed file of an encrypted drawing, which only the page can encrypt. */
  | { readonly lock: Uint8Array }
);
