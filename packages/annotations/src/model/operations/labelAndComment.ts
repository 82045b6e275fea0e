// The text of a measurement is its label, and what people write about it stands in its data. Other programs have one
// text for both.
import { normaliseLineBreaks } from "../../rich-text/lineBreaks";
import { MARKUP_DATA_KEYS } from "../dataKeys";
import type { Annotation } from "../markupRecord";
import { readComment } from "../reviewData";
import { takeoffKindOf } from "./takeoff";

/** The text of measurements and angles is their label: what people write on them stands elsewhere. */
export function carriesLabel(markup: Annotation): boolean {
  return markup.measure !== null || takeoffKindOf(markup) === "angle";
}

/** All words of a markup: the label first, and the comment under it. */
export function labelAndComment(markup: Annotation): string {
  const { contents, data } = markup;
  const comment = carriesLabel(markup) ? readComment(data[MARKUP_DATA_KEYS.comment]) : "";
  if (!comment || comment === contents) return contents;
  return contents ? `${contents}\n${comment}` : comment;
}

/** A markup whose text has the comment, too, as a text for other programs has it: the label alone is its text here. */
export function withLabelAlone(markup: Annotation): Annotation {
  const { contents, data, measure } = markup;
  if (!contents.includes("\n") || !carriesLabel(markup)) return markup;
  const ending = `\n${readComment(data[MARKUP_DATA_KEYS.comment])}`;
  const isLabelKnown = measure !== null && measure.label !== "" && contents.startsWith(`${measure.label}\n`);
  if (!isLabelKnown && (ending === "\n" || !contents.endsWith(ending))) return markup;
  const label = isLabelKnown ? measure.label : contents.slice(0, -ending.length);
  const labelled = {
    ...markup,
    contents: label,
    measure: measure?.label === contents ? { ...measure, label } : measure,
  };
  return withTextElsewhere(labelled, contents);
}

/**
 * A markup with the text that another program gave it: what isn't the label is the comment. Where that holds none, the
 * comment of before stays, since older files don't have it in their text. Its label may have been another one.
 */
export function withTextElsewhere(markup: Annotation, text: string, formerLabel = markup.contents): Annotation {
  const [words, ...labels] = [text, formerLabel, markup.contents].map((value) => normaliseLineBreaks(value).trim());
  const label = labels.find((known) => known && beginsWithLabel(words, known));
  const comment = label
    ? words
        .slice(label.length)
        .replace(/^[,;:]/, "")
        .trim()
    : textParts(words).comment;
  return comment ? withComment(markup, comment) : markup;
}

/** "5 m" isn't the label of "5 mm wide", nor of "5 m 20 cm". */
function beginsWithLabel(words: string, label: string): boolean {
  const [line] = words.slice(label.length).split("\n", 1);
  return words.startsWith(label) && !/^[\p{L}\p{N}]/u.test(line) && (!line || !isFigure(words.split("\n", 1)[0]));
}

/**
 * A measurement that another program made, with what isn't its label as its comment. One that was saved here since can have
 * a label of any words, but not of several lines.
 */
export function withCommentApart(markup: Annotation, isForeign = true): Annotation {
  const { comment: known, precision } = MARKUP_DATA_KEYS;
  const { data, measure, contents } = markup;
  // What was measured here has a precision of its own, and a label that may be any words.
  if (!carriesLabel(markup) || data[known] !== undefined || data[precision] !== undefined) return markup;
  const { label, comment } = textParts(normaliseLineBreaks(contents));
  if (!comment || (!label && !isForeign)) return markup;
  const commented = withComment(markup, comment);
  if (!label) return commented;
  const labelled = measure?.label === contents ? { ...measure, label } : measure;
  return { ...commented, contents: label, richContents: null, measure: labelled };
}

function withComment(markup: Annotation, comment: string): Annotation {
  if (comment === readComment(markup.data[MARKUP_DATA_KEYS.comment])) return markup;
  return { ...markup, data: { ...markup.data, [MARKUP_DATA_KEYS.comment]: comment } };
}

function textParts(text: string): { readonly label: string; readonly comment: string } {
  const lines = text.split("\n");
  const at = lines.findIndex(isFigure);
  const others = lines.filter((_, line) => line !== at);
  return { label: lines[at]?.trim() ?? "", comment: others.join("\n").trim() };
}

const UNIT =
  "(?:(?:sq|cu)\\.?\\s?)?(?:[mcdk]?m|in(?:ch(?:es)?)?|ft|f(?:oo|ee)t|y(?:ar)?ds?|mi(?:les?)?|met(?:re|er)s?|ac(?:res?)?|ha|pt|['\"′″])[²³23]?";
const NUMBER = "\\d[\\d\\s.,]*(?:[-\\s]\\d+\\/\\d+)?";
/** "10.43 sq m", "R 1.2 m", "5' 6 1/2\"", "30.7°", "21 %": a lone figure with a unit, however a program writes it. */
const FIGURE = new RegExp(`^(?:[a-zØ⌀∠⌒]{1,2}\\s?[=:]?\\s?)?[-−+~≈]?(?:${NUMBER}\\s?(?:${UNIT}|%|°)[\\s-]*)+$`, "iu");

/** Longer lines are no figures, and cost nothing to look at. */
const LONGEST_FIGURE = 40;

const isFigure = (line: string) => line.length <= LONGEST_FIGURE && FIGURE.test(line.trim());
