/*
 * Opens a PKCS#12 file in three steps: it reads the outer structure, settles which form of the
 * password fits the integrity check, and decrypts the stored contents with that form. Keys and
 * certificates are gathered into one shared `Bags` object in the order of the file, nested lists
 * included. From these the first key is kept, and the certificate that belongs to it is set apart
 * from the rest. Malformed DER met on the way is reported as a `Pkcs12Error` with the code
 * "format".
 */
import { equalBytes } from "@quorvel/core/bytes";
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
  readOid,
  readSmallInt,
  readString,
  stringBytes,
  TAG,
} from "../../asn1/derReader";
import type { ParsedCertificate } from "../../certificates/certificate";
import { nameKey } from "../../certificates/certificateNames";
import { readableCertificates } from "../../certificates/parseCertificate";
import { isSelfIssued } from "../../certificates/purposes";
import { digestNameOf } from "../provider/algorithms";
import { hmac } from "../provider/digests";
import { decryptKey, decryptStored, type PasswordForms } from "./decryption";
import { P12 } from "./identifiers";
import { bmpPassword, digestLength, KEY_PURPOSE, p12Kdf } from "./keyDerivation";
import { Pkcs12Error } from "./pkcs12Error";

/** What a certificate file holds. */
export interface Pkcs12Contents {
  /** A DER PrivateKeyInfo, for whoever asked to overwrite when done. */
  readonly privateKey: Uint8Array;
  /**
   * The certificate that `contentsOf` matched to the key, by key ID or else by the names of the
   * issuers.
   */
  readonly certificate: ParsedCertificate;
  /**
   * The other certificates in the order of the file, which need not run from issuer to issuer.
   */
  readonly chain: readonly ParsedCertificate[];
  /**
   * The key's name, or the certificate's where the key has none.
   */
  readonly friendlyName: string | null;
}

/**
 * The count comes from the file, so it is bounded before any work is done: 10,000,000 still
 * passes, 10,000,001 is refused.
 */
const MAX_MAC_ITERATIONS = 10_000_000;
/**
 * The outermost list has depth 0, so eight levels may lie inside it and a ninth throws.
 */
const MAX_DEPTH = 8;

/** Opens a PKCS#12 file; throws a `Pkcs12Error`. */
export async function readPkcs12(bytes: Uint8Array, password: string): Promise<Pkcs12Contents> {
  // The integrity check reads `bmp` alone, while decryption is handed both forms. The arrays can
  // be wiped afterwards; the string can't.
  const forms = { bmp: bmpPassword(password), utf8: new TextEncoder().encode(password) };
  try {
    const file = readFile(bytes);
    // Some programs write no password as none at all instead of an empty one.
    const candidates = password === "" ? [forms, { ...forms, bmp: new Uint8Array() }] : [forms];
    const opened = await opening(file, candidates);
    return contentsOf(await readSafes(file.content, opened));
  } catch (error) {
    // The parsing helpers throw `DerError` at any depth, and this is the one place where it
    // becomes a message for the person. A `Pkcs12Error` passes through unchanged.
    if (error instanceof DerError) throw new Pkcs12Error("This certificate file is damaged", "format");
    throw error;
  } finally {
    // The `await` in the return statement above matters: without it these lines would wipe the
    // password while decryption still needs it.
    forms.bmp.fill(0);
    forms.utf8.fill(0);
  }
}

/**
 * `content` holds the very bytes that the integrity check covers and that `readSafes` parses
 * later; `mac` is undefined for a file without a check.
 */
interface Pkcs12File {
  readonly content: Uint8Array;
  readonly mac: DerNode | undefined;
}

function readFile(bytes: Uint8Array): Pkcs12File {
  const root = firstValue(bytes);
  const [version, safe, mac] = root?.children ?? [];
  const type = safe?.children[0];
  if (!isUniversal(root, TAG.SEQUENCE) || !isUniversal(version, TAG.INTEGER) || !isUniversal(type, TAG.OID)) {
    throw new Pkcs12Error("This is not a PKCS#12 certificate file", "format");
  }
  if (readOid(type) === P12.signedData) {
    throw new Pkcs12Error("Files signed with a public key are not supported", "unsupported");
  }
  // `safe` exists here, since `type` was found among its children.
  const content = readOid(type) === P12.data ? dataOf(safe!) : null;
  if (!content) throw new Pkcs12Error("This is not a PKCS#12 certificate file", "format");
  return { content, mac };
}

/**
 * Tells a damaged file from one of another kind by its first two bytes. 0x30 opens a SEQUENCE, and
 * a second byte of 0x80 or more means its length isn't given in that one byte, as for contents of
 * 128 bytes and up. So 30 82 counts as damaged, while the text "hello", starting with 68, is not
 * PKCS#12 at all.
 */
function firstValue(bytes: Uint8Array): DerNode | null {
  try {
    return parseDer(bytes, true);
  } catch (error) {
    if (!(error instanceof DerError)) throw error;
    // A file that begins like one was cut or changed.
    const isSequence = bytes[0] === 0x30 && bytes.length > 1 && bytes[1]! >= 0x80;
    throw new Pkcs12Error(isSequence ? "Damaged file" : "This is not a PKCS#12 certificate file", "format");
  }
}

/** The bytes of a ContentInfo of plain data. */
function dataOf(info: DerNode): Uint8Array {
  const wrapper = child(info, 1, "content");
  return stringBytes(expect(isContext(wrapper, 0) ? wrapper.children[0] : null, TAG.OCTET_STRING, "content"));
}

/** The first of the passwords that the file's integrity check accepts. */
async function opening({ content, mac }: Pkcs12File, passwords: readonly PasswordForms[]): Promise<PasswordForms> {
  // With no check to ask, the first form goes on unproven, and a wrong password can show itself
  // only in decryption.
  if (!mac) return passwords[0]!;
  const [info, saltNode, count] = expect(mac, TAG.SEQUENCE, "an integrity check").children;
  const { oid } = readAlgorithm(child(expect(info, TAG.SEQUENCE, "a digest"), 0, "algorithm"));
  if (oid === P12.pbmac1) throw new Pkcs12Error("This file's integrity check (PBMAC1) is not supported", "unsupported");
  const digest = digestNameOf(oid);
  // The standard lets the count be left out, and then it is 1.
  const iterations = count ? readSmallInt(count) : 1;
  if (!digest || iterations < 1 || iterations > MAX_MAC_ITERATIONS) {
    throw new Pkcs12Error("This file's integrity check is not supported", "unsupported");
  }
  const expected = stringBytes(expect(info!.children[1], TAG.OCTET_STRING, "a digest"));
  const salt = stringBytes(expect(saltNode, TAG.OCTET_STRING, "a salt"));
  const length = digestLength(digest);
  // A longer key would take a longer time, without an end for a file made to that purpose.
  if (expected.length !== length) throw new Pkcs12Error("This certificate file is damaged", "format");
  // The form that passes is returned, because the contents must be decrypted with the same one.
  for (const password of passwords) {
    const options = { digest, password: password.bmp, salt, iterations, length };
    const key = await p12Kdf({ ...options, purpose: KEY_PURPOSE.mac });
    if (equalBytes(await hmac(digest, key, content), expected)) return password;
  }
  // A mismatch can't tell a wrong password from changed content, so both end here.
  throw new Pkcs12Error("Wrong password", "password");
}

interface Attributes {
  readonly keyId: string | null;
  readonly name: string | null;
}

/** The bags of a file by what is in them. */
interface Bags {
  readonly keys: (Attributes & { readonly privateKey: Uint8Array })[];
  readonly certificates: (Attributes & { readonly certificate: ParsedCertificate })[];
}

/**
 * Each part is awaited before the next is begun, which keeps the bags in file order; `contentsOf`
 * relies on that when it takes the first key.
 */
async function readSafes(content: Uint8Array, password: PasswordForms): Promise<Bags> {
  const bags: Bags = { keys: [], certificates: [] };
  for (const info of expect(parseDer(content), TAG.SEQUENCE, "content").children) {
    const type = readOid(child(info, 0, "content type"));
    if (type === P12.data) {
      await readBags(parseDer(dataOf(info)), password, bags);
    } else if (type === P12.encryptedData) {
      await readBags(parseDer(await decryptContent(info, password)), password, bags);
    } else {
      const isForKey = type === P12.envelopedData;
      const message = isForKey
        ? "Files signed with a public key are not supported"
        : "This certificate file is damaged";
      throw new Pkcs12Error(message, isForKey ? "unsupported" : "format");
    }
  }
  return bags;
}

/**
 * Steps down through the [0] wrapper and the EncryptedData, whose child 0 is its version, to the
 * encrypted content. There child 0 is the content type, child 1 the cipher with its parameters and
 * child 2 the encrypted bytes.
 */
function decryptContent(info: DerNode, password: PasswordForms): Promise<Uint8Array> {
  const encrypted = child(child(child(info, 1, "content"), 0, "encrypted data"), 1, "encrypted content");
  const algorithm: Algorithm = readAlgorithm(child(encrypted, 1, "algorithm"));
  return decryptStored(algorithm, password, stringBytes(child(encrypted, 2, "encrypted content")));
}

/**
 * A bag is a type, a wrapped value and an optional set of attributes. Kinds not named here, such
 * as revocation lists, are passed over without an error.
 */
async function readBags(list: DerNode, password: PasswordForms, found: Bags, depth = 0): Promise<void> {
  if (depth > MAX_DEPTH) throw new DerError("Nested too deeply");
  for (const bag of expect(list, TAG.SEQUENCE, "content").children) {
    const type = readOid(child(bag, 0, "type"));
    const value = child(child(bag, 1, "value"), 0, "value");
    const attributes = attributesOf(bag.children[2]);
    if (type === P12.keyBag) {
      // A copy, so that filling the key with zeros later leaves the parsed input as it was.
      found.keys.push({ ...attributes, privateKey: value.bytes.slice() });
    } else if (type === P12.shroudedKeyBag) {
      found.keys.push({ ...attributes, privateKey: await decryptKey(value, password) });
    } else if (type === P12.certBag && readOid(child(value, 0, "type")) === P12.x509Certificate) {
      const der = stringBytes(child(child(value, 1, "certificate"), 0, "certificate"));
      for (const certificate of readableCertificates([der])) found.certificates.push({ ...attributes, certificate });
    } else if (type === P12.safeContentsBag) {
      // The value is a list of the same shape, so its bags join the same `found` object one level
      // deeper.
      await readBags(value, password, found, depth + 1);
    }
  }
}

/**
 * Takes the first value of the first attribute of each kind; a bag without attributes gives null
 * for both. The key ID becomes hex text because two byte arrays with equal content aren't equal
 * under `===`.
 */
function attributesOf(set: DerNode | undefined): Attributes {
  const attributeValue = (oid: string) => {
    const attribute = set?.children.find((part) => readOid(child(part, 0, "attribute type")) === oid);
    return attribute?.children[1]?.children[0];
  };
  const keyId = attributeValue(P12.localKeyId);
  const name = attributeValue(P12.friendlyName);
  return { keyId: keyId ? hexText(stringBytes(keyId)) : null, name: name ? readString(name) : null };
}

function contentsOf({ keys, certificates }: Bags): Pkcs12Contents {
  const [key, ...others] = keys;
  // Nobody outside receives these keys, so they are wiped before anything below can throw.
  for (const { privateKey } of others) privateKey.fill(0);
  if (!key) throw new Pkcs12Error("This file holds no private key", "no-key");
  // Used where no key ID matches: the owner is then the first certificate that issued none of the
  // others. Take L issued by A, and A issued by itself. Leaving out A's own entry, the issuers are
  // {A}, so L is chosen. A lone self-signed certificate leaves the set empty and is chosen too,
  // which it wouldn't be if it counted as its own issuer.
  const issued = certificates.filter(({ certificate }) => !isSelfIssued(certificate));
  const issuers = new Set(issued.map(({ certificate }) => nameKey(certificate.issuer)));
  const own =
    certificates.find(({ keyId }) => keyId !== null && keyId === key.keyId) ??
    certificates.find(({ certificate }) => !issuers.has(nameKey(certificate.subject))) ??
    certificates[0];
  if (!own) {
    // The caller gets an error instead of the key, so no one else could wipe it.
    key.privateKey.fill(0);
    throw new Pkcs12Error("This file holds no certificate", "no-key");
  }
  const chain = certificates.filter((one) => one !== own).map(({ certificate }) => certificate);
  const friendlyName = key.name ?? own.name;
  return { privateKey: key.privateKey, certificate: own.certificate, chain, friendlyName };
}
