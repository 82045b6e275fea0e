import { childElements, localName, parseXml, type XmlElement, XmlError } from "@quorvel/core/guardedXml";
import type { ZipPackage } from "./zipPackage";

/** No program nests its elements deeper. */
const MAX_DEPTH = 512;
/** Of elements, counting where they begin and where they end. More would fill the memory. */
const MAX_TAGS = 6_000_000;

/** Reads XML of an Office file, in which a blank between two elements may be text. */
export function parseSourceXml(source: Uint8Array | string): XmlElement {
  const text = typeof source === "string" ? source : decodeXml(source);
  let tags = 0;
  for (let at = text.indexOf("<"); at >= 0; at = text.indexOf("<", at + 1)) tags++;
  if (tags > MAX_TAGS) throw new XmlError("The file holds too many elements to be read.");
  return parseXml(text, { maxDepth: MAX_DEPTH, keepsLayout: true });
}

function decodeXml(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  return new TextDecoder().decode(bytes);
}

/** All elements of that name inside, at any depth and in order. Prefixes are ignored here and below. */
export function* elementsNamed(root: XmlElement, name: string): Generator<XmlElement> {
  const wanted = name.toLowerCase();
  const pending = childElements(root).reverse();
  for (let element = pending.pop(); element; element = pending.pop()) {
    if (localName(element.name) === wanted) yield element;
    for (const child of childElements(element).reverse()) pending.push(child);
  }
}

export function firstNamed(root: XmlElement, name: string): XmlElement | null {
  return elementsNamed(root, name).next().value ?? null;
}

export function childrenNamed(element: XmlElement, name: string): XmlElement[] {
  const wanted = name.toLowerCase();
  return childElements(element).filter((child) => localName(child.name) === wanted);
}

export function attributeNamed({ attributes }: XmlElement, name: string): string | null {
  const wanted = name.toLowerCase();
  return attributes.find((attribute) => localName(attribute.name) === wanted)?.value ?? null;
}

/** What an entry of a sheet or slide refers to by its `r:id`; empty without one. */
export function relationId({ attributes }: XmlElement): string {
  return attributes.find(({ name }) => name.includes(":") && localName(name) === "id")?.value ?? "";
}

/** The files that a part refers to, by the ids of its relationships. What lies outside the package is left out. */
export function packageRelations(source: ZipPackage, path: string, folder: string): Map<string, string> {
  const bytes = source.read(path);
  const relations = new Map<string, string>();
  if (!bytes) return relations;
  for (const element of elementsNamed(parseSourceXml(bytes), "Relationship")) {
    const [id, target] = [attributeNamed(element, "Id"), attributeNamed(element, "Target")];
    if (id === null || target === null || attributeNamed(element, "TargetMode") === "External") continue;
    relations.set(id, normalisedPath(target.startsWith("/") ? target : `${folder}/${target}`));
  }
  return relations;
}

function normalisedPath(path: string): string {
  const kept: string[] = [];
  for (const part of path.split("/")) {
    if (part === "..") kept.pop();
    else if (part !== "" && part !== ".") kept.push(part);
  }
  return kept.join("/");
}
