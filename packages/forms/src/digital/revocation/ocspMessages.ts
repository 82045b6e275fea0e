/*
 * Translates OCSP messages between DER and plain objects: responses are read, requests are
 * written. Reading goes in two stages, first the envelope with its status, then the signed basic
 * response that it carries as an octet string. Serial numbers, hashes and nonces become
 * hexadecimal text, so they can be compared with `===`. The signed bytes are kept as they came,
 * because the signature is checked over exactly those.
 */
import { hexText } from "@quorvel/core/hexText";
import {
  type Algorithm,
  child,
  DerError,
  type DerNode,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  readBitString,
  readEach,
  readIntegerHex,
  readOid,
  readTime,
  stringBytes,
  TAG,
} from "../asn1/derReader";
import { w } from "../asn1/derWriter";
import type { CertificateName, ParsedCertificate } from "../certificates/certificate";
import { readName } from "../certificates/certificateNames";
import { readableCertificates, serialNumber } from "../certificates/parseCertificate";
import { type DigestName, digestAlgorithm, digestNameOf } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";

const BASIC_RESPONSE = "1.3.6.1.5.5.7.48.1.1";
const NONCE = "1.3.6.1.5.5.7.48.1.2";
/**
 * Limits how many of the enclosed certificates are parsed; those beyond it are ignored and the
 * response is still read.
 */
const MAX_CERTIFICATES = 100;

/** What a response says about one certificate. */
export interface SingleResponse {
  /** Null for a digest that can't be computed here. */
  readonly digest: DigestName | null;
  /** Hexadecimal, like all that is compared here. */
  readonly issuerNameHash: string;
  readonly issuerKeyHash: string;
  readonly serial: string;
  readonly status: "good" | "revoked" | "unknown";
  readonly revokedAt: number | null;
  readonly thisUpdate: number;
  readonly nextUpdate: number | null;
}

export interface OcspAnswers {
  /** The part that is signed. */
  readonly tbs: Uint8Array;
  /**
   * The answer names its signer in one of two ways, so test for `name` before using either.
   */
  readonly responder: { readonly name: CertificateName } | { readonly keyHash: string };
  readonly producedAt: number;
  readonly responses: readonly SingleResponse[];
  readonly nonce: string | null;
  readonly signatureAlgorithm: Algorithm;
  readonly signature: Uint8Array;
  readonly certificates: readonly ParsedCertificate[];
}

export interface OcspResponse {
  readonly der: Uint8Array;
  /** 0 for a server that answered the question. */
  readonly status: number;
  /**
   * Null when the response has no body or one of another type than the basic one.
   */
  readonly answers: OcspAnswers | null;
}

/** Reads a DER response; throws a `DerError`. */
export function parseOcspResponse(bytes: Uint8Array): OcspResponse {
  const root = parseDer(bytes);
  const [status, wrapper] = root.children;
  // Tag 10 is DER's enumerated type, which holds the status.
  if (!isUniversal(root, TAG.SEQUENCE) || !isUniversal(status, 10)) throw new DerError("Not an OCSP response");
  // A server that refuses sends a status without a body, so a missing body is no error here.
  const body = isContext(wrapper, 0) ? child(wrapper, 0, "response") : null;
  const isBasic = body !== null && readOid(child(body, 0, "response type")) === BASIC_RESPONSE;
  // The basic response is a DER document of its own inside the octet string, hence the second
  // parse.
  const basic = isBasic ? parseDer(stringBytes(child(body, 1, "response"))) : null;
  return { der: root.bytes, status: status.content[0] ?? 0, answers: basic && readAnswers(basic) };
}

/** The responses among these bytes that can be read. */
export function readOcspResponses(list: readonly Uint8Array[]): OcspResponse[] {
  return readEach(list, parseOcspResponse);
}

function readAnswers(basic: DerNode): OcspAnswers {
  const tbs = expect(child(basic, 0, "response data"), TAG.SEQUENCE, "response data");
  // The version is optional and tagged 0. When it is there, the fields start at index 1, otherwise
  // at 0; the responder can't be mistaken for it, since its tags are 1 and 2.
  const [responder, producedAt, responses, extensions] = tbs.children.slice(isContext(tbs.children[0], 0) ? 1 : 0);
  const id = child(responder ?? tbs, 0, "responder");
  const certificates = basic.children.find((part) => isContext(part, 0))?.children[0]?.children ?? [];
  return {
    tbs: tbs.bytes,
    responder: isContext(responder, 1) ? { name: readName(id) } : { keyHash: hexText(stringBytes(id)) },
    producedAt: readTime(expect(producedAt, TAG.GENERALIZED_TIME, "a time")),
    responses: expect(responses, TAG.SEQUENCE, "responses").children.map(readSingle),
    nonce: nonceOf(extensions),
    signatureAlgorithm: readAlgorithm(child(basic, 1, "signature algorithm")),
    signature: readBitString(child(basic, 2, "signature")),
    certificates: readableCertificates(certificates.slice(0, MAX_CERTIFICATES).map(({ bytes }) => bytes)),
  };
}

function nonceOf(extensions: DerNode | undefined): string | null {
  const list = isContext(extensions, 1) ? (extensions.children[0]?.children ?? []) : [];
  // The value is taken from the end because an optional critical flag may stand between the
  // identifier and the value.
  const nonce = list.find((part) => readOid(child(part, 0, "extension")) === NONCE)?.children.at(-1);
  return nonce ? nonceText(stringBytes(nonce)) : null;
}

/** Some servers leave out the string around the nonce. */
function nonceText(value: Uint8Array): string {
  // Takes the first two bytes for a header only if the length fits too. For 18 bytes starting 04
  // 10, the second byte is 16 = 18 - 2, so the 16 bytes after it are the nonce; otherwise the
  // whole value is.
  const isWrapped = value[0] === TAG.OCTET_STRING && value[1] === value.length - 2;
  return hexText(isWrapped ? value.subarray(2) : value);
}

function readSingle(node: DerNode): SingleResponse {
  const id = child(node, 0, "certificate id");
  const status = child(node, 1, "status");
  // Searched only from index 3, after the three fixed fields. The status "good" also carries tag
  // 0, so a search from the start would take it for this time.
  const nextUpdate = node.children.slice(3).find((part) => isContext(part, 0));
  // Tag 1 means revoked and holds the time first, tag 0 means good, and any other status is read
  // as unknown.
  const isRevoked = isContext(status, 1);
  return {
    digest: digestNameOf(readAlgorithm(child(id, 0, "digest")).oid),
    issuerNameHash: hexText(stringBytes(child(id, 1, "issuer"))),
    issuerKeyHash: hexText(stringBytes(child(id, 2, "issuer key"))),
    serial: readIntegerHex(child(id, 3, "serial number")),
    status: isRevoked ? "revoked" : isContext(status, 0) ? "good" : "unknown",
    revokedAt: isRevoked && status.children[0] ? readTime(status.children[0]) : null,
    thisUpdate: readTime(child(node, 2, "time")),
    nextUpdate: nextUpdate ? readTime(child(nextUpdate, 0, "time")) : null,
  };
}

/** The bits of a certificate's public key, by which responses name it. */
export function publicKeyBits({ spki }: ParsedCertificate): Uint8Array {
  // Index 1 skips the algorithm, because OCSP hashes the key's bits alone and not the whole `spki`
  // structure. Hashing more would match no response.
  return readBitString(child(parseDer(spki), 1, "public key"));
}

/** The DER request about one certificate. */
export async function ocspRequest(
  certificate: ParsedCertificate,
  issuer: ParsedCertificate,
  nonce?: Uint8Array,
): Promise<Uint8Array> {
  // Names the certificate by its issuer's two hashes and its serial number, the same fields that
  // `readSingle` reads back from an answer.
  const id = w.seq(
    digestAlgorithm("SHA-1"),
    w.octets(await digest("SHA-1", issuer.subject.der)),
    w.octets(await digest("SHA-1", publicKeyBits(issuer))),
    serialNumber(certificate),
  );
  // The inner octet string is the nonce itself and the outer one is the wrapper that every
  // extension value has; `nonceText` takes off the inner one when reading.
  const extension = nonce && w.explicit(2, w.seq(w.seq(w.oid(NONCE), w.octets(w.octets(nonce)))));
  // From the inside out, the sequences are one request, the list of requests, the request data and
  // the whole message. The extension belongs beside the list, within the request data.
  return w.seq(w.seq(w.seq(w.seq(id)), ...(extension ? [extension] : [])));
}
