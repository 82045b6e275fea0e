import type { XmlElement } from "@quorvel/core/guardedXml";
import { romanNumber } from "@quorvel/core/romanNumber";
import { childrenNamed } from "../source-files/packageXml";
import { officeAttribute, officeChild, officeNumber } from "./officeValues";

interface ListLevel {
  readonly start: number;
  readonly format: string;
  /** The label, with "%1" where the number of the first level goes. */
  readonly text: string;
}

interface WordList {
  /** Lists of one kind go on counting where the last one ended. */
  readonly counts: (number | undefined)[];
  readonly levels: ReadonlyMap<number, ListLevel>;
  /** Where this one starts anew all the same. */
  readonly restarts: Map<number, number>;
}

const DEEPEST = 8;
const BULLET = "•";

/** The numbers and bullets before the paragraphs of lists. They count up as the paragraphs are read. */
export class WordNumbering {
  readonly #lists = new Map<string, WordList>();

  constructor(root: XmlElement | null) {
    if (!root) return;
    const kinds = new Map(
      childrenNamed(root, "abstractNum").map((kind) => [
        officeAttribute(kind, "abstractNumId"),
        { counts: [], levels: new Map(childrenNamed(kind, "lvl").map(levelOf)) },
      ]),
    );
    for (const element of childrenNamed(root, "num")) {
      const kind = kinds.get(officeAttribute(officeChild(element, "abstractNumId")));
      if (!kind) continue;
      const restarts = new Map<number, number>();
      for (const override of childrenNamed(element, "lvlOverride")) {
        const start = officeNumber(officeChild(override, "startOverride"));
        if (start !== null) restarts.set(officeNumber(override, "ilvl") ?? 0, start);
      }
      this.#lists.set(officeAttribute(element, "numId") ?? "", { ...kind, restarts });
    }
  }

  /** The label of the next paragraph of a list; empty where it shows none. */
  next(id: string, level: number): string {
    const list = this.#lists.get(id);
    const own = list?.levels.get(level);
    if (!list || !own || level > DEEPEST) return "";
    const { counts, levels, restarts } = list;
    counts[level] = restarts.get(level) ?? (counts[level] ?? own.start - 1) + 1;
    restarts.delete(level);
    counts.length = level + 1;
    if (own.format === "bullet") return /^[\p{Co}\s]*$/u.test(own.text) ? BULLET : own.text;
    return own.text.replace(/%([1-9])/g, (_, digit: string) => {
      const at = Number(digit) - 1;
      const { start = 1, format = "decimal" } = levels.get(at) ?? {};
      return numberText(counts[at] ?? start, format);
    });
  }
}

function levelOf(element: XmlElement): [number, ListLevel] {
  return [
    officeNumber(element, "ilvl") ?? 0,
    {
      start: officeNumber(officeChild(element, "start")) ?? 0,
      format: officeAttribute(officeChild(element, "numFmt")) ?? "decimal",
      text: officeAttribute(officeChild(element, "lvlText")) ?? "",
    },
  ];
}

const MOST_IN_LETTERS = 1000;

function numberText(number: number, format: string): string {
  if (format !== "none" && !(number >= 1 && number <= MOST_IN_LETTERS)) return String(number);
  switch (format) {
    case "none":
      return "";
    case "decimalZero":
      return String(number).padStart(2, "0");
    case "lowerLetter":
      return letters(number).toLowerCase();
    case "upperLetter":
      return letters(number);
    case "lowerRoman":
      return romanNumber(number).toLowerCase();
    case "upperRoman":
      return romanNumber(number);
    default:
      return String(number);
  }
}

/** A to Z, then AA to ZZ, and so on. */
function letters(number: number): string {
  return String.fromCharCode(65 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
}
