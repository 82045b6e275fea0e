/*
 * Makes a test certificate with its key, packs both into a PKCS#12 file under the password, and
 * returns the file with a summary to show. The key is wiped once the awaited writing is done.
 */
import { holderName } from "../../certificates/certificateNames";
import { type CertificateSummary, summariseCertificate } from "./certificateSummary";
import { makeTestCertificate } from "./makeTestCertificate";
import { writePkcs12 } from "./writePkcs12";

/** A digital ID for trying signatures, as a PKCS#12 file. */
export async function makeTestId(
  name: string,
  password: string,
): Promise<{ readonly p12: Uint8Array; readonly info: CertificateSummary }> {
  const { certificate, privateKey } = await makeTestCertificate({ name });
  // The summary uses `holderName` too, so both show the same name.
  const friendlyName = holderName(certificate.subject);
  const p12 = await writePkcs12({ privateKey, certificate, password, friendlyName });
  privateKey.fill(0);
  return { p12, info: summariseCertificate(certificate) };
}
