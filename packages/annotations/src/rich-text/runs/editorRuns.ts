import { roundTo } from "@quorvel/core/geometry/numbers";
import { normaliseLineBreaks } from "../lineBreaks";
import {
  isRunFamily,
  isRunSize,
  normaliseRuns,
  RICH_TEXT_LIMITS,
  type RichTextRun,
  type RichTextStyle,
} from "./richTextRun";
import { elementStyle, NO_RUN_COLOUR } from "./runCss";
import { isBlockTag, isSkippedTag, tagName } from "./tags";

/** What is read of the editor's document tree; the page's own nodes fit. */
export interface EditorNode {
  readonly nodeType: number;
  readonly nodeName: string;
  readonly nodeValue: string | null;
  readonly childNodes: ArrayLike<EditorNode>;
  getAttribute?(name: string): string | null;
}

const ELEMENT_NODE = 1;
const TEXT_NODE = 3;

/** The attributes by which an element of the editor keeps what its look doesn't tell. */
export function runDataAttributes(run: RichTextStyle): Record<string, string> {
  const { size, family, bold, italic } = run;
  return {
    ...(size !== undefined && isRunSize(size) && { "data-run-size": String(roundTo(size, 4)) }),
    ...(isRunFamily(family) && { "data-run-family": family }),
    ...(bold === false && { "data-run-bold": "0" }),
    ...(italic === false && { "data-run-italic": "0" }),
  };
}

function readRunDataAttributes(element: EditorNode, style: RichTextStyle): RichTextStyle {
  const attribute = (name: string) => element.getAttribute?.(`data-run-${name}`) ?? "";
  const written = attribute("size");
  const size = /^\d{1,3}(?:\.\d{1,4})?$/.test(written) ? Number(written) : 0;
  const family = attribute("family");
  return {
    ...style,
    ...(isRunSize(size) && { size }),
    ...(isRunFamily(family) && { family }),
    ...(attribute("bold") === "0" && !style.bold && { bold: false }),
    ...(attribute("italic") === "0" && !style.italic && { italic: false }),
  };
}

/**
 * The runs of the text in the editor. A line break is given only once text or another break follows it: the last one
 * of a block or of the whole text just holds its line open, and the edge of a block breaks the line no second time.
 */
export function runsFromEditor(root: EditorNode): RichTextRun[] {
  const runs: RichTextRun[] = [];
  let started = false;
  let pendingBreak: RichTextStyle | null = null;

  const givePendingBreak = () => {
    if (pendingBreak) runs.push({ text: "\n", ...pendingBreak });
    pendingBreak = null;
    started = true;
  };

  const breakLine = () => {
    if (started) pendingBreak ??= {};
  };

  /** The browser also breaks lines by a character, where the field keeps its spaces. */
  const readText = (text: string, style: RichTextStyle) => {
    givePendingBreak();
    const endsLine = text.endsWith("\n");
    runs.push({ text: endsLine ? text.slice(0, -1) : text, ...style });
    if (endsLine) pendingBreak = style;
  };

  const walk = (parent: EditorNode, style: RichTextStyle, depth: number) => {
    if (depth > RICH_TEXT_LIMITS.depth) return;
    for (const node of Array.from(parent.childNodes)) {
      if (node.nodeType === TEXT_NODE && node.nodeValue) {
        readText(normaliseLineBreaks(node.nodeValue), style);
      } else if (node.nodeType === ELEMENT_NODE) {
        readElement(node, style, depth);
      }
    }
  };

  const readElement = (element: EditorNode, style: RichTextStyle, depth: number) => {
    const tag = tagName(element.nodeName);
    if (isSkippedTag(tag)) return;
    if (tag === "br") {
      givePendingBreak();
      pendingBreak = style;
      return;
    }
    if (isBlockTag(tag)) breakLine();
    walk(element, editorStyle(element, tag, style), depth + 1);
    if (isBlockTag(tag)) breakLine();
  };

  walk(root, {}, 1);
  return normaliseRuns(runs);
}

function editorStyle(element: EditorNode, tag: string, outer: RichTextStyle): RichTextStyle {
  const style = elementStyle(tag, (name) => element.getAttribute?.(name) ?? null, outer);
  const { colour, ...plain } = readRunDataAttributes(element, style);
  return colour && colour !== NO_RUN_COLOUR ? { ...plain, colour } : plain;
}
