import { attributeOf, elementsInText } from "@quorvel/core/guardedXml";
import { MARKUPS_END, MARKUPS_START } from "./documents";

/** Two states of the markups of one drawing. */
export interface DifferingMarkups {
  /** Both texts, without the markups that are the same in both. */
  readonly texts: readonly [string, string];
  /** All that each of them has, from back to front, with the review notes. */
  readonly ids: readonly [readonly string[], readonly string[]];
}

/** Compares texts that were written here. A drawing has thousands of markups, and to read them all takes seconds. */
export function differingMarkups(before: string, after: string): DifferingMarkups {
  const [then, now] = [takenApart(before), takenApart(after)];
  const differing = new Set<string>();
  for (const id of new Set([...then.markups.keys(), ...now.markups.keys()])) {
    const states = [then.markups.get(id), now.markups.get(id)];
    if (states[0]?.text === states[1]?.text) continue;
    differing.add(id);
    for (const state of states) if (state?.answered) differing.add(state.answered); // a review note is read into its markup
  }
  return {
    texts: [withMarkups(then, differing), withMarkups(now, differing)],
    ids: [[...then.markups.keys()], [...now.markups.keys()]],
  };
}

interface MarkupText {
  readonly text: string;
  /** The id of the markup that this one answers. */
  readonly answered: string | null;
}

interface TakenApart {
  readonly head: string;
  readonly markups: ReadonlyMap<string, MarkupText>;
  readonly tail: string;
}

/** What we write has these signs nowhere else. */
const TAG = /<[^>]*>/g;

function takenApart(text: string): TakenApart {
  const start = text.indexOf(MARKUPS_START);
  const end = text.indexOf(MARKUPS_END, start);
  const markups = new Map<string, MarkupText>();
  if (start < 0 || end < 0) return { head: text, markups, tail: "" };
  const first = start + MARKUPS_START.length;
  TAG.lastIndex = first;
  let depth = 0;
  let from = first;
  let opening = "";
  for (let found = TAG.exec(text); found && found.index < end; found = TAG.exec(text)) {
    const [tag] = found;
    if (depth === 0) [from, opening] = [found.index, tag];
    if (tag.startsWith("</")) depth--;
    else if (!tag.endsWith("/>")) depth++;
    if (depth > 0) continue;
    const markup = text.slice(from, TAG.lastIndex);
    markups.set(valueIn(opening, "name") ?? markup, { text: markup, answered: valueIn(opening, "inreplyto") });
  }
  return { head: text.slice(0, first), markups, tail: text.slice(end) };
}

function valueIn(tag: string, name: string): string | null {
  const start = tag.indexOf(` ${name}="`);
  if (start < 0) return null;
  const from = start + name.length + 3;
  const value = tag.slice(from, tag.indexOf('"', from));
  if (!value.includes("&")) return value;
  return attributeOf(elementsInText(`<a name="${value}"/>`)[0]!, "name");
}

function withMarkups({ head, markups, tail }: TakenApart, ids: ReadonlySet<string>): string {
  const kept = [...markups].filter(([id, { answered }]) => ids.has(id) || (answered !== null && ids.has(answered)));
  return `${head}${kept.map(([, { text }]) => text).join("")}${tail}`;
}
