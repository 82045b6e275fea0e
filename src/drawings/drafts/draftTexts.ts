import type { RedactionLeftover, TypedPageText } from "@app/state/engine-access/hooks/commandHooks";
import { REDACT_KEYS } from "@quorvel/annotations/model/dataKeys";
import { linkedPageOf, markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readXfdf, xfdfOfTexts } from "@quorvel/annotations/xfdf/documents";
import { writeXfdfElement } from "@quorvel/annotations/xfdf/elements/writeElement";
import { serializeXml, type XmlElement } from "@quorvel/core/guardedXml";
import { type JournalledChange, replayJournal } from "./draftRecords";
import type { StoredDrafts } from "./draftStorage";
import type { PageWay } from "./pageWays";

/** Writes markups for drafts. Each is written once, since the whole draft follows a moment after every change. */
export class DraftTexts {
  readonly #texts = new WeakMap<Annotation, { readonly page: number; readonly text: string }>();

  /** A document of one markup; null when its page is not in the file that the draft lies over. */
  one(markup: Annotation, way: PageWay): string | null {
    const text = this.element(markup, way);
    return text && xfdfOfTexts([text]);
  }

  /** `pause` is awaited after each markup. The pages of `placed` count as in the file already. */
  async all(
    markups: readonly Annotation[],
    beside: readonly XmlElement[],
    way: PageWay,
    pause: () => Promise<void> | void,
    placed: readonly Annotation[] = [],
  ): Promise<string> {
    const texts = placed.map(markupText);
    for (const markup of markups) {
      const text = this.element(markup, way);
      if (text) texts.push(text);
      const pausing = pause();
      if (pausing) await pausing;
    }
    return xfdfOfTexts(texts, { other: beside });
  }

  /** As `all`, without the document around it. */
  element(markup: Annotation, way: PageWay): string | null {
    const moved = markupOnMovedPages(markup, way);
    if (!moved) return null;
    const { page } = moved;
    const known = this.#texts.get(markup);
    if (known?.page === page && linkedPageOf(markup) === null) return known.text;
    const text = markupText(moved);
    this.#texts.set(markup, { page, text });
    return text;
  }
}

function markupText(markup: Annotation): string {
  return serializeXml(writeXfdfElement(withoutWords(markup)));
}

/**
 * A mark for redaction without the words that it was made for. They never go into drafts: what is deleted there may lie on
 * the disk for months. The page has them under the mark.
 */
export function withoutWords(markup: Annotation): Annotation {
  if (markup.type !== "redact" || !(REDACT_KEYS.preview in markup.data)) return markup;
  const { [REDACT_KEYS.preview]: _, ...data } = markup.data;
  return { ...markup, data };
}

export function isSameMarkup(a: Annotation, b: Annotation): boolean {
  return a === b || markupText(a) === markupText(b);
}

/** Null for one that can't be read: the others come back all the same. */
function markupOf(kept: JournalledChange | Annotation): Annotation | null {
  try {
    if ("xfdf" in kept) {
      const [markup] = readXfdf(kept.xfdf ?? "").annotations;
      return markup ? changedAt(markup, kept.modified) : null;
    }
    markupText(kept); // fails for a record that another version of the application made
    return kept;
  } catch (error) {
    console.warn("A change that was kept could not be read:", error);
    return null;
  }
}

/** The times by which drafts tell changes of markups apart; null where whole seconds say it all. */
export function changeTimes(markups: readonly Annotation[]): Readonly<Record<string, number>> | null {
  const times = markups.flatMap(({ id, modifiedAt }) => (modifiedAt && modifiedAt % 1000 ? [[id, modifiedAt]] : []));
  return times.length > 0 ? Object.fromEntries(times) : null;
}

function changedAt(markup: Annotation, time: number | null | undefined): Annotation {
  return time ? { ...markup, modifiedAt: time } : markup;
}

/** What drafts tell of a drawing. Pages count as in the file that they lie over. */
export interface KeptWork {
  readonly name: string;
  /** The time of the last change, in ms since 1970. */
  readonly at: number;
  readonly lastSeq: number;
  /** By id; from back to front when the draft is whole. */
  readonly markups: ReadonlyMap<string, Annotation>;
  readonly gone: ReadonlySet<string>;
  /** Null when there is only a journal, which tells of changed markups alone. */
  readonly whole: { readonly beside: readonly XmlElement[]; readonly withoutPages: ReadonlySet<number> } | null;
  /** The id of the drawing's kept copy. */
  readonly file: string | null;
  /** The file still holds what was redacted. */
  readonly isUnredacted: boolean;
  readonly typed: TypedPageText | null;
  readonly redactionLeft: readonly RedactionLeftover[] | null;
}

/** Null when there are none. Fails with an `XmlError` for a whole draft that can't be read. */
export function readKeptWork({ draft, journal }: StoredDrafts): KeptWork | null {
  if (!draft && journal.length === 0) return null;
  const { annotations, other } = draft ? readXfdf(draft.xfdf) : { annotations: [], other: [] };
  const times = new Map(Object.entries(draft?.modified ?? {}));
  const markups = new Map(annotations.map((markup) => [markup.id, changedAt(markup, times.get(markup.id))]));
  const gone = new Set(draft?.gone);
  const changes = replayJournal(journal, draft ? (draft.seq ?? draft.at) : 0);
  for (const [id, kept] of changes) {
    const markup = kept && markupOf(kept);
    if (markup) {
      markups.set(id, markup);
      gone.delete(id);
    } else if (kept === null) {
      markups.delete(id);
      gone.add(id);
    }
  }
  const lastSeq = Math.max(draft?.seq ?? 0, ...journal.slice(-1).map(({ seq }) => seq));
  return {
    name: draft?.name ?? "",
    at: Math.max(draft?.at ?? 0, changes.size > 0 ? lastSeq : 0),
    lastSeq,
    markups,
    gone,
    whole: draft && { beside: other, withoutPages: new Set(draft.withoutPages) },
    file: draft?.file ?? null,
    isUnredacted: draft?.unredacted !== undefined,
    typed: draft?.typed ?? null,
    redactionLeft: draft?.redactionLeft ?? null,
  };
}
