import type { StandsThere } from "@app/model/count-numbering/numbering";
import type { LabelledMarkup } from "@app/model/count-numbering/renumbering";
import { callEngine } from "@app/state/engine-access/adapterAccess";

/** A tag's text may stand on the markup that it belongs to as well: then the tag alone counts. */
export function labelledMarkups(): readonly LabelledMarkup[] {
  const comments = callEngine("Reading numbers", (engine) => engine.markupComments()) ?? [];
  const labelled = new Map<string, LabelledMarkup>();
  for (const { id, root, page, contents: text } of comments) {
    const key = `${root} ${text}`;
    if (id !== root || !labelled.has(key)) labelled.set(key, { id, root, page, text });
  }
  return [...labelled.values()];
}

/** The texts that markups of the drawing in front have, but for these ones: a copy begins with the text of its original. */
export function standingNumbers(except: readonly string[] = []): StandsThere {
  const texts = new Set<string>();
  for (const { id, root, page, text } of labelledMarkups()) {
    if (except.includes(id) || except.includes(root)) continue;
    texts.add(`drawing ${text}`);
    texts.add(`${page} ${text}`);
  }
  return (text, page) => texts.has(`${page ?? "drawing"} ${text}`);
}
