import { roundTo } from "@quorvel/core/geometry/numbers";
import { localName, type XmlElement } from "@quorvel/core/guardedXml";
import type { WordRun } from "./model";
import { merged, officeAttribute, officeChild, switchOf } from "./officeValues";
import type { RunProps, WordStyles } from "./styles";

/** What was deleted or moved away, and what programs show that can't show the rest. */
const HIDDEN: ReadonlySet<string> = new Set(["fallback", "del", "movefrom"]);

const nameOf = ({ name }: XmlElement) => localName(name);

/** The elements of these names at any depth, in order, but for what isn't shown. */
export function* shownNamed(root: XmlElement, ...names: readonly string[]): Generator<XmlElement> {
  const pending = root.children.toReversed();
  for (let node = pending.pop(); node !== undefined; node = pending.pop()) {
    if (typeof node === "string") continue;
    const name = nameOf(node);
    if (HIDDEN.has(name) || (name === "r" && switchOf(officeChild(node, "rPr"), "vanish"))) continue;
    if (names.includes(name)) yield node;
    for (const child of node.children.toReversed()) pending.push(child);
  }
}

/** Whether a tracked change took the whole paragraph or table row away: it has no number, and leaves no gap. */
export function isDeleted(element: XmlElement): boolean {
  if (officeChild(officeChild(element, "trPr"), "del")) return true;
  const mark = officeChild(officeChild(element, "pPr"), "rPr");
  const isMarked = officeChild(mark, "del") !== null || officeChild(mark, "moveFrom") !== null;
  return isMarked && shownNamed(element, "r").next().done === true;
}

/** The runs of a paragraph; `base` is what its styles make of them. */
export function paragraphRuns(paragraph: XmlElement, base: RunProps, styles: WordStyles): WordRun[] {
  const runs: WordRun[] = [];
  const pPr = officeChild(paragraph, "pPr");
  const label = styles.hidesEnd(pPr) ? "" : styles.nextLabel(pPr);
  if (label) {
    const { bold, italic, size, font, color } = base;
    runs.push({ ...runOf({ bold, italic, size, font, color }), text: `${label} ` });
  }
  for (const element of shownNamed(paragraph, "r", "p")) {
    // A text box has paragraphs of its own.
    const text = nameOf(element) === "p" ? (runs.length > 0 ? "\n" : "") : textOf(element);
    if (text === "") continue;
    const rPr = officeChild(element, "rPr");
    const style = officeAttribute(officeChild(rPr, "rStyle"));
    const named = style === null ? {} : styles.propsOf(styles.styleChain("character", style));
    const props = merged<RunProps>(base, named, styles.rprOf(rPr));
    if (props.hidden) continue;
    const run = runOf(props);
    if (!props.smallCaps) runs.push({ ...run, text });
    else {
      const size = roundTo(run.size * 0.8, 2);
      for (const part of smallCapsSegs(text)) {
        runs.push(part.isSmall ? { ...run, size, text: part.text.toUpperCase() } : { ...run, text: part.text });
      }
    }
  }
  return runs;
}

export const USUAL_WORD_SIZE = 11;

function runOf(props: RunProps): Omit<WordRun, "text"> {
  const { bold = false, italic = false, size = USUAL_WORD_SIZE, font = "", color } = props;
  const { underline, underlineColor, strike, highlight, spacing } = props;
  return {
    ...{ bold, italic, size, font },
    ...(color && { color }),
    ...(underline && { underline }),
    ...(underline && underlineColor && { underlineColor }),
    ...(strike && { strike }),
    ...(highlight && { highlight }),
    ...(spacing && { spacing }),
  };
}

const TAB = "    ";
/** Stands in the text of runs where a new page begins. */
export const PAGE_BREAK = "\f";

function textOf(run: XmlElement): string {
  let text = "";
  for (const child of run.children) {
    if (typeof child === "string") continue;
    const name = nameOf(child);
    if (name === "t") text += officePlainText(child);
    else if (name === "tab") text += TAB;
    else if (name === "br" && officeAttribute(child, "type") === "page") text += PAGE_BREAK;
    else if (name === "br" || name === "cr") text += "\n";
    else if (name === "nobreakhyphen") text += "-";
    else if (name === "sym") text += symbolOf(child);
  }
  return text;
}

function symbolOf(element: XmlElement): string {
  const digits = officeAttribute(element, "char") ?? "";
  return /^[\da-f]{4}$/i.test(digits) ? String.fromCharCode(Number.parseInt(digits, 16)) : "";
}

/** The text of an element that holds nothing else, on one line. */
export function officePlainText({ children }: XmlElement): string {
  return children
    .filter((child) => typeof child === "string")
    .join("")
    .replace(/[\t\r\n]+/g, " ");
}

interface CapsPart {
  text: string;
  readonly isSmall: boolean;
}

/** Parts the small letters from the others. Blanks belong to what is before them. */
export function smallCapsSegs(text: string): readonly CapsPart[] {
  const parts: CapsPart[] = [];
  for (const character of text) {
    const last = parts.at(-1);
    const isSmall = character !== character.toUpperCase();
    if (last && (/\s/.test(character) || last.isSmall === isSmall)) last.text += character;
    else parts.push({ text: character, isSmall });
  }
  return parts;
}
