import { type XmlElement, type XmlNode, xmlOrNull } from "@quorvel/core/guardedXml";
import { isBlockTag, tagName } from "../runs/tags";

const MAX_BODY_LENGTH = 64_000;
/** Elements may nest this deep below the body's parent. */
export const MAX_LEVEL = 64;

/** The elements of a rich text body under one root, or null when it is too long or isn't well-formed. */
export function readBody(body: string): XmlElement | null {
  if (body === "" || body.length > MAX_BODY_LENGTH) return null;
  const fragment = body.replace(/^\s*<\?xml.{0,200}?\?>/s, "");
  // Two levels more: the root itself, and one that callers tell apart from a malformed body.
  return xmlOrNull(`<rc>${fragment}</rc>`, { maxDepth: MAX_LEVEL + 2 });
}

/** The children of an element without the blanks that only part paragraphs from each other. */
export function writtenChildren({ children }: XmlElement): readonly XmlNode[] {
  return children.filter((node, index) => {
    const isBlank = typeof node === "string" && !/[^ \t\r\n]/.test(node);
    return !isBlank || !(isParagraph(children[index - 1]) || isParagraph(children[index + 1]));
  });
}

function isParagraph(node?: XmlNode): boolean {
  return typeof node === "object" && isBlockTag(tagName(node.name));
}
