import { keptFileId } from "@app/drawings/drafts/draftKeys";
import type { KeptFileMeta } from "@app/drawings/drafts/draftRecords";
import { draftKeyOfCopy } from "@app/drawings/drafts/keptFiles";
import type { Drawing } from "@app/state/drawing/drawing";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { useCallback, useEffect, useMemo, useState } from "react";
import { keptAtOpening, readKept } from "./homeLists";

/** The copies that this browser keeps of drawings with unsaved markups, and what reads them again. */
export function useKeptFiles(): { readonly files: readonly KeptFileMeta[]; refresh(): Promise<void> } {
  const [kept, setKept] = useState(keptAtOpening);
  const tabs = useViewerStore((viewer) => viewer.tabs.tabs);
  // An open drawing has its markups, and needs its copy until they are saved.
  const files = useMemo(() => {
    const idsOf = ({ disk, drafts }: Drawing) => [disk && keptFileId(disk.bytes), ...drafts.map(({ key }) => key)];
    const open = new Set(tabs.flatMap(({ drawing }) => idsOf(drawing)));
    return kept.filter(({ id }) => !open.has(draftKeyOfCopy(id) ?? id));
  }, [kept, tabs]);
  const refresh = useCallback(async () => setKept(await readKept()), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a drawing that closes may leave its copy
  useEffect(() => void refresh(), [refresh, tabs]);
  return { files, refresh };
}
