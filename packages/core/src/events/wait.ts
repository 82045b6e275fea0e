/** Lets so much time pass. Raced against work it gives undefined when that takes longer. */
export function wait(milliseconds: number): Promise<undefined> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds, undefined));
}
