import {
  lastSheetNumberInText,
  sheetNumberPrefix,
  titleBlockWords,
  withoutPunctuation,
} from "../../sheets/sheetNumbers";
import { cleanSetText } from "../set-file/setText";

const MAX_TITLE = 80;
const MAX_TITLE_WORDS = 8;
/** So many sheets of one discipline make a list of drawings, not a title block. */
const LISTED_SHEETS = 4;

const REVISION_LABEL = /^rev(?:ision)?\.?:?$/i;
/** A, P01, C2, 12. */
const REVISION = /^(?=.{1,4}$)[a-z]{0,2}\d{0,3}[a-z]?$/i;
const LABEL =
  /^(?:rev|revision|scale|drawn|checked|date|sheet|dwg|drawing|project|client|job|size|status|issue|by|no|title)[.:]?$/i;

export interface TitleBlock {
  readonly number: string;
  readonly title: string;
  readonly revision: string;
}

/**
 * Null for a text without a sheet number, and for a list of sheets. A number that is known already is looked for first:
 * numbers that were stamped on the sheet can stand behind it.
 */
export function readTitleBlock(text: string, known = ""): TitleBlock | null {
  const words = titleBlockWords(text);
  const revision = takeRevision(words);
  const others = words.filter((word) => !isWrittenLike(withoutPunctuation(word), revision));
  const number =
    words.map(withoutPunctuation).find((word) => word !== "" && word === known) ??
    lastSheetNumberInText(others.join(" ")) ??
    lastSheetNumberInText(words.join(" "));
  if (number === null || isSheetList(words, number)) return null;
  return { number, title: titleBeside(words, number), revision };
}

/** Takes the first revision and its label out of the words. */
function takeRevision(words: string[]): string {
  const label = words.findIndex(
    (word, index) => REVISION_LABEL.test(word) && REVISION.test(withoutPunctuation(words[index + 1] ?? "")),
  );
  return label < 0 ? "" : withoutPunctuation(words.splice(label, 2)[1]);
}

/** Title blocks list their earlier revisions, too: next to P03, P01 is one of them and hardly a sheet. */
function isWrittenLike(word: string, revision: string): boolean {
  const form = (text: string) => text.toUpperCase().replace(/\d/g, "0");
  return form(word) === form(revision);
}

function isSheetList(words: readonly string[], number: string): boolean {
  const letters = sheetNumberPrefix(number);
  const sheets = words
    .map((word) => withoutPunctuation(word).toUpperCase())
    .filter((word) => sheetNumberPrefix(word) === letters);
  return new Set(sheets).size >= LISTED_SHEETS;
}

/** The words after the number, else those before it, up to the next label. */
function titleBeside(words: readonly string[], number: string): string {
  const place = words.findLastIndex((word) => withoutPunctuation(word) === number);
  const after = untilLabel(words.slice(place + 1));
  const title = after.length > 0 ? after : untilLabel(words.slice(0, place).reverse()).reverse();
  return cleanSetText(title.join(" "), MAX_TITLE);
}

function untilLabel(words: readonly string[]): string[] {
  const isLabel = (word: string) => word.endsWith(":") || LABEL.test(withoutPunctuation(word));
  const end = words.findIndex(isLabel);
  return words.slice(0, end < 0 ? undefined : end).slice(0, MAX_TITLE_WORDS);
}
