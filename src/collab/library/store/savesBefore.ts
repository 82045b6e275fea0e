import { newId } from "@quorvel/annotations/model/markupRecord";

/**
 * No server holds a file for one person while they save it: of two who save it at the same moment, the slower one replaces
 * what the other has just saved. So the text of the markups ends with the names of its save and of those that it builds on,
 * in a comment. Who finds theirs missing there knows that their changes were overlooked, not undone.
 */

const NAMES = /<!--saves ([\w -]+)-->$/;
/** Whose save is further back counts as overlooked: nothing of theirs goes. */
const MOST_NAMES = 100;

/** `known` are the texts that the drawing had in common with the library, one after the other. */
export function withSaves(xfdf: string, known: readonly (string | null)[]): string {
  const names = [...new Set(known.flatMap(savesOf)), newId()].slice(-MOST_NAMES);
  return `${xfdf}<!--saves ${names.join(" ")}-->`;
}

/** The newest of the texts that `text` builds on; undefined when it is none of them. */
export function newestBefore(text: string, known: readonly (string | null)[]): string | null | undefined {
  const names = new Set(savesOf(text));
  if (names.size === 0) return known.at(-1); // nobody can tell
  return known.findLast((one) => {
    const own = savesOf(one).at(-1);
    return own === undefined || names.has(own);
  });
}

/** From the first to its own. */
function savesOf(text: string | null): readonly string[] {
  return NAMES.exec(text?.slice(-MOST_NAMES * 40) ?? "")?.[1]?.split(" ") ?? [];
}
