import type { PageRotation } from "../geometry/geometry";

/** Three components of one colour. */
type Components = readonly [number, number, number];

/** The picture of a visible signature: an image, the lines of a stamp, or a drawn signature. */
export type SignatureGraphic =
  | { kind: "image"; mimeType: "image/png" | "image/jpeg"; bytes: Uint8Array }
  | { kind: "text"; lines: string[]; frame: "single" | "double" | "dashed" | "none"; colour: Components }
  | { kind: "ink"; strokes: { x: number; y: number }[][]; width: number; colour: Components };

export interface SignatureAppearance {
  /** Counted from 0. */
  page: number;
  rect: readonly [number, number, number, number];
  /** The counter-clockwise turn on the page of what stands upright in it; as the page is shown without it. */
  turn?: PageRotation;
  graphic?: SignatureGraphic;
  lines?: string[];
  seal?: true;
  /** The signing time shown, in milliseconds. */
  time?: number;
}

/** Who signs: an ID file with its password, or a certificate of the computer's store. */
export type SigningIdentity =
  { kind: "pkcs12"; bytes: Uint8Array; password: string } | { kind: "store"; thumbprint: string };

/** TrueType files. */
export interface SignatureFontFiles {
  plain: Uint8Array;
  bold: Uint8Array;
}

export interface SignRequest {
  pdf: Uint8Array;
  identity: SigningIdentity;
  /** The signature field to sign; null makes a new one. */
  field: string | null;
  /** Null for an invisible signature. */
  appearance: SignatureAppearance | null;
  reason: string;
  location: string;
  /** The changes that a certification still allows; null for an approval signature. */
  certify: 1 | 2 | 3 | null;
  /** The time stamp server's address, or "". */
  timestampUrl: string;
  /** Whether validation data is added. */
  validation: boolean;
  auditPage: boolean;
  documentName: string | null;
  /** What the signature shows is written with these, and the file holds them. */
  fonts?: SignatureFontFiles;
  /** The drawing is encrypted: `pdf` is its decrypted copy, and the page encrypts the update. */
  encrypted?: true;
  /** The encrypted file as it was opened. */
  before?: Uint8Array;
}

/** A time on the audit page, and who vouches for it. Times are ISO 8601. */
export interface AuditTime {
  time: string;
  source: "computer" | "timestamp";
  url?: string;
  authority?: string;
}

/** The record of one signing. Members are written in this order; digests are hexadecimal. */
export interface AuditRecord {
  format: "quorvel-signature-audit/1";
  document: string | null;
  field: string;
  signer: string;
  certificate: {
    subject: string;
    issuer: string;
    serial: string;
    notBefore: string;
    notAfter: string;
    sha256: string;
    selfSigned: boolean;
    testCertificate: boolean;
  };
  reason: string | null;
  location: string | null;
  subFilter: "ETSI.CAdES.detached" | "adbe.pkcs7.detached";
  hashBefore: string;
  hashAfter: string;
  computerTime: string;
  timestamp: AuditTime | null;
  pageTime: AuditTime | null;
  /** The audit page's number, counted from 1. */
  auditPage: number | null;
  validationData: ValidationPlace | null;
}

/** Where validation data stands: inside the signature, or in the file's own store. */
export type ValidationPlace = "signature" | "store";

export type SignFailureCode = "key" | "password" | "file" | "timestamp" | "other";

export type SignResult =
  | {
      ok: true;
      bytes: Uint8Array;
      field: string;
      audit: AuditRecord;
      /** `missing` names the certificates that no server answered for, `revoked` those that were revoked. */
      validation: { where: ValidationPlace; missing: string[]; revoked?: string[] } | null;
    }
  | { ok: false; error: string; code: SignFailureCode };

/** Turns the signed file over the decrypted copy into the encrypted file. */
export type LockUpdate = (unsigned: Uint8Array) => Promise<Uint8Array>;

/** Of the digital IDs that are kept, by the shell as by the browser. */
export const ID_LIMITS = { maxBytes: 262_144, maxIds: 50 } as const;

/** A digital ID in the shell's list. Its private key never leaves the shell. */
export interface DigitalId {
  /** The SHA-256 fingerprint of its certificate: upper-case pairs joined by ":". */
  id: string;
  /** The SHA-1 digest of its certificate, in the form of a store thumbprint. */
  thumbprint: string;
  subject: string;
  issuer: string;
  notBefore: number;
  notAfter: number;
  /** Equal to `id`. */
  fingerprint: string;
  /** False when the ID is kept only until the application closes. */
  saved: boolean;
}

/** `persistent`: whether the computer can keep private keys safely. */
export interface DigitalIdList {
  ids: DigitalId[];
  persistent: boolean;
}

export type AddedId = { ok: true; id: DigitalId } | { ok: false; error: string };

/** What opens a file encrypted for certificates: the seed of its key and its permission word. */
export type OpenedEnvelope =
  | { ok: true; seed: Uint8Array; p: number }
  | { ok: false; reason: "input" | "recipient" | "unsupported"; message?: string };

/** A certificate of the computer's store that may sign documents. */
export interface StoreCertificate {
  thumbprint: string;
  der: Uint8Array;
  name: string;
  issuer: string;
  notAfter: number;
}
