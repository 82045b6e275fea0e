import { equalBytes } from "@quorvel/core/bytes";
import {
  child,
  DerError,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  readBitString,
  readEach,
  readIntegerHex,
  readSmallInt,
  readTime,
  TAG,
} from "../asn1/derReader";
import type { ParsedCertificate } from "./certificate";
import { readName } from "./certificateNames";
import { readExtensions } from "./extensions";

/** Reads an X.509 certificate; throws a `DerError` when it can't. The record keeps no hold on what surrounds `der`. */
export function parseCertificate(der: Uint8Array): ParsedCertificate {
  const certificate = expect(parseDer(new Uint8Array(der)), TAG.SEQUENCE, "a certificate");
  const tbs = expect(child(certificate, 0, "certificate content"), TAG.SEQUENCE, "a certificate");
  const hasVersion = isContext(tbs.children[0], 0);
  const part = (index: number, what: string) => child(tbs, hasVersion ? index : index - 1, what);
  const signatureAlgorithm = child(certificate, 1, "signature algorithm");
  // The signed one must be the one that the signature is checked by.
  if (!equalBytes(part(2, "signature algorithm").bytes, signatureAlgorithm.bytes)) {
    throw new DerError("The certificate names two signature algorithms");
  }
  const validity = expect(part(4, "validity"), TAG.SEQUENCE, "a validity");
  const spki = expect(part(6, "public key"), TAG.SEQUENCE, "a public key");
  const extensions = tbs.children.slice(hasVersion ? 7 : 6).find((node) => isContext(node, 3));
  return {
    der: certificate.bytes,
    tbs: tbs.bytes,
    version: hasVersion ? readSmallInt(child(tbs.children[0]!, 0, "version")) + 1 : 1,
    serial: readIntegerHex(part(1, "serial number")),
    issuer: readName(part(3, "issuer")),
    subject: readName(part(5, "subject")),
    notBefore: readTime(child(validity, 0, "start of validity")),
    notAfter: readTime(child(validity, 1, "end of validity")),
    spki: spki.bytes,
    keyAlgorithm: readAlgorithm(child(spki, 0, "key algorithm")),
    signatureAlgorithm: readAlgorithm(signatureAlgorithm),
    signature: readBitString(child(certificate, 2, "signature")),
    ...readExtensions(extensions && child(extensions, 0, "extensions")),
  };
}

/** The certificates among these bytes that can be read. */
export function readableCertificates(list: readonly Uint8Array[]): ParsedCertificate[] {
  return readEach(list, parseCertificate);
}

/** The serial number's encoding, as the certificate holds it: some authorities gave out negative ones. */
export function serialNumber({ tbs }: ParsedCertificate): Uint8Array {
  const [first, second] = parseDer(tbs).children;
  return isUniversal(first, TAG.INTEGER) ? first.bytes : expect(second, TAG.INTEGER, "a serial number").bytes;
}
