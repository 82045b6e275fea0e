/** What work in steps comes to, for those who don't pause on the way. */
export function atOnce<Result>(steps: Generator<void, Result>): Result {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/** As `atOnce`, with `pause` awaited at each step. */
export async function inPieces<Result>(steps: Generator<void, Result>, pause: () => Promise<void>): Promise<Result> {
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value;
    await pause();
  }
}
