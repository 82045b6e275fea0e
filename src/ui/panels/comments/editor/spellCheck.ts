/** The texts of a drawing whose spelling is checked: its comments, replies, text boxes and form fields. */
import { setText, spellFields } from "@app/forms/fieldTexts";
import type { MarkupRow } from "@app/model/markupRow";
import { checkSpelling } from "@app/spell/checker/checker";
import { findSpellWords, type SpellWord } from "@app/spell/checker/spellWords";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { hasRunStyle, type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { runsToRichText } from "@quorvel/annotations/rich-text/runs/writeRuns";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { canEditMarkup } from "@quorvel/tools/selection/markupSelection";

interface SpellItemText {
  readonly text: string;
  readonly rich?: readonly RichTextRun[];
}

export interface SpellItem extends SpellItemText {
  /** Of the markup or the reply; of a field "field:" and its name. */
  readonly id: string;
  readonly page: PageNumber;
  readonly kind?: "reply" | "field";
  /** The markup that shows the text; null for a field. */
  readonly markup: string | null;
}

export interface MisspeltWord extends SpellWord {
  readonly item: SpellItem;
}

/** Where the search for the next word begins. */
export interface SpellPlace {
  readonly id: string | null;
  readonly offset: number;
}

export const FIRST_PLACE: SpellPlace = { id: null, offset: 0 };

const FIELD = "field:";
/** More than any text has. */
const ALL_WORDS = 100_000;
/** Texts whose words are checked at once. */
const PORTION = 200;

/** All that may be corrected: what is locked, or somebody else's, is left alone. */
export function spellItems(): readonly SpellItem[] {
  const { markups, author } = appStore.get();
  const store = callEngine("Checking the spelling", (adapter) => adapter.annotationStore());
  const user = store?.currentUser ?? (author.trim() || null);
  const mayEditReply = (id: string) => {
    const reply = store?.get(id);
    return reply !== undefined && canEditMarkup(reply, { ...store?.rights, user });
  };
  const commented = markups.filter(({ locked, notMine }) => !locked && !notMine);
  const comments = commented.flatMap((row) => itemsOf(row, mayEditReply));
  const fields = spellFields().map(
    ({ name, page, value }): SpellItem => ({ id: FIELD + name, page, text: value, kind: "field", markup: null }),
  );
  return [...comments, ...fields];
}

function itemsOf({ id, page, contents, rich, replies }: MarkupRow, mayEditReply: (id: string) => boolean): SpellItem[] {
  const comment: SpellItem = { id, page, text: contents, rich, markup: id };
  const answers = replies
    .filter((reply) => mayEditReply(reply.id))
    .map((reply): SpellItem => ({ id: reply.id, page, text: reply.text, rich: reply.rich, kind: "reply", markup: id }));
  return [comment, ...answers].filter(({ text }) => text.trim() !== "");
}

/** The first misspelt word from a place on; null when there is none. */
export async function findMisspelt(
  items: readonly SpellItem[],
  { id, offset }: SpellPlace,
): Promise<MisspeltWord | null> {
  const first = Math.max(
    0,
    items.findIndex((item) => item.id === id),
  );
  for (let start = first; start < items.length; start += PORTION) {
    const words = items.slice(start, start + PORTION).flatMap((item) => {
      const from = item.id === id ? offset : 0;
      return findSpellWords(item.text, ALL_WORDS).flatMap((word) => (word.start >= from ? [{ ...word, item }] : []));
    });
    const misses = await checkSpelling(words.map(({ word }) => word));
    const found = words.find(({ word }) => misses.has(word));
    if (found) return found;
  }
  return null;
}

/** The text keeps its looks unless the word was of several styles. */
export function withWordReplaced<Item extends SpellItemText>(
  item: Item,
  { start, end }: Pick<SpellWord, "start" | "end">,
  replacement: string,
): Item {
  const text = item.text.slice(0, start) + replacement + item.text.slice(end);
  let runEnd = 0;
  const rich = item.rich?.map((run) => {
    const runStart = runEnd;
    runEnd += run.text.length;
    if (start < runStart || end > runEnd) return run;
    return { ...run, text: run.text.slice(0, start - runStart) + replacement + run.text.slice(end - runStart) };
  });
  return { ...item, text, rich: rich && runsText(rich) === text ? rich : undefined };
}

/** Replaces the word wherever it stands by itself. Gives the texts that change. */
export function withWordReplacedAll(items: readonly SpellItem[], word: string, replacement: string): SpellItem[] {
  return items.flatMap((item) => {
    const places = findSpellWords(item.text, ALL_WORDS).filter((found) => found.word === word);
    if (places.length === 0) return [];
    return [places.reduceRight((changed, place) => withWordReplaced(changed, place, replacement), item)];
  });
}

/** Stores the texts as one step to undo. Answers whether all of them are as they should be. */
export function storeItems(items: readonly SpellItem[]): boolean {
  callEngine("Correcting the spelling", (adapter) =>
    adapter.asOneHistoryStep(() => {
      for (const { id, kind, text, rich } of items) {
        if (kind === "field") continue;
        const richContents = rich && hasRunStyle(rich) ? runsToRichText(rich) : null;
        adapter.updateMarkups([id], { contents: text, richContents });
      }
    }),
  );
  for (const { id, kind, text } of items) if (kind === "field") setText(id.slice(FIELD.length), text);
  const stored = new Map(spellItems().map(({ id, text }) => [id, text]));
  return items.every(({ id, text }) => (stored.get(id) ?? "") === text);
}
