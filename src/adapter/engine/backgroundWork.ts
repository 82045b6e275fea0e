import type { BackgroundWork } from "@app/state/engine-access/operations/engine";

/** Work that runs behind the adapter, until it has settled. */
export type RunningWork = Map<Promise<void>, BackgroundWork>;

/** A failure is its owner's to report. */
export function track(running: RunningWork, work: Promise<unknown>, kind: BackgroundWork): void {
  const settled: Promise<void> = work.then(
    () => {},
    () => {},
  );
  running.set(settled, kind);
  void settled.then(() => running.delete(settled));
}

export function running(work: RunningWork, kind?: BackgroundWork): Promise<void>[] {
  return [...work].filter(([, other]) => !kind || other === kind).map(([settled]) => settled);
}

/** Waits for what is added meanwhile, too. */
export async function settle(work: RunningWork, kind?: BackgroundWork): Promise<void> {
  for (let left = running(work, kind); left.length > 0; left = running(work, kind)) {
    await Promise.all(left);
    for (const settled of left) work.delete(settled);
  }
}
