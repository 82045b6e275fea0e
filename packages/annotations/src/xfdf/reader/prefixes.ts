import type { XmlElement } from "@quorvel/core/guardedXml";

const DECLARATION = "xmlns:";

/**
 * The child with the declarations of the prefixes that it uses and its parent declares. Kept elements are written
 * without the document that they came from, and other programs refuse a whole file for one undeclared prefix.
 */
export function withPrefixesOf(parent: XmlElement, child: XmlElement): XmlElement {
  const declarations = parent.attributes.filter(({ name }) => name.startsWith(DECLARATION));
  if (declarations.length === 0) return child;
  const used = prefixesIn(child);
  const missing = declarations.filter(
    ({ name }) => used.has(name.slice(DECLARATION.length)) && !child.attributes.some((own) => own.name === name),
  );
  return missing.length > 0 ? { ...child, attributes: [...child.attributes, ...missing] } : child;
}

function prefixesIn(root: XmlElement): Set<string> {
  const prefixes = new Set<string>();
  const pending = [root];
  for (let element = pending.pop(); element; element = pending.pop()) {
    for (const { name } of [element, ...element.attributes])
      prefixes.add(name.slice(0, Math.max(0, name.indexOf(":"))));
    for (const child of element.children) if (typeof child !== "string") pending.push(child);
  }
  return prefixes;
}
