import { base64ToBytes } from "@quorvel/core/bytes";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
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
import type { CertificateName } from "../certificates/certificate";
import { readName } from "../certificates/certificateNames";

/** Which certificates a revocation list is about, where it isn't about all of its issuer's. */
export interface CrlScope {
  /** The addresses of this part of the list; null when it isn't split. */
  readonly addresses: readonly string[] | null;
  readonly only: "people" | "authorities" | null;
  /** It leaves out what other lists hold, so it never says that a certificate is not revoked. */
  readonly isPartial: boolean;
}

export interface RevocationList {
  readonly der: Uint8Array;
  /** The part that is signed. */
  readonly tbs: Uint8Array;
  readonly issuer: CertificateName;
  /** In milliseconds. */
  readonly thisUpdate: number;
  readonly nextUpdate: number | null;
  /** When each certificate was revoked, by its serial number. */
  readonly revoked: ReadonlyMap<string, number>;
  readonly scope: CrlScope;
  readonly signatureAlgorithm: Algorithm;
  readonly signature: Uint8Array;
}

const DELTA = "2.5.29.27";
const ISSUING_POINT = "2.5.29.28";

const isTime = (node: DerNode | undefined) =>
  isUniversal(node, TAG.UTC_TIME) || isUniversal(node, TAG.GENERALIZED_TIME);

/** Reads a DER revocation list; throws a `DerError`. */
export function parseCrl(der: Uint8Array): RevocationList {
  const list = expect(parseDer(der), TAG.SEQUENCE, "a revocation list");
  const tbs = expect(child(list, 0, "revocation list"), TAG.SEQUENCE, "a revocation list");
  const first = isUniversal(tbs.children[0], TAG.INTEGER) ? 1 : 0;
  const [, issuer, thisUpdate, ...rest] = tbs.children.slice(first);
  const nextUpdate = isTime(rest[0]) ? rest.shift()! : null;
  const entries = isUniversal(rest[0], TAG.SEQUENCE) ? rest[0].children : [];
  const extensions = rest.find((part) => isContext(part, 0))?.children[0];
  return {
    der: list.bytes,
    tbs: tbs.bytes,
    issuer: readName(expect(issuer, TAG.SEQUENCE, "an issuer")),
    thisUpdate: readTime(thisUpdate ?? missing("time")),
    nextUpdate: nextUpdate && readTime(nextUpdate),
    revoked: new Map(
      entries.map((entry) => [readIntegerHex(child(entry, 0, "serial number")), readTime(child(entry, 1, "time"))]),
    ),
    scope: readScope(extensions?.children ?? []),
    signatureAlgorithm: readAlgorithm(child(list, 1, "signature algorithm")),
    signature: readBitString(child(list, 2, "signature")),
  };
}

function missing(what: string): never {
  throw new DerError(`Missing ${what}`);
}

function readScope(extensions: readonly DerNode[]): CrlScope {
  const isUnknownRule = ({ children }: DerNode) => {
    const [oid, critical] = children;
    const isCritical = isUniversal(critical, TAG.BOOLEAN) && critical.content[0] !== 0;
    return isCritical && oid !== undefined && readOid(oid) !== ISSUING_POINT;
  };
  const extensionOf = new Map(extensions.map((part) => [readOid(child(part, 0, "extension")), part.children.at(-1)!]));
  const point = extensionOf.get(ISSUING_POINT);
  const parts = point ? parseDer(stringBytes(point)).children : [];
  const part = (tag: number) => parts.find((node) => isContext(node, tag));
  const isSet = (tag: number) => (part(tag)?.content[0] ?? 0) !== 0;
  const names = part(0)?.children[0]?.children ?? [];
  return {
    addresses: part(0) ? names.filter((name) => isContext(name, 6)).map(({ content }) => latin1Text(content)) : null,
    only: isSet(1) ? "people" : isSet(2) ? "authorities" : null,
    // Rules that nobody here knows, only some reasons, lists for other issuers, and lists for attribute certificates.
    isPartial:
      extensions.some(isUnknownRule) || extensionOf.has(DELTA) || part(3) !== undefined || isSet(4) || isSet(5),
  };
}

/** The revocation lists among these bytes that can be read. */
export function readCrls(list: readonly Uint8Array[]): RevocationList[] {
  return readEach(list, parseCrl);
}

const PEM = /-----BEGIN X509 CRL-----([^-]*)-----END X509 CRL-----/;

/** A list as servers give it, DER or PEM; null when it is neither. */
export function crlFromDownload(bytes: Uint8Array): RevocationList | null {
  if (bytes[0] === 0x30) return readCrls([bytes])[0] ?? null;
  const body = PEM.exec(latin1Text(bytes))?.[1];
  if (!body) return null;
  try {
    return readCrls([base64ToBytes(body)])[0] ?? null;
  } catch {
    return null; // no Base64
  }
}
