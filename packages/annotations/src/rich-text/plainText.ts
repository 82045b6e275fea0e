import type { XmlElement, XmlNode } from "@quorvel/core/guardedXml";
import { isBlockTag, isSkippedTag, tagName } from "./runs/tags";
import { writtenChildren } from "./styled/body";

/** The text of a rich text element, however long and deep, with a line for each paragraph. */
export function plainTextOf(root: XmlElement): string {
  let text = "";
  let breaks = false;
  /** Null stands for the edge of a paragraph. */
  const pending: (XmlNode | null)[] = [root];
  while (pending.length > 0) {
    const node = pending.pop() ?? null;
    const tag = node === null || typeof node === "string" ? "" : tagName(node.name);
    if (node === null) {
      breaks = text !== "";
    } else if (typeof node === "string" || tag === "br") {
      text += (breaks ? "\n" : "") + (typeof node === "string" ? node : "\n");
      breaks = false;
    } else if (!isSkippedTag(tag)) {
      const edge = isBlockTag(tag) ? [null] : [];
      const inside = node.children.length > 0 ? writtenChildren(node).toReversed() : [""];
      for (const part of [...edge, ...inside, ...edge]) pending.push(part);
    }
  }
  return text;
}
