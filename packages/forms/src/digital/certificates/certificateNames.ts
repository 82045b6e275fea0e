/*
 * Reads the names in certificates into flat attribute lists, and derives from these both the texts
 * shown to people and the key by which names are compared. `readName` supplies the lists, and the
 * other functions work only on their result. Display texts use labels and drop details, so whether
 * two names are the same must be decided by `nameKey`.
 */
import { child, DerError, type DerNode, expect, isUniversal, readOid, readString, TAG } from "../asn1/derReader";
import type { CertificateName, NameAttribute, ParsedCertificate } from "./certificate";

const LABELS: ReadonlyMap<string, string> = new Map([
  ["2.5.4.3", "CN"],
  ["2.5.4.4", "SN"],
  ["2.5.4.5", "SERIALNUMBER"],
  ["2.5.4.6", "C"],
  ["2.5.4.7", "L"],
  ["2.5.4.8", "ST"],
  ["2.5.4.10", "O"],
  ["2.5.4.11", "OU"],
  ["2.5.4.12", "T"],
  ["2.5.4.42", "G"],
  ["1.2.840.113549.1.9.1", "E"],
]);

export function readName(node: DerNode): CertificateName {
  if (!isUniversal(node, TAG.SEQUENCE)) throw new DerError("Expected a name");
  // A set may hold several attributes. They all land in one list, so only `der` still shows which
  // stood together.
  const attributes = node.children.flatMap((set) => expect(set, TAG.SET, "a name").children.map(readAttribute));
  return { der: node.bytes, attributes };
}

function readAttribute(node: DerNode): NameAttribute {
  const oid = readOid(child(node, 0, "attribute type"));
  return { oid, label: LABELS.get(oid) ?? oid, value: readString(child(node, 1, "attribute value")) };
}

/** "CN=Ada Lane, O=Lane Ltd", the most special attribute first. */
export function formatName({ attributes }: CertificateName): string {
  // `map` makes a new array, so `reverse` leaves the stored order alone, which `nameKey` depends
  // on.
  return attributes
    .map(({ label, value }) => `${label}=${value}`)
    .reverse()
    .join(", ");
}

/** What a person calls the holder of a certificate. */
export function holderName(name: CertificateName): string {
  // An empty value counts as missing, so "CN=" with "O=Lane Ltd" gives "Lane Ltd".
  const attributeValue = (wanted: string) =>
    name.attributes.find(({ label, value }) => label === wanted && value)?.value;
  // The last step needs `||`: a name without attributes formats to an empty text, which `??` would
  // let through.
  return attributeValue("CN") ?? attributeValue("O") ?? (formatName(name) || "Unknown");
}

/** The same for names that count as one: case and runs of white space don't matter. */
export function nameKey({ attributes }: CertificateName): string {
  // The order of attributes counts. JSON keeps the borders between values, which plain joining
  // could blur. " Lane  Office" and "lane office" get the same key.
  return JSON.stringify(attributes.map(({ oid, value }) => [oid, value.trim().replace(/\s+/g, " ").toLowerCase()]));
}

export function isSameCertificateName(a: CertificateName, b: CertificateName): boolean {
  return nameKey(a) === nameKey(b);
}

export function holderNames(certificates: readonly ParsedCertificate[]): string[] {
  return certificates.map(({ subject }) => holderName(subject));
}
