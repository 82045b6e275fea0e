/** Work of one name is done by one window after the other. Pages that came without https can't wait for each other. */
export function oneAtATime<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  const locks: LockManager | undefined = navigator.locks;
  return locks ? (locks.request(`quorvel-cloud ${name}`, work) as Promise<Result>) : work();
}
