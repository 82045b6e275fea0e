const lastWork = new Map<string, Promise<unknown>>();

/** Work of one name is done one after the other, in all windows. Pages that came without https can't wait for each other. */
export function oneAtATime<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  const locks: LockManager | undefined = globalThis.navigator?.locks;
  if (locks) return locks.request(name, work) as Promise<Result>;
  const done = (lastWork.get(name) ?? Promise.resolve()).then(work);
  lastWork.set(
    name,
    done.catch(() => {}),
  );
  return done;
}
