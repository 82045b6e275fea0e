import { broughtBeside } from "@app/drawings/drafts";
import { countText } from "@app/model/wording";
import { frontDrawing } from "@app/state/drawing";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import type { XmlElement } from "@quorvel/core/xml/guardedXml";
import { composeMaps, type PageMap, type PagePlan } from "@quorvel/editing/pages/sequence/pagePlan";
import { assertPagesUnlocked, bytesForEdit, reopenWithNewPages } from "../command-frame";

type JoiningSource = Pick<InsertSource, "name" | "bytes">;

/** Brings pages of another file into the drawing, as a plan says that takes them from source 0. */
export function bringPages(what: string, plan: PagePlan, source: JoiningSource): Promise<string> {
  return bringAllPages(what, [{ plan, source }]);
}

/**
 * The same for several files, one after the other: each plan is for the drawing as the one before leaves it. Markups, links,
 * bookmarks and scales come with their pages. Gives the end of a sentence about bookmarks that were left behind.
 */
export async function bringAllPages(
  what: string,
  steps: readonly { readonly plan: PagePlan; readonly source: JoiningSource }[],
): Promise<string> {
  assertPagesUnlocked();
  const [{ applyPlan }, { joiningFile }] = await Promise.all([
    import("@quorvel/editing/pages/sequence/apply-plan"),
    import("@quorvel/annotations/pdf/writing"),
  ]);
  const { name: documentName = "", heldIds = [] } = frontDrawing() ?? {};
  const takenIds = new Set(heldIds);
  let bytes = await bytesForEdit();
  let map: PageMap | null = null;
  let dropped = 0;
  const beside: BesideOfPages[] = [];
  for (const { plan, source } of steps) {
    const joining = await joiningFile(source.bytes, takenIds);
    const options = { sourceNames: [source.name], documentName };
    const applied = await applyPlan(bytes, plan, [joining.bytes], options);
    bytes = applied.bytes;
    map = map ? composeMaps(map, applied.map) : applied.map;
    dropped += applied.links.outlineDropped;
    beside.push({ elements: joining.beside, plan });
  }
  if (map) await reopenWithNewPages(what, bytes, map, scalesOf(beside));
  return dropped > 0 ? `. ${countText(dropped, "bookmark")} left out (their pages were not inserted)` : "";
}

interface BesideOfPages {
  readonly elements: readonly XmlElement[];
  readonly plan: PagePlan;
}

/** Later files stand behind the earlier ones, so that their pages don't move any more. */
function scalesOf(files: readonly BesideOfPages[]): XmlElement[] {
  return broughtBeside(
    files.map(({ elements, plan: { slots } }) => ({
      elements,
      way: (page) => slots.findIndex((slot) => slot.kind === "import" && slot.index === page),
    })),
  );
}
