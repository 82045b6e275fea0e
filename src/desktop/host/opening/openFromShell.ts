import { openBytes, openFile } from "@app/drawings/opening";
import { activate } from "@app/drawings/tabs";
import { currentAdapter, reportEngineFailure } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";
import type { OpenedFile, QuorvelDesktop } from "@quorvel/core/bridge";
import { fileOnShell } from "./fileOnShell";

let last: Promise<void> = Promise.resolve();

/** Opens one drawing after another, in the order in which the shell sends them. */
export function openFromShell(desktop: QuorvelDesktop, file: OpenedFile): Promise<void> {
  last = last
    .then(() => openOne(desktop, file))
    .finally(() => currentAdapter().dropFirstBytes())
    .catch((error) => reportEngineFailure("Opening the drawing", error)); // the next one opens all the same
  return last;
}

async function openOne(desktop: QuorvelDesktop, { token, name, bytes, ranged, state }: OpenedFile): Promise<void> {
  const open = viewerStore.get().tabs.tabs.find(({ drawing }) => drawing.token === token);
  if (open) {
    await activate(open.id);
    return;
  }
  const request = { token, seen: state, isQueued: true };
  if (ranged) await openFile(fileOnShell(desktop, token, state), name, request);
  else await openBytes(bytes, name, request);
}
