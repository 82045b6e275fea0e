/*
 * Reads a rich text body into styled runs and then cuts the plain contents along them, so the body
 * gives the styles and the contents give the text. The walk goes depth first and lays each
 * element's style over the one it inherits, while appendRun joins neighbours of the same style.
 * Null from any stage, be it malformed XML, a limit or a text that doesn't match, ends the whole
 * reading.
 */
import { makeColour } from "@quorvel/core/geometry/colour";
import { clamp } from "@quorvel/core/geometry/numbers";
import { attributeOf, localName, type XmlElement, type XmlNode } from "@quorvel/core/guardedXml";
import { cssColourChannels, cssDeclarations, decorationLines, isBoldWeight, STYLE_OF_TAG } from "../css";
import { normaliseLineBreaks, withPlainBreaks } from "../lineBreaks";
import { MAX_LEVEL, readBody, writtenChildren } from "./body";
import { standardFamily } from "./families";
import { appendRun, type RunStyle, type StyledRun } from "./runStyle";

const MAX_RUNS = 400;
const MIN_SIZE = 1;
const MAX_SIZE = 144;

/** The styled runs of a rich text body, or null when it can't be read or doesn't hold the plain contents. */
export function parseRichText(body: string | null, contents: string): StyledRun[] | null {
  const root = readBody(body ?? "");
  const runs = root && readRuns(root);
  return runs && matchContents(runs, contents);
}

function readRuns(root: XmlElement): StyledRun[] | null {
  const runs: StyledRun[] = [];
  let sawParagraph = false;

  // The count is checked after adding, so 400 runs pass and the 401st ends the walk. Text that
  // joins the last run costs nothing.
  const append = (text: string, style: RunStyle): boolean => {
    if (text !== "") appendRun(runs, text, style);
    return runs.length <= MAX_RUNS;
  };

  /** False ends the reading: the body is beyond a limit. */
  const walk = (node: XmlNode, style: RunStyle, level: number): boolean => {
    if (typeof node === "string") return append(node, style);
    if (level > MAX_LEVEL) return false;
    const name = localName(node.name);
    if (name === "br") return append("\n", style);
    if (name === "p" || name === "div") {
      // The break goes before each paragraph but the first, in the style around the paragraph and
      // not in its own.
      if (sawParagraph && !append("\n", style)) return false;
      sawParagraph = true;
    }
    const inner = name === "body" ? style : { ...style, ...ownStyle(node) };
    return writtenChildren(node).every((child) => walk(child, inner, level + 1));
  };

  return writtenChildren(root).every((child) => walk(child, {}, 1)) ? runs : null;
}

/** The runs with the text of the contents; null when they say something else. Programs keep blanks in a row as hard ones. */
function matchContents(runs: readonly StyledRun[], contents: string): StyledRun[] | null {
  const wanted = normaliseLineBreaks(contents);
  const found = withPlainBreaks(runs);
  const text = withPlainBlanks(found.map((run) => run.text).join(""));
  // One break more than the contents have is accepted, as when a body ends in a br element.
  if (text !== withPlainBlanks(wanted) && text !== `${withPlainBlanks(wanted)}\n`) return null;
  let end = 0;
  const written = found.map((run) => {
    // Both texts have the same length up to that last break, because hard blanks are swapped one
    // for one, so the offsets fit. For "One" and a bold break over the contents "One", the slices
    // are 0 to 3 and an empty one, which is dropped below.
    const start = end;
    end += run.text.length;
    return { text: wanted.slice(start, end), style: run.style };
  });
  const shown = written.filter((run) => run.text !== "");
  return shown.length > 0 ? shown : null;
}

function withPlainBlanks(text: string): string {
  return text.replaceAll("\u00a0", " ");
}

function ownStyle(element: XmlElement): RunStyle {
  const flag = STYLE_OF_TAG.get(localName(element.name));
  const declared = cssDeclarations(attributeOf(element, "style") ?? "").map(declaredStyle);
  // Later members win: the tag comes first and then the declarations in their order, so a b
  // element with font-weight:normal is not bold.
  return Object.assign(flag ? { [flag]: true } : {}, ...declared);
}

function declaredStyle([property, value]: readonly [string, string]): RunStyle {
  switch (property) {
    case "font-weight":
      return { bold: isBoldWeight(value) };
    case "font-style":
      return { italic: value === "italic" || value === "oblique" };
    case "text-decoration":
    case "text-decoration-line":
      return decorationLines(value);
    case "color": {
      const channels = cssColourChannels(value);
      return channels ? { colour: makeColour(...channels) } : {};
    }
    case "font-size": {
      const size = pointSize(value);
      return size ? { size } : {};
    }
    case "font-family": {
      const family = standardFamily(value);
      return family ? { family } : {};
    }
    default:
      return {};
  }
}

function pointSize(value: string): number | null {
  const match = /^(\d{1,4}(?:\.\d{1,4})?)\s*(pt|px)?$/.exec(value);
  if (!match) return null;
  const points = Number(match[1]) * (match[2] === "px" ? 0.75 : 1);
  // 16px gives 12 points and 200pt is cut to 144, but 0 counts as no size instead of being raised
  // to 1.
  return points > 0 ? clamp(points, MIN_SIZE, MAX_SIZE) : null;
}
