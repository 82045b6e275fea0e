import type { SessionMarkup } from "../protocol/sessionRecords";
import type { SharedDocuments } from "./SharedDocument";

/** What has to change in one drawing. */
export interface RemoteChange {
  readonly docId: string;
  readonly put: readonly RemoteMarkup[];
  /** Ids of markups. */
  readonly remove: readonly string[];
}

export interface RemoteMarkup {
  readonly markup: SessionMarkup;
  /** False when at most its review states are news. */
  readonly payloadChanged: boolean;
}

/** Gathers what the server told, so that each drawing changes once, however many messages came. */
export class RemoteNews {
  /** By drawing and id; null for a markup that goes. */
  readonly #changes = new Map<string, Map<string, RemoteMarkup | null>>();

  constructor(private readonly documents: SharedDocuments) {}

  /** A markup that is being changed here stays as it is: the server will take that change, or refuse it. */
  addFree(docId: string, markups: readonly SessionMarkup[]): void {
    const { waiting, unshared } = this.documents.of(docId);
    const free = markups.filter(({ id }) => !waiting.has(id) && !unshared.has(id));
    this.addStanding(
      docId,
      free.filter(({ deleted }) => !deleted),
      free.filter(({ deleted }) => deleted).map(({ id }) => id),
    );
  }

  /** For markups as they have to be on the sheet, and the ids of those that have to go. */
  addStanding(docId: string, markups: readonly SessionMarkup[], remove: readonly string[]): void {
    const document = this.documents.of(docId);
    const put = markups.map((markup) => ({ markup, payloadChanged: document.differsFromSheet(markup) }));
    this.add(docId, put, remove);
  }

  /** In place of what was told of the same markups before. */
  add(docId: string, put: readonly RemoteMarkup[], remove: readonly string[]): void {
    const changes = this.#changes.get(docId) ?? new Map<string, RemoteMarkup | null>();
    for (const id of remove) changes.set(id, null);
    for (const one of put) changes.set(one.markup.id, one);
    if (changes.size > 0) this.#changes.set(docId, changes);
  }

  take(): RemoteChange[] {
    const taken = Array.from(this.#changes, ([docId, changes]) => ({
      docId,
      put: [...changes.values()].filter((one) => one !== null),
      remove: [...changes.keys()].filter((id) => changes.get(id) === null),
    }));
    this.#changes.clear();
    return taken;
  }
}
