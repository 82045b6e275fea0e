import { markupAsRead } from "@app/adapter/documents/saving/asRead";
import { idsHiddenByElements } from "@app/adapter/markups/exchange/drawingElements";
import { noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { type Annotation, newId } from "@quorvel/annotations/model/markupRecord";
import { makeReply } from "@quorvel/annotations/model/operations/createAndUpdate";
import { labelAndComment, withCommentApart } from "@quorvel/annotations/model/operations/labelAndComment";
import { decisionsIn, withDecisions } from "@quorvel/annotations/model/reviewData";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { stampLooks } from "@quorvel/annotations/pdf/stampLooks";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { xfdfForOthers } from "@quorvel/annotations/xfdf/forOthers";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { stayHidden } from "../../stayHidden";

/** Ids of annotations without a name of their own. They follow the numbers of objects, which other programs give anew. */
const NUMBERED = /^pdf-\d+-\d+$/;

/** The answers that drawings have taken, as they came: by the next save they may have changed, or be deleted. */
const taken = new WeakMap<Drawing, readonly Annotation[]>();

/** The markups of a shared drawing as one of its people has them. */
export interface MarkupsHere {
  readonly present: readonly Annotation[];
  /** As the drawing's file brought them along, also those that are deleted since. */
  readonly read: readonly Annotation[];
  /** Whether a markup was ever in the drawing, or in the folder. */
  readonly knows: (id: string) => boolean;
}

/** What a file tells that the people who share the drawing don't know yet: new markups by the ids that they had there. */
export function unknownAnswers(there: readonly Annotation[], { present, read, knows }: MarkupsHere) {
  const idsBySight = new Map([...read, ...present].map((markup) => [sightOf(markup), markup.id]));
  const idHere = (markup: Annotation) =>
    NUMBERED.test(markup.id) ? idsBySight.get(sightOf(markup)) : knows(markup.id) ? markup.id : undefined;
  const ids = new Map(there.map((markup) => [markup.id, idHere(markup)]));
  const added = new Map<string, Annotation>();
  for (const markup of there) {
    if (markup.type === "unknown" || ids.get(markup.id) !== undefined) continue;
    const id = NUMBERED.test(markup.id) ? newId() : markup.id;
    ids.set(markup.id, id);
    added.set(markup.id, { ...markup, id });
  }
  for (const [id, markup] of added) {
    const { inReplyTo } = markup;
    if (inReplyTo !== null) added.set(id, { ...markup, inReplyTo: ids.get(inReplyTo) ?? inReplyTo });
  }
  const presentById = new Map(present.map((markup) => [markup.id, markup]));
  const decided = there.flatMap((markup) => {
    const here = presentById.get(ids.get(markup.id) ?? "");
    const data = here && withDecisions(here.data, decisionsIn(markup.data));
    return here && data && data !== here.data ? [{ ...here, data }] : [];
  });
  return { added, decided };
}

/** Markups that several people have, and how they stood when the drawing and the file were the same. */
export interface Versions {
  readonly there: readonly Annotation[];
  readonly here: readonly Annotation[];
  readonly before: readonly Annotation[];
  /** What was taken over already. */
  readonly taken: readonly Annotation[];
}

/**
 * The markups that other programs changed in the file. Where somebody changed the same one here, the newer change holds, and
 * the other one's words become an answer to it.
 */
export function changedThere({ there, here, before, taken }: Versions): Annotation[] {
  const [hereById, beforeById] = [here, before].map((markups) => new Map(markups.map((markup) => [markup.id, markup])));
  const takenById = groupBy(taken, ({ id }) => id);
  return there.flatMap((theirs) => {
    const [ours, former] = [hereById!.get(theirs.id), beforeById!.get(theirs.id)];
    const isKnown = !ours || !former || NUMBERED.test(theirs.id) || ours.type !== theirs.type;
    if (isKnown) return [];
    if ([former, ours, ...(takenById.get(theirs.id) ?? [])].some((known) => isSameVersion(known, theirs))) return [];
    const isOursChanged = !isSameVersion(ours, former);
    const isOursNewer = isOursChanged && secondOf(ours) >= secondOf(theirs);
    const data = withDecisions({ ...ours.data, ...theirs.data }, decisionsIn(ours.data));
    const [kept, other] = isOursNewer ? [ours, theirs] : [{ ...theirs, data }, ours];
    const words = labelAndComment(other);
    const isLost = isOursChanged && words !== "" && ![kept, former].some((known) => labelAndComment(known) === words);
    const answer = isLost && makeReply(kept, { contents: words, author: other.author });
    return [...(isOursNewer ? [] : [kept]), ...(answer ? [answer] : [])];
  });
}

function isSameVersion(a: Annotation, b: Annotation): boolean {
  return a.id === b.id && secondOf(a) === secondOf(b) && labelAndComment(a) === labelAndComment(b);
}

/** Files know no parts of a second. */
const secondOf = ({ modifiedAt }: Annotation) => Math.floor((modifiedAt ?? 0) / 1000);

function sightOf(markup: Annotation): string {
  const { type, page, author, modifiedAt, rect } = markup;
  return JSON.stringify([type, page, author, modifiedAt, labelAndComment(markup), Object.values(rect).map(Math.round)]);
}

/**
 * People who take no part in a shared review answer in the drawing's file. Before a save takes that file's place, their
 * answers come into the drawing. Gives how many there were; null where the pages are others by now, here or there.
 */
export async function takeAnswers(
  drawing: Drawing,
  file: Uint8Array,
  isShared: (id: string) => boolean,
): Promise<number | null> {
  const filePages = drawing.drafts[0]?.pageIds ?? drawing.pageIds;
  if (!isSameList(filePages, drawing.pageIds)) return null;
  if ((await loadPdfAsIs(file)).getPageCount() !== filePages.length) return null;
  const engine = engineFor(drawing);
  const markupsOf = async (bytes: Uint8Array) => {
    const { xfdf, foreign, leftByOthers, hiddenByLayer } = await readPdfAnnotations(bytes);
    const { annotations: read, other } = xfdf ? engine.readXfdfForDocument(xfdf) : { annotations: [], other: [] };
    const markups = read.map((markup) => withCommentApart(markup, foreign.has(markup.id)));
    const unseen = new Set([...hiddenByLayer, ...idsHiddenByElements(other, read)]);
    return { markups, leftByOthers, unseen };
  };
  const { store, heldIds } = drawing;
  const { markups: there, leftByOthers, unseen } = await markupsOf(file);
  // What colleagues change in this program comes through the folder, and may have been changed again here since.
  const elsewhere = there.filter(({ id }) => leftByOthers.has(id) && !NUMBERED.test(id));
  const onDisk = drawing.disk && elsewhere.length > 0 ? (await markupsOf(drawing.disk.bytes)).markups : null;
  const asRead = [...heldIds].flatMap((id) => markupAsRead(drawing, id) ?? []);
  const before = taken.get(drawing) ?? [];
  const { added, decided } = unknownAnswers(there, {
    present: store.all(),
    read: asRead.concat(before),
    knows: (id) => heldIds.has(id) || store.has(id) || isShared(id),
  });
  if (added.size > 0) {
    const stamps = there.filter((markup) => markup.type === "stamp" && added.has(markup.id));
    const drawn = await stampLooks(stamps as Extract<Annotation, { type: "stamp" }>[], file);
    const looks = new Map(Array.from(drawn, ([id, look]) => [added.get(id)!.id, look]));
    assertInFront(drawing);
    // What somebody has hidden there must not come to light here.
    const unseenHere = new Set([...added].flatMap(([id, markup]) => (unseen.has(id) ? markup.id : [])));
    const markups = stayHidden(drawing, [...added.values()], unseenHere);
    await engine.importXfdf(xfdfForOthers(writeXfdf(markups), { words: new Map(), looks }));
    assertInFront(drawing); // else nothing was put anywhere
  }
  const taking = { origin: "import", source: "import", keepDates: true } as const;
  if (decided.length > 0) store.put(decided, taking);
  const changed = changedThere({ there: elsewhere, here: store.all(), before: onDisk ?? asRead, taken: before });
  if (changed.length > 0) store.put(changed, taking);
  taken.set(drawing, [...before, ...added.values(), ...elsewhere]);
  const count = added.size + decided.length + changed.length;
  if (count > 0) noteChange(drawing);
  return count;
}
