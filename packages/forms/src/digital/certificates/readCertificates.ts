import { base64ToBytes } from "@quorvel/core/bytes";
import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { DerError, isUniversal, parseDer, TAG } from "../asn1/derReader";
import { certificatesOf } from "../cms/signedData";
import type { ParsedCertificate } from "./certificate";
import { parseCertificate, readableCertificates } from "./parseCertificate";

/** How much of a file is looked at to tell what it is. */
const HEAD_BYTES = 1_048_576;
/** No certificate is shorter. */
const MIN_BYTES = 64;
const SEQUENCE_START = 0x30;

const PEM_BLOCK = /-----BEGIN ([A-Z0-9 ]{1,40})-----([^-]*)-----END \1-----/g;
const CERTIFICATE_LABELS = ["CERTIFICATE", "TRUSTED CERTIFICATE", "X509 CERTIFICATE"];
const MESSAGE_LABELS = ["PKCS7", "CMS"];

/** Every certificate of a file: a trust list, PEM, Base64, a certificate message or one DER certificate. */
export function readCertificates(bytes: Uint8Array): ParsedCertificate[] {
  const head = latin1Text(bytes.subarray(0, HEAD_BYTES));
  if (head.includes("%FDF-")) return readableCertificates(longStrings(bytes));
  if (head.includes("-----BEGIN ")) return pemCertificates(latin1Text(bytes));
  const compact = /^[A-Za-z0-9+/=\s]*$/.test(head) ? latin1Text(bytes).replace(/\s+/g, "") : "";
  return derCertificates(compact.length > MIN_BYTES ? decoded(compact) : bytes);
}

function decoded(text: string): Uint8Array {
  try {
    return base64ToBytes(text);
  } catch {
    throw new DerError("Expected a certificate");
  }
}

/** A certificate message (PKCS#7) or one certificate. */
function derCertificates(der: Uint8Array): ParsedCertificate[] {
  const root = parseDer(der, true);
  if (isUniversal(root.children[0], TAG.OID)) return certificatesOf(root);
  return [parseCertificate(root.bytes)];
}

function pemCertificates(text: string): ParsedCertificate[] {
  return Array.from(text.matchAll(PEM_BLOCK)).flatMap(([, label = "", body = ""]) => {
    const isMessage = MESSAGE_LABELS.includes(label);
    if (!isMessage && !CERTIFICATE_LABELS.includes(label)) return [];
    // What follows the certificate tells only what it is trusted for.
    const root = parseDer(decoded(body), true);
    return isMessage ? certificatesOf(root) : [parseCertificate(root.bytes)];
  });
}

/** The strings of a trust list that may be certificates. */
function longStrings(bytes: Uint8Array): Uint8Array[] {
  const found: Uint8Array[] = [];
  const lexer = new Lexer(bytes, 0);
  for (let token = lexer.token(); token; token = lexer.token()) {
    const value = token.kind === "value" ? token.v : null;
    if (value === null || typeof value !== "object" || Array.isArray(value) || value.kind !== "string") continue;
    if (value.bytes.length >= MIN_BYTES && value.bytes[0] === SEQUENCE_START) found.push(value.bytes);
  }
  return found;
}
