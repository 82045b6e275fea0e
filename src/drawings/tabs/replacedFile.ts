import { isUnsaved } from "@app/state/drawing/changes";
import { sharedReviewFolder } from "@app/state/reviewFolder";
import { MAX_TABS } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { SavedAs } from "@quorvel/core/bridge/files";
import { tabOfFile } from "./pickedFile";

/**
 * What to tell of a file that took the place of another one, whose drawing is open and has to stay: because of unsaved
 * changes, for instance. Null when this file is shown, or can be.
 */
export function replacedFileNote({ token, name, state }: Pick<SavedAs, "token" | "name" | "state">): string | null {
  const { tabs } = viewerStore.get().tabs;
  const open = tabOfFile(token, ({ digest }) => digest === state.digest)?.drawing;
  if (!open?.seen || open.seen.digest === state.digest) return null;
  const isHeld = isUnsaved(open) || tabs.length >= MAX_TABS || sharedReviewFolder() !== null;
  return isHeld
    ? `${name} was replaced on disk, and is still shown as it was. To see the new file, close it and open it again.`
    : null;
}
