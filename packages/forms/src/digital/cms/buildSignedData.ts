import { w } from "../asn1/derWriter";
import type { ParsedCertificate } from "../certificates/certificate";
import { serialNumber } from "../certificates/parseCertificate";
import { digestAlgorithm } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import type { CmsSigner } from "../keys/provider/signingKeys";
import { CMS } from "./identifiers";

export interface SignedDataParts {
  readonly certificate: ParsedCertificate;
  readonly chain: readonly ParsedCertificate[];
  readonly signer: CmsSigner;
  /** Of the bytes to be signed, under the signer's digest. */
  readonly contentDigest: Uint8Array;
  /** In milliseconds; null leaves the attribute out. */
  readonly signingTime: number | null;
  /** Gets a DER time stamp token over the signature. */
  readonly timestamp?: (signature: Uint8Array) => Promise<Uint8Array>;
  /** The DER value of the revocation archive attribute. */
  readonly revocationArchive?: Uint8Array;
}

/** Signs, and gives the DER ContentInfo of a detached signature. */
export async function buildSignedData(parts: SignedDataParts): Promise<Uint8Array> {
  const { certificate, chain, signer, timestamp } = parts;
  const attributes = await signedAttributes(parts);
  const signature = await signer.sign(w.set(...attributes));
  const unsigned = timestamp ? [w.implicitSet(1, attribute(CMS.timestampToken, await timestamp(signature)))] : [];
  const signerInfo = w.seq(
    w.int(1),
    w.seq(certificate.issuer.der, serialNumber(certificate)),
    digestAlgorithm(signer.digest),
    w.implicitSet(0, ...attributes),
    signer.signatureAlgorithm,
    w.octets(signature),
    ...unsigned,
  );
  const signedData = w.seq(
    w.int(1),
    w.set(digestAlgorithm(signer.digest)),
    w.seq(w.oid(CMS.data)),
    w.implicitSet(0, ...[certificate, ...chain].map(({ der }) => der)),
    w.set(signerInfo),
  );
  return w.seq(w.oid(CMS.signedData), w.explicit(0, signedData));
}

async function signedAttributes(parts: SignedDataParts): Promise<Uint8Array[]> {
  const { certificate, contentDigest, signingTime, revocationArchive } = parts;
  // The identifier of a certificate: its digest alone, since SHA-256 is what readers expect.
  const certificateId = w.seq(w.octets(await digest("SHA-256", certificate.der)));
  const attributes = [
    attribute(CMS.contentType, w.oid(CMS.data)),
    attribute(CMS.messageDigest, w.octets(contentDigest)),
    attribute(CMS.signingCertificateV2, w.seq(w.seq(certificateId))),
  ];
  if (signingTime !== null) attributes.push(attribute(CMS.signingTime, w.time(signingTime)));
  if (revocationArchive) attributes.push(attribute(CMS.revocationArchive, revocationArchive));
  return attributes;
}

function attribute(oid: string, value: Uint8Array): Uint8Array {
  return w.seq(w.oid(oid), w.set(value));
}
