import { canvasFont } from "@quorvel/viewer/painting/canvasFont";
import { type CharacterStyles, charStylesToRuns } from "./characterStyles";
import type { EditedText } from "./textEditHistory";

/** Reading and writing what stands in the element that is typed in. Its text nodes hold the whole text. */

const DEFAULT_SIZE = 12;

/** Without a selection inside the surface, the caret stands at the end. */
export function selectionState(surface: HTMLElement): EditedText {
  const text = surface.textContent;
  const selection = surface.ownerDocument.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  if (!range || !surface.contains(range.startContainer) || !surface.contains(range.endContainer)) {
    return { text, start: text.length, end: text.length };
  }
  const offsetOf = (node: Node, offset: number) => {
    const before = surface.ownerDocument.createRange();
    before.selectNodeContents(surface);
    before.setEnd(node, offset);
    return before.toString().length;
  };
  return {
    text,
    start: offsetOf(range.startContainer, range.startOffset),
    end: offsetOf(range.endContainer, range.endOffset),
  };
}

export function selectText(surface: HTMLElement, start: number, end: number): void {
  const selection = surface.ownerDocument.getSelection();
  const [from, to] = [placeOf(surface, start), placeOf(surface, end)];
  selection?.setBaseAndExtent(from.node, from.offset, to.node, to.offset);
}

/** The text node that holds an offset. At the edge of two it is the first, whose style typing goes on in. */
function placeOf(surface: HTMLElement, offset: number): { readonly node: Node; readonly offset: number } {
  const nodes = surface.ownerDocument.createTreeWalker(surface, NodeFilter.SHOW_TEXT);
  let left = offset;
  let last: Node | null = null;
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    const length = node.nodeValue!.length;
    if (left <= length) return { node, offset: left };
    left -= length;
    last = node;
  }
  return last ? { node: last, offset: last.nodeValue!.length } : { node: surface, offset: 0 };
}

/** Draws the text anew, each run of characters in its style. */
export function renderRuns(surface: HTMLElement, text: string, styles: CharacterStyles, fontSize = DEFAULT_SIZE): void {
  const { ownerDocument: page } = surface;
  const nodes = charStylesToRuns(text, styles).map(({ text: part, ...style }) => {
    if (Object.keys(style).length === 0) return page.createTextNode(part);
    const span = page.createElement("span");
    span.dataset.run = "";
    span.textContent = part;
    const { bold, italic, underline, strike, colour, size, family } = style;
    if (bold !== undefined) span.style.fontWeight = bold ? "700" : "400";
    if (italic !== undefined) span.style.fontStyle = italic ? "italic" : "normal";
    const lines = [underline && "underline", strike && "line-through"].filter(Boolean).join(" ");
    if (lines) span.style.textDecorationLine = lines;
    if (colour) span.style.color = colour;
    if (size !== undefined) span.style.fontSize = `${Math.min(144, Math.max(1, size)) / fontSize}em`;
    if (family) span.style.fontFamily = cssFamily(family);
    return span;
  });
  surface.replaceChildren(...nodes);
}

/** The family with what stands in for it, as the sheets are drawn. */
export function cssFamily(family: string): string {
  return canvasFont({ family, size: 1 }).slice("1px ".length);
}
