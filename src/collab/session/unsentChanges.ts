import { keepFile, XFDF_TYPE } from "@app/drawings/exporting/downloads";
import { openNewFile } from "@app/drawings/opening/openBytes";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { groupBy } from "@quorvel/core/groupBy";
import { drawingWithMarkups, markupsInFile, recordsOf } from "./download/sessionDrawing";
import { outbox, type Person } from "./outbox";
import type { SessionServerApi } from "./protocol/SessionServerApi";
import type { SessionContents, SessionMarkup } from "./protocol/sessionRecords";
import type { KeptChange } from "./shared-markups/unansweredChange";

/**
 * What the person did in live sessions and no server has taken: as when the page was closed without a connection, and the
 * session finished meanwhile. It stays in the browser until they discard it.
 */

/** As what a drawing's changes were handed over: in the drawing, or as markups to load into it. Null when they weren't. */
type HandedOver = "drawing" | "markups" | null;

/** Some changes of one person in one session. */
export interface UnsentWork {
  readonly session: string;
  readonly person: Person;
}

/** Opens each drawing that was changed with the session's markups and these changes in it, as the person's own file. */
export async function openWithChanges(
  api: SessionServerApi,
  { session, person }: UnsentWork,
): Promise<readonly HandedOver[]> {
  const changes = await outbox().pending(session, person);
  // A server that is gone, or no longer has the session, must not keep them from the person.
  const contents = await api.markups(session).catch(() => null);
  const byDrawing = groupBy(changes, ({ op }) => op.docId);
  const handedOver: HandedOver[] = [];
  for (const [docId, own] of byDrawing) handedOver.push(await openOne(api, contents, docId, own, person));
  return handedOver;
}

async function openOne(
  api: SessionServerApi,
  contents: SessionContents | null,
  docId: string,
  changes: readonly KeptChange[],
  person: Person,
): Promise<HandedOver> {
  const document = contents?.documents.find(({ id }) => id === docId);
  const markups = contents?.markups.filter((markup) => markup.docId === docId) ?? [];
  const changed = withChanges(markups, changes, person ?? "");
  const file = contents && document ? await api.document(contents.info.id, docId) : null;
  const inFile = file ? await markupsInFile(file, changed) : [];
  const records = recordsOf(changed, (id) => (id === api.personId ? api.person.name : id), inFile);
  if (file && document) {
    const own = await drawingWithMarkups(file, changed, records).catch((error: unknown) => {
      console.warn(`The changes could not be written into ${document.name}:`, error);
      return null;
    });
    if (own) return (await openNewFile(own, document.name)) && "drawing";
  }
  // Nobody has the drawing any more, or it is protected. Its markups can be loaded into a copy of it.
  if (records.length === 0) return null;
  return (await keepFile(writeXfdf(records), "Markups of a session.xfdf", XFDF_TYPE, null)) && "markups";
}

function withChanges(
  markups: readonly SessionMarkup[],
  changes: readonly KeptChange[],
  person: string,
): readonly SessionMarkup[] {
  const changed = new Map(markups.map((markup) => [markup.id, markup]));
  for (const { op, next } of changes) {
    const last = next ?? op;
    const before = changed.get(last.id);
    if (last.type === "put") {
      const { docId, id, page, parentId, payload } = last;
      const kept = before ?? { rev: 0, owner: person, statuses: [] };
      changed.set(id, { ...kept, docId, id, page, parentId, payload, deleted: false });
    } else if (before && last.type === "delete") changed.set(last.id, { ...before, deleted: true });
    else if (before && last.type === "status") {
      const status = { model: last.model, value: last.value, author: person, date: new Date().toISOString() };
      changed.set(last.id, { ...before, statuses: [...before.statuses, status] });
    }
  }
  return [...changed.values()];
}

export async function discardChanges({ session, person }: UnsentWork): Promise<void> {
  for (const { rid } of await outbox().pending(session, person)) await outbox().done(rid);
}
