import { hexToBytes } from "@noble/hashes/utils.js";
import { equalBytes } from "@quorvel/core/bytes";
import { type DerNode, isContext, isUniversal, parseDer, readBitString, TAG } from "../asn1/derReader";
import type { ParsedCertificate } from "../certificates/certificate";
import { parseCertificate, serialNumber } from "../certificates/parseCertificate";
import { digest } from "../keys/provider/digests";

/** Who a digital ID is as a recipient. The issuer and the serial number are whole DER encodings. */
export interface RecipientIdentity {
  readonly issuer: Uint8Array;
  readonly serial: Uint8Array;
  readonly keyIds: readonly Uint8Array[];
}

/** A recipient as a file names it. One that is named by its key identifier has an empty issuer and serial number. */
export interface ListedRecipient {
  readonly issuer: Uint8Array;
  readonly serial: Uint8Array;
  readonly keyId?: Uint8Array;
}

const MAX_KEY_ID_BYTES = 64;
const NOTHING = new Uint8Array();

/** The identifiers by which a certificate's key may be named. */
async function certificateKeyIds({ subjectKeyId, spki }: ParsedCertificate): Promise<Uint8Array[]> {
  if (subjectKeyId !== null) return [hexToBytes(subjectKeyId)];
  return [await digest("SHA-1", readBitString(parseDer(spki).children[1]!))];
}

export async function identityOf(certificate: ParsedCertificate): Promise<RecipientIdentity> {
  const keyIds = await certificateKeyIds(certificate);
  return { issuer: certificate.issuer.der, serial: serialNumber(certificate), keyIds };
}

/** The identity behind a DER certificate; null for one that can't be read. */
export async function recipientKeyOf(certificate: Uint8Array): Promise<RecipientIdentity | null> {
  try {
    return await identityOf(parseCertificate(certificate));
  } catch {
    return null;
  }
}

/** Reads how a message names a certificate: by issuer and serial number, or by a key identifier under [0]. */
export function readRecipientId(node: DerNode | undefined): ListedRecipient | null {
  if (isContext(node, 0)) {
    const inner = node.children[0];
    const keyId = node.constructed ? (isUniversal(inner, TAG.OCTET_STRING) ? inner.content : NOTHING) : node.content;
    const isUsable = keyId.length >= 1 && keyId.length <= MAX_KEY_ID_BYTES;
    return isUsable ? { issuer: NOTHING, serial: NOTHING, keyId } : null;
  }
  const [issuer, serial, more] = isUniversal(node, TAG.SEQUENCE) ? node.children : [];
  if (!isUniversal(issuer, TAG.SEQUENCE) || !isUniversal(serial, TAG.INTEGER) || more) return null;
  return { issuer: issuer.bytes, serial: serial.bytes };
}

export function isSameRecipient({ issuer, serial, keyId }: ListedRecipient, identity: RecipientIdentity): boolean {
  if (keyId) return identity.keyIds.some((own) => equalBytes(own, keyId));
  return issuer.length > 0 && equalBytes(issuer, identity.issuer) && equalBytes(serial, identity.serial);
}

/** Whether one of the recipients is this identity. */
export function namesRecipient(recipients: readonly ListedRecipient[], identity: RecipientIdentity): boolean {
  return recipients.some((recipient) => isSameRecipient(recipient, identity));
}
