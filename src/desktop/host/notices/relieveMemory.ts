import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";
import { IdleRunner } from "./idleRunner";

/** The renderer keeps what it has drawn of a big drawing, and of one that has closed, until it is told to let go. */
export function relieveMemoryWhenIdle(desktop: QuorvelDesktop, runner = new IdleRunner(desktop.relieveMemory)): void {
  let { page, doc } = appStore.get();
  appStore.subscribe(() => {
    const now = appStore.get();
    const hasPaged = now.page !== page && (engineInFront().documentBytes()?.length ?? 0) >= LAZY_OPEN_MIN_BYTES;
    const hasLeft = doc.phase === "ready" && now.doc.phase !== "ready";
    ({ page, doc } = now);
    if (hasPaged || hasLeft) runner.note();
  });
}
