import { recordStamp } from "@app/commands/document-tools/action-lists/recorder";
import { changeDrawing, settledBytes } from "@app/commands/pages/command-frame/changeDrawing";
import { pageCount } from "@app/commands/pages/command-frame/op";
import { toIndexes } from "@app/commands/pages/command-frame/reopening";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { aboutDrawing, frontDrawing } from "@app/state/drawing/front";
import { pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { addStamps, listStamps, removeStamps } from "@quorvel/editing/pages/output/stamps/pageStamps";
import { readPlacedBates } from "@quorvel/editing/pages/output/stamps/placedBates";
import { readPlacedHeader, readPlacedWatermark } from "@quorvel/editing/pages/output/stamps/placedStamps";
import type { StampKind, StampPages, StampSpec } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { stampPageList } from "@quorvel/editing/pages/output/stamps/stampTexts";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";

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

/** What stands on the sheets of the drawing in front. Null without any, and where it can't be read. */
const inFront =
  <Placed>(read: (bytes: Uint8Array) => Promise<Placed | null>) =>
  async () => {
    try {
      return await read(await settledBytes());
    } catch {
      return null;
    }
  };

export const placedBates = inFront(readPlacedBates);
export const placedHeader = inFront(readPlacedHeader);
export const placedWatermark = inFront(readPlacedWatermark);

/** Pages as people choose them. */
export function chosenPages(pages: readonly PageNumber[]): Required<StampPages> {
  const subsets = ["all", "odd", "even"] as const;
  const subset = subsets.find((name) => `${stampPageList({ subset: name }, pageCount())}` === `${pages}`);
  return subset ? { range: "", subset } : { range: formatPageRange(toIndexes(pages), stampLabels()), subset: "all" };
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
  const options = { allowSigned, keepOthers, labels: stampLabels() };
  const of = frontDrawing();
  const add = async (bytes: Uint8Array) => ({ bytes: await addStamps(bytes, spec, options), result: true });
  if (!(await changeDrawing(`Add ${name.toLowerCase()}`, add, { of }))) return false;
  showToast(aboutDrawing(of, `${name} added`));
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
  const [of, count, labels] = [frontDrawing(), pageCount(), stampLabels()];
  const remove = async (before: Uint8Array) => {
    const only = chosen && stampPageList(chosen, count, labels);
    const bytes = await removeStamps(before, [kind], allowSigned, only);
    return { bytes, result: bytes === before ? `No ${name.toLowerCase()} to remove` : `${name} removed` };
  };
  const told = await changeDrawing(`Remove ${name.toLowerCase()}`, remove, { of });
  if (told) showToast(aboutDrawing(of, told));
  return told !== null;
}
