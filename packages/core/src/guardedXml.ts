import { SaxesParser } from "saxes";
import { isSameName } from "./isSameName";

/** An element as written: names keep their prefix, attributes their order, values are decoded. */
export interface XmlElement {
  readonly name: string;
  readonly attributes: readonly XmlAttribute[];
  readonly children: readonly XmlNode[];
}

export interface XmlAttribute {
  readonly name: string;
  readonly value: string;
}

export type XmlNode = XmlElement | string;

/** The only error that reading XML raises. */
export class XmlError extends Error {
  override readonly name = "XmlError";
}

const DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>';
const TYPE_OR_ENTITY_DECLARATION = /<!\s*(?:DOCTYPE|ENTITY)/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters that XML forbids.
const FORBIDDEN_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;
const LONE_SURROGATES = /\p{Surrogate}/gu;
const CHARACTER_REFERENCES = /&#(x?[\da-f]+);/gi;
/** Without a prototype, so that a reference such as "&constructor;" finds nothing. */
const ENTITIES: Record<string, string> = Object.assign(Object.create(null), {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
});

export interface XmlOptions {
  /** The root element has depth 1. */
  readonly maxDepth?: number;
  /** Keeps the line breaks and blanks between elements, for formats in which they may be text. */
  readonly keepsLayout?: boolean;
}

/** Reads XML that came from outside. */
export function parseXml(text: string, options: XmlOptions = {}): XmlElement {
  if (typeof text !== "string") throw new XmlError("XML input must be a string");
  refuseDeclarations(text);
  const cleaned = withoutForbidden(withoutForbiddenReferences(text)).replace(/^\ufeff/, "");
  // Cleaning can join the parts of a declaration that a forbidden character kept apart.
  refuseDeclarations(cleaned);
  return buildTree(cleaned, options);
}

/** As `parseXml`, but null for a text that is no XML. */
export function xmlOrNull(text: string, options?: XmlOptions): XmlElement | null {
  try {
    return parseXml(text, options);
  } catch (error) {
    if (error instanceof XmlError) return null;
    throw error;
  }
}

function withoutForbidden(text: string): string {
  return text.replace(FORBIDDEN_CHARACTERS, "").replace(LONE_SURROGATES, "\ufffd");
}

/** Some programs write control characters as references, and emoji as two: one of them would fail the whole file. */
function withoutForbiddenReferences(text: string): string {
  return text.replace(CHARACTER_REFERENCES, (reference, digits: string) => {
    const code = Number(`0${digits}`);
    const unit = code <= 0xffff ? String.fromCharCode(code) : "";
    return withoutForbidden(unit) === unit ? reference : unit;
  });
}

function refuseDeclarations(text: string): void {
  if (TYPE_OR_ENTITY_DECLARATION.test(text)) {
    throw new XmlError("XML with a DOCTYPE or ENTITY declaration is refused");
  }
}

interface OpenElement {
  readonly name: string;
  readonly attributes: readonly XmlAttribute[];
  children: XmlNode[];
}

/** Nothing here or below calls itself: files may nest deeper than the call stack reaches. */
function buildTree(text: string, { maxDepth = Number.POSITIVE_INFINITY, keepsLayout }: XmlOptions): XmlElement {
  const open: OpenElement[] = [];
  let attributes: XmlAttribute[] = [];
  let root: XmlElement | null = null;

  const addText = (part: string) => {
    const children = open.at(-1)?.children;
    if (!children) return;
    const last = children.at(-1);
    if (typeof last === "string") children[children.length - 1] = last + part;
    else children.push(part);
  };

  // XML 1.1 would let references bring the forbidden characters back in.
  const parser = new SaxesParser({ defaultXMLVersion: "1.0", forceXMLVersion: true });
  parser.ENTITIES = ENTITIES;
  parser.on("error", ({ message }) => {
    throw new XmlError(`Malformed XML: ${message}`);
  });
  parser.on("attribute", ({ name, value }) => attributes.push({ name, value }));
  parser.on("opentag", ({ name }) => {
    if (open.length >= maxDepth) throw new XmlError(`elements nest deeper than ${maxDepth}`);
    const element: OpenElement = { name, attributes, children: [] };
    attributes = [];
    root ??= element;
    open.at(-1)?.children.push(element);
    open.push(element);
  });
  parser.on("closetag", () => {
    const element = open.pop()!;
    if (!keepsLayout) element.children = withoutLayout(element.children);
  });
  parser.on("text", addText);
  parser.on("cdata", addText);

  parser.write(text);
  if (!root) throw new XmlError("Malformed XML: no root element");
  parser.close();
  return root;
}

function isElement(node: XmlNode): node is XmlElement {
  return typeof node !== "string";
}

/** Line breaks with their indentation lay out elements where no text is; a blank alone parts the words of two. */
function withoutLayout(children: XmlNode[]): XmlNode[] {
  const holdsText = children.some((node) => typeof node === "string" && /[^ \t\r\n]/.test(node));
  return holdsText ? children : children.filter((node) => isElement(node) || !/[\r\n]/.test(node));
}

export function serializeXml(root: XmlElement, { declaration = false }: { declaration?: boolean } = {}): string {
  const parts = declaration ? [DECLARATION] : [];
  const open: { readonly element: XmlElement; next: number }[] = [];
  const write = (node: XmlNode) => {
    if (typeof node === "string") {
      parts.push(escapeXmlText(node));
      return;
    }
    parts.push(`<${node.name}${node.attributes.map(attributeText).join("")}${node.children.length === 0 ? "/>" : ">"}`);
    if (node.children.length > 0) open.push({ element: node, next: 0 });
  };

  write(root);
  for (let top = open.at(-1); top; top = open.at(-1)) {
    const { element } = top;
    if (top.next < element.children.length) {
      write(element.children[top.next++]);
    } else {
      parts.push(`</${element.name}>`);
      open.pop();
    }
  }
  return parts.join("");
}

/** The element as `parseXml` gives it back from its own text, for texts that come from elsewhere than XML. */
export function asParsed(element: XmlElement): XmlElement {
  const children = element.children
    .map((node) => (isElement(node) ? asParsed(node) : withoutForbidden(node).replace(/\r\n?/g, "\n")))
    .filter((node) => node !== "");
  const attributes = element.attributes.map(({ name, value }) => ({
    name,
    value: withoutForbidden(value).replaceAll("\r\n", "\n"),
  }));
  return { name: element.name, attributes, children: withoutLayout(children) };
}

/** Without the characters for which other programs would refuse the whole file. */
export function escapeXmlText(text: string): string {
  return withoutForbidden(text).replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

/** As `escapeXmlText`, which may also stand in an attribute. */
export function escapeXmlValue(text: string): string {
  return escapeXmlText(text).replaceAll('"', "&quot;");
}

/** Readers turn raw line breaks and tabs in attributes into blanks, so they are written as references. */
function attributeText({ name, value }: XmlAttribute): string {
  const escaped = escapeXmlValue(value).replace(/\r?\n/g, "&#10;").replaceAll("\r", "&#13;").replaceAll("\t", "&#9;");
  return ` ${name}="${escaped}"`;
}

/** An attribute of exactly that name wins over one that differs in case. */
export function attributeOf(element: XmlElement, name: string): string | null {
  return element.attributes[attributeIndex(element, name)]?.value ?? null;
}

function attributeIndex({ attributes }: XmlElement, name: string): number {
  const exact = attributes.findIndex((attribute) => attribute.name === name);
  return exact >= 0 ? exact : attributes.findIndex((attribute) => isSameName(attribute.name, name));
}

/** The name without its prefix, in lower case. */
export function localName(name: string): string {
  return name.slice(name.indexOf(":") + 1).toLowerCase();
}

export function childElements(element: XmlElement): XmlElement[] {
  return element.children.filter(isElement);
}

/** The elements that stand in a text one after the other; none when it is no XML. */
export function elementsInText(text: string): XmlElement[] {
  const root = xmlOrNull(`<elements>${text}</elements>`);
  return root ? childElements(root) : [];
}

/** The first child element of that local name, in any case. */
export function childNamed(element: XmlElement, name: string): XmlElement | null {
  const wanted = name.toLowerCase();
  return childElements(element).find((child) => localName(child.name) === wanted) ?? null;
}

/** All text inside the node, in order. */
export function textOf(node: XmlNode): string {
  const pending = [node];
  let text = "";
  for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
    if (typeof next === "string") text += next;
    else for (let index = next.children.length - 1; index >= 0; index--) pending.push(next.children[index]);
  }
  return text;
}

export type AttributeValue = string | number | boolean | null | undefined;

/** Pairs without a value are left out. */
export function makeElement(
  name: string,
  pairs: Iterable<readonly [name: string, value: AttributeValue]> = [],
  children: readonly XmlNode[] = [],
): XmlElement {
  const attributes: XmlAttribute[] = [];
  for (const [key, value] of pairs) {
    if (value !== null && value !== undefined) attributes.push({ name: key, value: String(value) });
  }
  return { name, attributes, children };
}

/** An element that holds a value as JSON. */
export function makeJsonElement(name: string, value: unknown): XmlElement {
  return makeElement(name, [], [JSON.stringify(value)]);
}

/** A copy in which `attributeOf` gives that value; a replaced attribute keeps its place and its name as written. */
export function withAttribute(element: XmlElement, name: string, value: string | null): XmlElement {
  if (value === null) {
    return { ...element, attributes: element.attributes.filter((attribute) => !isSameName(attribute.name, name)) };
  }
  const index = attributeIndex(element, name);
  if (index < 0) return { ...element, attributes: [...element.attributes, { name, value }] };
  return { ...element, attributes: element.attributes.with(index, { name: element.attributes[index].name, value }) };
}
