/*
 * Turns the DER of a CMS message into the plain `SignedData` that `checkSigner` works on. The
 * outer ContentInfo is unwrapped first, then the certificates, revocation lists and signers are
 * picked out by their tags, each up to a limit. Nothing is verified here: signatures and attribute
 * values are handed on as they were read. `certificatesOf` takes the same way in but stops at the
 * certificates.
 */
import { hexText } from "@quorvel/core/hexText";
import {
  child,
  DerError,
  type DerNode,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  readIntegerHex,
  readOid,
  stringBytes,
  TAG,
} from "../asn1/derReader";
import type { ParsedCertificate } from "../certificates/certificate";
import { readName } from "../certificates/certificateNames";
import { readableCertificates } from "../certificates/parseCertificate";
import { CMS } from "./identifiers";
import type { CmsAttributes, SignedData, SignerId, SignerInfo } from "./signerInfo";

/** How much of it a hostile message may make us read. */
const MAX_CERTIFICATES = 2000;
/**
 * Entries beyond these limits are dropped without an error.
 */
const MAX_CRLS = 2000;
const MAX_SIGNERS = 100;

/** Reads a ContentInfo. What follows it is passed over: signatures in files are padded with zeros. */
export function parseSignedData(bytes: Uint8Array): SignedData {
  return readSignedData(signedDataOf(parseDer(bytes, true)));
}

function signedDataOf(contentInfo: DerNode): DerNode {
  const [type, content] = contentInfo.children;
  if (!isUniversal(type, TAG.OID) || readOid(type) !== CMS.signedData || !isContext(content, 0)) {
    throw new DerError("Not a CMS signed data");
  }
  return child(content, 0, "signed data");
}

/** The certificates of a ContentInfo that may hold nothing else. */
export function certificatesOf(contentInfo: DerNode): ParsedCertificate[] {
  // Signers and content aren't looked at, so a message without them will do.
  return readCertificateSet(signedDataOf(contentInfo));
}

function readSignedData(node: DerNode): SignedData {
  expect(node, TAG.SEQUENCE, "signed data");
  const encapsulated = child(node, 2, "content");
  const content = encapsulated.children[1];
  // The first three children are the version, the digest algorithms and the content. Both lists
  // before the signers are optional, so the signers stand at index 3, 4 or 5 and are found by tag.
  // The digest algorithms are a SET as well; without the slice they would be taken for the
  // signers.
  const lists = node.children.slice(3);
  const signers = lists.find((part) => isUniversal(part, TAG.SET));
  const crls = lists.find((part) => isContext(part, 1))?.children ?? [];
  return {
    eContentType: readOid(child(encapsulated, 0, "content type")),
    eContent: isContext(content, 0) ? contentBytes(child(content, 0, "content")) : null,
    certificates: readCertificateSet(node),
    crls: crls
      .filter((crl) => isUniversal(crl, TAG.SEQUENCE))
      .slice(0, MAX_CRLS)
      .map(({ bytes }) => bytes),
    signers: (signers?.children ?? []).slice(0, MAX_SIGNERS).map(readSignerInfo),
  };
}

/** Old messages hold other values than strings, whose content is what is signed. */
function contentBytes(node: DerNode): Uint8Array {
  return isUniversal(node, TAG.OCTET_STRING) ? stringBytes(node) : node.content;
}

function readCertificateSet(signedData: DerNode): ParsedCertificate[] {
  // No certificates at all gives an empty list, not an error.
  const set = signedData.children.find((part) => isContext(part, 0))?.children ?? [];
  // Filtering comes before the limit, so entries of other kinds don't use it up.
  const certificates = set.filter((part) => isUniversal(part, TAG.SEQUENCE)).slice(0, MAX_CERTIFICATES);
  return readableCertificates(certificates.map(({ bytes }) => bytes));
}

function readSignerInfo(node: DerNode): SignerInfo {
  const sid = readSignerId(child(node, 1, "signer id"));
  const digestAlgorithm = readAlgorithm(child(node, 2, "digest algorithm"));
  const signed = isContext(node.children[3], 0) ? node.children[3] : null;
  // The signed attributes are optional and shift what follows. With them the signature algorithm,
  // signature and unsigned attributes are children 4, 5 and 6; without them 3, 4 and 5.
  const next = signed ? 4 : 3;
  const unsigned = node.children[next + 2];
  return {
    sid,
    digestAlgorithm,
    signedAttrsDer: signed && asSet(signed.bytes),
    signedAttrs: readAttributes(signed),
    signatureAlgorithm: readAlgorithm(child(node, next, "signature algorithm")),
    signature: stringBytes(child(node, next + 1, "signature")),
    unsignedAttrs: readAttributes(isContext(unsigned, 1) ? unsigned : null),
  };
}

function readSignerId(node: DerNode): SignerId {
  // The key identifier becomes hexadecimal text because `findSignerCertificate` compares it as a
  // string.
  if (isContext(node, 0)) return { subjectKeyId: hexText(stringBytes(node)) };
  return { issuer: readName(child(node, 0, "issuer")), serial: readIntegerHex(child(node, 1, "serial number")) };
}

/** Signed attributes stand under a tag of their own, but are signed as the SET that they are. */
function asSet(encoding: Uint8Array): Uint8Array {
  // Works on a copy, since the parsed message must keep its bytes. Both tags take a single byte,
  // so a0 becomes 31 while length and content stay as they are.
  const copy = new Uint8Array(encoding);
  copy[0] = 0x31;
  return copy;
}

function readAttributes(set: DerNode | null): CmsAttributes {
  const attributes = new Map<string, DerNode[]>();
  for (const attribute of set?.children ?? []) {
    const oid = readOid(child(attribute, 0, "attribute type"));
    const values = child(attribute, 1, "attribute values").children;
    // An attribute that comes twice has its values joined in one list: two with one value each
    // give two values, which `checkSigner` then refuses as ambiguous.
    attributes.set(oid, [...(attributes.get(oid) ?? []), ...values]);
  }
  return attributes;
}
