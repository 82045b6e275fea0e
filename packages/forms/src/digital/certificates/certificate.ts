import type { Algorithm } from "../asn1/derReader";

export interface NameAttribute {
  readonly oid: string;
  /** CN, SN, SERIALNUMBER, C, L, ST, O, OU, T, G or E; the identifier itself for all others. */
  readonly label: string;
  readonly value: string;
}

/** An X.509 name. */
export interface CertificateName {
  readonly der: Uint8Array;
  /** In stored order, the most general one first. */
  readonly attributes: readonly NameAttribute[];
}

export type KeyUsage =
  | "digitalSignature"
  | "nonRepudiation"
  | "keyEncipherment"
  | "dataEncipherment"
  | "keyAgreement"
  | "keyCertSign"
  | "crlSign"
  | "encipherOnly"
  | "decipherOnly";

export interface ParsedCertificate {
  readonly der: Uint8Array;
  /** The part that the issuer signed. */
  readonly tbs: Uint8Array;
  /** 1, 2 or 3. */
  readonly version: number;
  /** Lower-case hexadecimal without leading zeros. */
  readonly serial: string;
  readonly issuer: CertificateName;
  readonly subject: CertificateName;
  /** In milliseconds, like all times here. */
  readonly notBefore: number;
  readonly notAfter: number;
  /** The DER SubjectPublicKeyInfo. */
  readonly spki: Uint8Array;
  readonly keyAlgorithm: Algorithm;
  readonly signatureAlgorithm: Algorithm;
  readonly signature: Uint8Array;
  /** Hexadecimal; null where the extension is missing. */
  readonly subjectKeyId: string | null;
  readonly authorityKeyId: string | null;
  /** Null without basic constraints. */
  readonly isCa: boolean | null;
  /** How many further authorities may stand between this one and the certificate at the end. */
  readonly pathLength: number | null;
  readonly keyUsage: readonly KeyUsage[] | null;
  /** Object identifiers; see `PURPOSE`. */
  readonly extKeyUsage: readonly string[] | null;
  /** The critical extensions that nothing here can check. */
  readonly unknownCritical: readonly string[];
  readonly crlUrls: readonly string[];
  readonly ocspUrls: readonly string[];
  readonly caIssuerUrls: readonly string[];
  /** Its answers about revocation count without it being checked for revocation. */
  readonly ocspNoCheck: boolean;
}

/** What the first certificate of a path must be meant for. */
export type ChainPurpose = "documentSigning" | "timeStamping";

export type ChainProblemCode =
  | "key-usage"
  | "critical-extension"
  | "not-yet-valid"
  | "expired"
  | "bad-signature"
  | "unsupported"
  | "issuer-missing"
  | "not-ca"
  | "path-length"
  | "untrusted";

export interface ChainProblem {
  readonly problem: ChainProblemCode;
  readonly certificate: ParsedCertificate;
}

export interface ChainResult {
  /** From the certificate that was asked about upwards, each followed by its issuer. */
  readonly path: readonly ParsedCertificate[];
  /** It ends at a trusted certificate and there are no problems. */
  readonly trusted: boolean;
  readonly problems: readonly ChainProblem[];
  /** The trusted certificate at the end of the path. */
  readonly anchor: ParsedCertificate | null;
}

/** Asks a server about revocation, or for an issuer's certificate. Null when there is no usable answer. */
export type RevocationFetch = (request: {
  readonly url: string;
  readonly kind: "ocsp" | "crl" | "cert";
  /** The request of kind "ocsp". */
  readonly body?: Uint8Array;
}) => Promise<Uint8Array | null>;
