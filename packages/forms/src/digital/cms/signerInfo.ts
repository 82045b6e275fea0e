import type { Algorithm, DerNode } from "../asn1/derReader";
import type { CertificateName, ParsedCertificate } from "../certificates/certificate";
import type { SignatureVerdict } from "../keys/provider/verifySignature";

/** Which certificate a signer names as its own. Serial numbers and key identifiers are hexadecimal. */
export type SignerId =
  { readonly subjectKeyId: string } | { readonly issuer: CertificateName; readonly serial: string };

/** Values of attributes by the attribute's object identifier; see `CMS`. */
export type CmsAttributes = ReadonlyMap<string, readonly DerNode[]>;

export interface SignerInfo {
  readonly sid: SignerId;
  readonly digestAlgorithm: Algorithm;
  /** What the signature covers: the signed attributes as a SET. Null when there are none. */
  readonly signedAttrsDer: Uint8Array | null;
  readonly signedAttrs: CmsAttributes;
  readonly signatureAlgorithm: Algorithm;
  readonly signature: Uint8Array;
  readonly unsignedAttrs: CmsAttributes;
}

export interface SignedData {
  readonly eContentType: string;
  /** Null for a detached signature. */
  readonly eContent: Uint8Array | null;
  /** Those that can be read. */
  readonly certificates: readonly ParsedCertificate[];
  /** DER revocation lists, not read yet. */
  readonly crls: readonly Uint8Array[];
  readonly signers: readonly SignerInfo[];
}

export interface SignerCheck {
  readonly certificate: ParsedCertificate | null;
  /** Null for a digest that can't be computed here. */
  readonly digest: string | null;
  readonly digestOid: string;
  /** Whether the content is the one that was signed. */
  readonly digestMatches: boolean;
  readonly signature: SignatureVerdict;
}
