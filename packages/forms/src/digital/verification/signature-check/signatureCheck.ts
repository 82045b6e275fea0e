import type { ReadDrawn } from "@quorvel/pdf/objects/drawnObjects";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { ChainResult, ParsedCertificate, RevocationFetch } from "../../certificates/certificate";
import type { TrustStore } from "../../certificates/trustStore";
import type { RevocationSource } from "../../revocation/checkRevocation";
import type { TimestampCheck } from "../../time-stamps/checkTimestampToken";
import type { TellShare } from "../revisions/revisionValues";
import type {
  DocMdpLevel,
  FieldLock,
  ObjectChange,
  PermissionRating,
  SignatureRect,
  UnsignedField,
} from "../revisions/signaturesAndChanges";

/** Whose clock told a time: a time stamp authority's, the signer's computer's (in the signature or in the file), or ours. */
export type TimeSource = "timestamp" | "signer" | "file" | "now";

/** Whether the certificates of a path were revoked. */
export interface PathRevocation {
  readonly state: "good" | "revoked" | "unknown";
  /** In milliseconds, like all times here. */
  readonly revokedAt?: number;
  readonly source?: RevocationSource;
  readonly method?: "ocsp" | "crl";
  /** Sentences that say why answers that were found could not be used. */
  readonly rejected?: readonly string[];
  /** A certificate was revoked after the time that the path was judged at. */
  readonly isRevokedSince?: true;
}

/** All that is known of one signature. */
export interface SignatureCheck {
  /** The full name of its field; "" when the file reads two ways. */
  readonly field: string;
  /** Counted from 0. */
  readonly page: number | null;
  readonly rect: SignatureRect | null;
  readonly invisible: boolean;
  readonly kind: "signature" | "certification" | "timestamp";
  readonly reason: string | null;
  readonly location: string | null;
  readonly contactInfo: string | null;
  readonly subFilter: string | null;
  readonly docMdp: DocMdpLevel | null;
  readonly lock: FieldLock | null;
  /** Its place among the signatures, counted from 1. */
  readonly revision: number;
  /** The object number of the signature dictionary. */
  readonly sigObject: number | null;
  /** The verdict on all of it. */
  readonly badge: "valid" | "unknown" | "invalid";
  readonly signer: string | null;
  /** The signer's, or the time stamp authority's. */
  readonly certificate: ParsedCertificate | null;
  /** Whether the signature could be read at all. */
  readonly document: "ok" | "cannot-verify" | "bad-byte-range" | "damaged-signature";
  /** Whether the signed bytes are unchanged; "weak" for those that only SHA-1 vouches for. */
  readonly digest: "valid" | "weak" | "invalid" | "unsupported";
  readonly digestAlgorithm: string | null;
  readonly signatureAlgorithm: string | null;
  readonly trust: "trusted" | "untrusted" | "broken";
  readonly chain: ChainResult | null;
  /** A sentence for each problem of the path. */
  readonly chainProblems: readonly string[];
  /** The time that path and revocation were judged at. */
  readonly trustTime: number;
  readonly trustTimeSource: TimeSource;
  readonly signingTime: number | null;
  readonly signingTimeSource: Exclude<TimeSource, "now"> | null;
  /** The signature's time stamp, or the time stamp that the signature itself is. */
  readonly timestamp: TimestampCheck | null;
  /** Whether the time stamp is sound and its authority one that the person trusts. */
  readonly isTimeTrusted: boolean;
  /** Nothing was added to the file after it. */
  readonly coversWholeFile: boolean;
  readonly permission: PermissionRating;
  readonly changes: readonly ObjectChange[];
  readonly revocation: PathRevocation;
  /** Whether the file itself holds all that shows that no certificate of the path was revoked. */
  readonly ltv: boolean;
}

export interface SignatureCheckOptions {
  readonly trust: TrustStore;
  /** Reads the file as the program does that draws its sheets. */
  readonly readDrawn: ReadDrawn;
  /** What the sheets on the screen are drawn from, where it is another state of the file, and plain. */
  readonly shown?: Uint8Array;
  /** Of an encrypted file. */
  readonly lock?: DocumentSecurity;
  /** A plain copy of an encrypted file, where there is no `lock`. */
  readonly plain?: Uint8Array;
  /** Present only when the person allows that servers are asked. */
  readonly fetchRevocation?: RevocationFetch;
  readonly onProgress?: TellShare;
}

export interface SignatureChecks {
  readonly signatures: readonly SignatureCheck[];
  readonly unsigned: readonly UnsignedField[];
}
