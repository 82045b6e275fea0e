import type { ReadMark, ReadMarks } from "../protocol/sessionMessages";
import type { SessionMarkup } from "../protocol/sessionRecords";

/** Up to which revision the person has read each markup of a session. Marks only move forward. */
export class ReadRevisions {
  readonly #read = new Map<string, Map<string, number>>();

  /** Gives the marks that moved. */
  merge(docId: string, marks: readonly ReadMark[]): ReadMark[] {
    const read = this.#read.get(docId) ?? new Map<string, number>();
    this.#read.set(docId, read);
    const moved = marks
      .map(({ id, rev }) => ({ id, rev: Math.floor(rev) }))
      .filter(({ id, rev }) => id !== "" && Number.isFinite(rev) && rev >= 1 && rev > (read.get(id) ?? 0));
    for (const { id, rev } of moved) read.set(id, rev);
    return moved;
  }

  mergeAll(reads: ReadMarks): void {
    for (const [docId, marks] of reads) {
      this.merge(
        docId,
        Array.from(marks, ([id, rev]) => ({ id, rev })),
      );
    }
  }

  /** The markups of others that this person hasn't read as they are now. */
  unreadOf(docId: string, markups: readonly SessionMarkup[], person: string): string[] {
    const read = this.#read.get(docId);
    const isNews = ({ id, owner, rev }: SessionMarkup) => owner !== person && rev > (read?.get(id) ?? 0);
    return markups.filter(isNews).map(({ id }) => id);
  }
}
