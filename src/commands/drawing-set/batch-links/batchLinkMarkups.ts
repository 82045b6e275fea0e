import { makeLinkMarkup } from "@app/commands/markup-and-view/linkMarkup";
import { saveMarkups } from "@app/drawings/exporting/saveMarkups";
import { activeDrawing } from "@app/drawings/tabs/showing";
import { BATCH_ATTRIBUTE, type BatchLinkChange, batchMarkText, readBatchMark } from "@app/model/sheets/batchMarks";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import type { UnknownMarkup } from "@quorvel/annotations/model/markupRecord";
import { inflateRect } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { attributeOf } from "@quorvel/core/guardedXml";
import { type LinkTarget, linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { linkTargetBetween } from "../link-review/setLinks";
import { type SetMember, tabOfMember } from "../open-set/openSet";
import { visitMembers } from "../open-set/visiting";
import type { BatchScan, LinkCandidate } from "./scanBatchLinks";

const LINK_MARGIN = 0.5;

/** The links that one run added to a drawing. */
export interface AddedLinks {
  /** Null without a set. */
  readonly member: SetMember | null;
  readonly ids: readonly string[];
}

/** About drawings of the set that aren't saved after a run; empty when all are. */
export function unsavedText({ sheets }: Pick<BatchScan, "sheets">): string {
  const members = new Set(sheets.map(({ member }) => member));
  const unsaved = [...members].flatMap((member) => {
    const tab = member && tabOfMember(member);
    return tab && isUnsaved(tab.drawing) ? [tab.name] : [];
  });
  return unsaved.length > 0 ? ` Not saved yet: ${unsaved.join(", ")}.` : "";
}

/** Makes the links, in one step of each drawing. */
export async function addBatchLinks(scan: BatchScan, candidates: readonly LinkCandidate[]): Promise<AddedLinks[]> {
  const added: AddedLinks[] = [];
  await inEachDrawing(scan, candidates, async (member, own) => {
    const markups = own.flatMap((candidate) => {
      const [from, to] = [scan.sheets[candidate.page]!, scan.sheets[candidate.target]];
      const at = candidate.at && { ...candidate.at, zoom: null };
      const target = to ? linkTargetBetween(from, to, at) : null;
      return target ? [markedLink({ ...candidate, page: from.page }, target, batchMarkText(candidate))] : [];
    });
    if (markups.length === 0) return;
    const { store, history } = engineInFront().requireMarkupEngine();
    const ids = store.add(markups, { source: "create" }).map(({ id }) => id);
    history.flush();
    added.push({ member, ids });
  });
  return added;
}

function markedLink({ page, rect }: Pick<LinkCandidate, "page" | "rect">, target: LinkTarget, mark: string) {
  return makeLinkMarkup({ page, rect: inflateRect(rect, LINK_MARGIN) }, target, [[BATCH_ATTRIBUTE, mark]]);
}

/** Leads links of earlier runs to where their texts say, and takes those away that say nothing any more. */
export async function updateBatchLinks(
  scan: BatchScan,
  changes: readonly BatchLinkChange[],
): Promise<{ readonly repointed: number; readonly removed: number }> {
  let [repointed, removed] = [0, 0];
  const places = changes.map((change) => ({ ...change, page: change.link.page }));
  await inEachDrawing(scan, places, async (_, own) => {
    const { store, history } = engineInFront().requireMarkupEngine();
    const gone: string[] = [];
    const made: UnknownMarkup[] = [];
    for (const { link, target, isOutOfReach = false } of own) {
      const markup = store.get(link.id);
      const mark = markup?.type === "unknown" ? attributeOf(markup.element, BATCH_ATTRIBUTE) : null;
      const rect = markup?.type === "unknown" ? linkFromXfdf(markup.element)?.rect : null;
      if (!markup || !mark || !readBatchMark(mark) || !rect) continue;
      const to = target === null || isOutOfReach ? null : scan.sheets[target]!;
      const newTarget = to && linkTargetBetween(scan.sheets[link.page]!, to, null);
      if (to && !newTarget) continue; // the set has changed since, and nobody has agreed that the link goes
      if (newTarget) made.push(makeLinkMarkup({ page: markup.page, rect }, newTarget, [[BATCH_ATTRIBUTE, mark]]));
      gone.push(markup.id);
    }
    store.transaction(
      () => {
        store.remove(gone);
        store.add(made);
      },
      { source: "create" },
    );
    history.flush();
    repointed += made.length;
    removed += gone.length - made.length;
  });
  return { repointed, removed };
}

/**
 * Takes the links of a run away again. `count` says how many there still were, `left` has those of drawings that couldn't be
 * opened. `front` is the drawing that was in front when the person asked: links without a set are taken from it alone.
 */
export async function removeBatchLinks(
  added: readonly AddedLinks[],
  front = frontDrawing(),
): Promise<{ readonly count: number; readonly left: readonly AddedLinks[] }> {
  let count = 0;
  const left = new Set(added);
  const remove = (links: AddedLinks, engine: DrawingEngine) => {
    const { store, history } = engine.requireMarkupEngine();
    count += store.remove(links.ids.filter((id) => store.has(id))).length;
    history.flush();
    left.delete(links);
  };
  const inSet = new Map(added.flatMap((links) => (links.member ? [[links.member, links] as const] : [])));
  for (const links of added) if (!links.member) remove(links, engineFor(front));
  await inMembers([...inSet.keys()], async (member) => remove(inSet.get(member)!, engineInFront()));
  return { count, left: [...left] };
}

/** Hands each drawing what concerns its own sheets. */
async function inEachDrawing<Item extends { readonly page: number }>(
  { sheets, readFrom }: Pick<BatchScan, "sheets" | "readFrom">,
  items: readonly Item[],
  work: (member: SetMember | null, items: readonly Item[]) => Promise<void>,
): Promise<void> {
  const memberOf = ({ page }: Item) => sheets[page]?.member ?? null;
  const ofFront = items.filter((item) => memberOf(item) === null);
  if (ofFront.length > 0) {
    const isSame = readFrom?.drawing === frontDrawing() && readFrom?.drawing.pageIds === readFrom?.pageIds;
    if (!isSame) throw new Error("another drawing was opened, or its pages have changed");
    await work(null, ofFront);
  }
  const byMember = groupBy(items, memberOf);
  await inMembers([...byMember.keys()], (member) => work(member, byMember.get(member)!));
}

/**
 * Where files can be written, each drawing is saved before the next one opens: a set has more drawings than may be open at
 * once. Elsewhere the changed ones stay open, and unsaved.
 */
async function inMembers(members: readonly SetMember[], work: (member: SetMember) => Promise<void>): Promise<void> {
  if (members.length === 0) return;
  await visitMembers(members, async (member, drawing) => {
    await work(member);
    // The person may have gone to another drawing, which nobody asked to save.
    if (desktopHooks.save && activeDrawing() === drawing && isUnsaved(drawing)) await saveMarkups();
  });
}
