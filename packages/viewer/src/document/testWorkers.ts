import { expect, vi } from "vitest";

interface WorkerRecord {
  ended: boolean;
}

/** Every worker that is started from now on, and whether it was ended; until the globals are unstubbed. */
export function recordWorkers(): WorkerRecord[] {
  const workers: WorkerRecord[] = [];
  vi.stubGlobal(
    "Worker",
    class extends Worker {
      readonly record: WorkerRecord = { ended: false };
      constructor(...args: ConstructorParameters<typeof Worker>) {
        super(...args);
        workers.push(this.record);
      }
      override terminate() {
        this.record.ended = true;
        super.terminate();
      }
    },
  );
  return workers;
}

export async function expectAllEnded(workers: readonly WorkerRecord[]): Promise<void> {
  await vi.waitFor(() => expect(workers.filter(({ ended }) => !ended)).toEqual([]), 20_000);
}
