import { recordStamp } from "@app/commands/document-tools/action-lists/recorder";
import { changeDrawing, settledBytes } from "@app/commands/document-tools/commands/changeDrawing";
import { pageCount } from "@app/commands/pages/command-frame/op";
import { showToast } from "@app/state/app-store/toasts";
import { pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { addStamps, listStamps, removeStamps } from "@quorvel/editing/pages/output/stamps/pageStamps";
import type { StampKind, StampSpec } from "@quorvel/editing/pages/output/stamps/stampSpec";

export const STAMP_NAMES: Readonly<Record<StampKind, string>> = {
  Header: "Header and footer",
  Watermark: "Watermark",
  Bates: "Bates numbers",
};

/** Whether the drawing in front has stamps of this kind that this program placed. False where nobody can tell. */
export async function hasStamps(kind: StampKind): Promise<boolean> {
  try {
    return (await listStamps(await settledBytes()))[kind].length > 0;
  } catch {
    return false;
  }
}

/** The new stamps take the place of the former ones of their kind. */
export async function addStampsCommand(spec: StampSpec, allowSigned: boolean): Promise<boolean> {
  const name = STAMP_NAMES[spec.kind];
  const labels = pageLabelsOrNumbers(pagePanelStore.get().facts, pageCount());
  const isDone = await changeDrawing(`Add ${name.toLowerCase()}`, async (bytes) => ({
    bytes: await addStamps(bytes, spec, { allowSigned, labels }),
    result: true,
  }));
  if (!isDone) return false;
  showToast(`${name} added`);
  recordStamp(spec, allowSigned);
  return true;
}

export async function removeStampsCommand(kind: StampKind, allowSigned: boolean): Promise<boolean> {
  const name = STAMP_NAMES[kind];
  const found = await changeDrawing(`Remove ${name.toLowerCase()}`, async (before) => {
    const bytes = await removeStamps(before, [kind], allowSigned);
    return { bytes, result: bytes === before ? "none" : "some" };
  });
  if (found) showToast(found === "some" ? `${name} removed` : `No ${name.toLowerCase()} to remove`);
  return found !== null;
}
