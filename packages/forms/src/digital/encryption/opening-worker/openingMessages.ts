import type { SentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { OpeningId } from "../envelopes/openEnvelopes";

/** What opens an encrypted file: a password, a digital ID, or what somebody took out of its envelope. */
export type FileKey =
  | { readonly kind: "password"; readonly password: string }
  | { readonly kind: "id"; readonly id: OpeningId }
  | { readonly kind: "seed"; readonly seed: Uint8Array; readonly permissions: number };

export interface OpeningRequest {
  readonly bytes: Uint8Array;
  readonly key: FileKey;
}

export type OpeningReply =
  | { readonly status: "unlocked"; readonly bytes: Uint8Array; readonly lock: SentSecurity }
  | { readonly status: "unsupported"; readonly reason: string }
  | { readonly status: "plain" | "password" | "not-recipient" }
  | { readonly status: "failed"; readonly error: string };
