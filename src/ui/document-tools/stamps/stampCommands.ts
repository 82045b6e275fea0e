import { recordStamp } from "@app/commands/document-tools/action-lists/recorder";
import { changeDrawing, settledBytes } from "@app/commands/pages/command-frame/changeDrawing";
import { pageCount } from "@app/commands/pages/command-frame/op";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { addStamps, listStamps, removeStamps } from "@quorvel/editing/pages/output/stamps/pageStamps";
import type { StampKind, StampPages, StampSpec } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { stampPageList } from "@quorvel/editing/pages/output/stamps/stampTexts";

export const STAMP_NAMES: Readonly<Record<StampKind, string>> = {
  Header: "Header and footer",
  Watermark: "Watermark",
  Bates: "Bates numbers",
};

/** The pages of the drawing in front with stamps of this kind that this program placed. None where nobody can tell. */
export async function stampedPages(kind: StampKind): Promise<readonly number[]> {
  try {
    return (await listStamps(await settledBytes()))[kind];
  } catch {
    return [];
  }
}

/** What new stamps take away beside those that they replace. */
export function lostStampsText({ kind, pages }: StampSpec, stamped: readonly number[]): string {
  let chosen: ReadonlySet<number>;
  try {
    chosen = new Set(stampPageList(pages ?? {}, pageCount(), stampLabels()));
  } catch {
    return ""; // the range is still being typed
  }
  const others = stamped.filter((page) => !chosen.has(page)).length;
  return others > 0 ? `${STAMP_NAMES[kind]} on ${countText(others, "other sheet")} will be removed.` : "";
}

const stampLabels = () => pageLabelsOrNumbers(pagePanelStore.get().facts, pageCount());

/** The new stamps take the place of the former ones of their kind, on other sheets too unless those are kept. */
export async function addStampsCommand(spec: StampSpec, allowSigned: boolean, keepOthers = false): Promise<boolean> {
  const name = STAMP_NAMES[spec.kind];
  const isDone = await changeDrawing(`Add ${name.toLowerCase()}`, async (bytes) => ({
    bytes: await addStamps(bytes, spec, { allowSigned, keepOthers, labels: stampLabels() }),
    result: true,
  }));
  if (!isDone) return false;
  showToast(`${name} added`);
  recordStamp(spec, allowSigned);
  return true;
}

/** Takes the stamps of this kind off all sheets, or off the chosen ones alone. */
export async function removeStampsCommand(
  kind: StampKind,
  allowSigned: boolean,
  chosen: StampPages | null = null,
): Promise<boolean> {
  const name = STAMP_NAMES[kind];
  const found = await changeDrawing(`Remove ${name.toLowerCase()}`, async (before) => {
    const only = chosen && stampPageList(chosen, pageCount(), stampLabels());
    const bytes = await removeStamps(before, [kind], allowSigned, only);
    return { bytes, result: bytes === before ? "none" : "some" };
  });
  if (found) showToast(found === "some" ? `${name} removed` : `No ${name.toLowerCase()} to remove`);
  return found !== null;
}
