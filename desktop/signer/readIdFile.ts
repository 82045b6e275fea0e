import { holderName } from "@quorvel/forms/digital/certificates/certificateNames";
import { readPkcs12 } from "@quorvel/forms/digital/keys/pkcs12/readPkcs12";

/** What a digital ID file holds, certificates as DER. */
export interface IdFileContents {
  /** A DER PrivateKeyInfo, for whoever asked to overwrite. */
  readonly privateKey: Uint8Array;
  readonly certificate: Uint8Array;
  readonly chain: readonly Uint8Array[];
  readonly subject: string;
  readonly issuer: string;
  readonly notBefore: number;
  readonly notAfter: number;
}

/** Opens a PKCS#12 file; fails with a `Pkcs12Error`. */
export async function readIdFile(bytes: Uint8Array, password: string): Promise<IdFileContents> {
  const { privateKey, certificate, chain } = await readPkcs12(bytes, password);
  const { der, subject, issuer, notBefore, notAfter } = certificate;
  return {
    privateKey,
    certificate: der,
    chain: chain.map((issuing) => issuing.der),
    subject: holderName(subject),
    issuer: holderName(issuer),
    notBefore,
    notAfter,
  };
}
