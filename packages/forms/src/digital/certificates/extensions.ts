/*
 * Turns a certificate's extension list into the fields that `parseCertificate` spreads into its
 * record. `readExtensions` starts with the values for missing extensions, then passes each value
 * to the reader registered for its identifier, which fills in the shared `found`. Critical ones
 * without a reader, and repeated ones, are collected in `unknownCritical`, which `checkChain`
 * reports as a problem. Errors aren't caught here, so a malformed value of a known extension makes
 * the whole certificate unreadable.
 */
import { hexText } from "@quorvel/core/hexText";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import {
  child,
  type DerNode,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readOid,
  readSmallInt,
  stringBytes,
  TAG,
} from "../asn1/derReader";
import type { KeyUsage, ParsedCertificate } from "./certificate";

export type CertificateExtensions = Pick<
  ParsedCertificate,
  | "subjectKeyId"
  | "authorityKeyId"
  | "isCa"
  | "pathLength"
  | "keyUsage"
  | "extKeyUsage"
  | "unknownCritical"
  | "crlUrls"
  | "ocspUrls"
  | "caIssuerUrls"
  | "ocspNoCheck"
>;

type Writable<Type> = { -readonly [Key in keyof Type]: Type[Key] };

/** In the order of their bits. */
const KEY_USAGES: readonly KeyUsage[] = [
  "digitalSignature",
  "nonRepudiation",
  "keyEncipherment",
  "dataEncipherment",
  "keyAgreement",
  "keyCertSign",
  "crlSign",
  "encipherOnly",
  "decipherOnly",
];

/**
 * Keyed by object identifier. A reader gets the parsed content of the extension's octet string,
 * not the extension itself.
 */
const READERS: Readonly<Record<string, (value: DerNode, found: Writable<CertificateExtensions>) => void>> = {
  "2.5.29.14": (value, found) => {
    found.subjectKeyId = hexText(stringBytes(expect(value, TAG.OCTET_STRING, "a key identifier")));
  },
  "2.5.29.15": (value, found) => {
    // The first octet of a bit string only counts the unused bits at its end, so it is dropped.
    const [, ...octets] = expect(value, TAG.BIT_STRING, "a key usage").content;
    // Bit 0 is the highest of the first octet: 0xC0 gives "digitalSignature" and "nonRepudiation".
    // "decipherOnly" is bit 8, the highest of a second octet, which counts as 0 when it is left
    // out.
    found.keyUsage = KEY_USAGES.filter((_, bit) => ((octets[bit >> 3] ?? 0) & (0x80 >> (bit & 7))) !== 0);
  },
  "2.5.29.19": (value, found) => {
    // Both parts are optional. An empty sequence gives `isCa` false and no path length, unlike a
    // missing extension, which leaves `isCa` null.
    const [first, second] = expect(value, TAG.SEQUENCE, "basic constraints").children;
    found.isCa = isUniversal(first, TAG.BOOLEAN) && first.content[0] !== 0;
    // Without the flag, the length moves to the first place. A negative one counts as 0, the
    // strictest limit.
    const length = isUniversal(first, TAG.INTEGER) ? first : second;
    found.pathLength = length ? Math.max(0, readSmallInt(length)) : null;
  },
  "2.5.29.31": (value, found) => {
    found.crlUrls = value.children.flatMap(({ children }) => {
      // The outer tag 0 is the distribution point's name, the inner one its full form. Points
      // without it add no address.
      const fullName = children.find((part) => isContext(part, 0))?.children.find((part) => isContext(part, 0));
      return urisOf(fullName?.children ?? []);
    });
  },
  "2.5.29.35": (value, found) => {
    // The extension may name the issuer's certificate in other ways. Null then keeps `checkChain`
    // from ruling out issuers by their key identifier.
    const keyId = value.children.find((part) => isContext(part, 0));
    found.authorityKeyId = keyId ? hexText(stringBytes(keyId)) : null;
  },
  "2.5.29.37": (value, found) => {
    found.extKeyUsage = expect(value, TAG.SEQUENCE, "purposes").children.map(readOid);
  },
  "1.3.6.1.5.5.7.1.1": (value, found) => {
    const addressesOf = (method: string) =>
      value.children
        .filter((access) => readOid(child(access, 0, "access method")) === method)
        .flatMap((access) => urisOf([child(access, 1, "access location")]));
    found.ocspUrls = addressesOf("1.3.6.1.5.5.7.48.1");
    found.caIssuerUrls = addressesOf("1.3.6.1.5.5.7.48.2");
  },
  "1.3.6.1.5.5.7.48.1.5": (_, found) => {
    found.ocspNoCheck = true;
  },
};

/** Those that change nothing about whether a signature counts: other names and certificate policies. */
const HARMLESS = new Set(["2.5.29.16", "2.5.29.17", "2.5.29.18", "2.5.29.32", "2.5.29.33", "2.5.29.36", "2.5.29.54"]);

function urisOf(names: readonly DerNode[]): string[] {
  // Tag 6 marks a URI among the general names; other kinds are passed over.
  return names.filter((name) => isContext(name, 6)).map((name) => latin1Text(name.content));
}

/** Reads a certificate's list of extensions, if it has one. */
export function readExtensions(list: DerNode | undefined): CertificateExtensions {
  const found: Writable<CertificateExtensions> = {
    subjectKeyId: null,
    authorityKeyId: null,
    isCa: null,
    pathLength: null,
    keyUsage: null,
    extKeyUsage: null,
    unknownCritical: [],
    crlUrls: [],
    ocspUrls: [],
    caIssuerUrls: [],
    ocspNoCheck: false,
  };
  // A repeated extension lands here even if it isn't critical. Its second value isn't read, so the
  // first one's stays in `found`.
  const unknown: string[] = [];
  const seen = new Set<string>();
  for (const extension of list ? expect(list, TAG.SEQUENCE, "extensions").children : []) {
    const oid = readOid(child(extension, 0, "extension type"));
    const flag = extension.children[1];
    const isCritical = isUniversal(flag, TAG.BOOLEAN) && flag.content[0] !== 0;
    // The critical flag may be left out, which means false; the value then stands at 1 instead of
    // 2.
    const value = child(extension, isUniversal(flag, TAG.BOOLEAN) ? 2 : 1, "extension value");
    const read = Object.hasOwn(READERS, oid) ? READERS[oid] : undefined;
    // One that stands twice could be read in two ways.
    if (seen.has(oid) || (isCritical && !read && !HARMLESS.has(oid))) unknown.push(oid);
    else read?.(parseDer(stringBytes(expect(value, TAG.OCTET_STRING, "an extension value"))), found);
    seen.add(oid);
  }
  return { ...found, unknownCritical: unknown };
}
