/**
 * Locks of the browser tell windows of each other. They end with the page that holds them, however it ends. Gives what lets go
 * of the lock, which is done once others can have it; null when another holds it for longer than we wait. Pages that came
 * without https know of no others.
 */
export async function takeLock(name: string, waitMs = 0): Promise<(() => Promise<void>) | null> {
  const locks: LockManager | undefined = globalThis.navigator?.locks;
  if (!locks) return async () => {};
  // On a busy computer the answer may come after a short patience has ended, also for a lock that nobody holds.
  const letGo = await request(locks, name, { ifAvailable: true });
  return letGo || waitMs <= 0 ? letGo : request(locks, name, { signal: AbortSignal.timeout(waitMs) });
}

/** Of all that this browser's windows hold. */
export async function namesOfLocks(): Promise<string[]> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {};
  return held.flatMap(({ name }) => name ?? []);
}

function request(locks: LockManager, name: string, patience: LockOptions): Promise<(() => Promise<void>) | null> {
  return new Promise((resolve, reject) => {
    const released: Promise<void> = locks.request(name, patience, async (lock) => {
      if (!lock) resolve(null);
      else await new Promise<void>((end) => resolve(() => endOf(released, end)));
    });
    released.catch((error) => (error.name === "TimeoutError" ? resolve(null) : reject(error)));
  });
}

function endOf(released: Promise<void>, end: () => void): Promise<void> {
  end();
  return released;
}
