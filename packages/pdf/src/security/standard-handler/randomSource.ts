/** Gives the number of random bytes asked for. */
export type RandomSource = (count: number) => Uint8Array;

export const secureRandom: RandomSource = (count) => crypto.getRandomValues(new Uint8Array(count));

/** Exactly the bytes asked for; a source that runs dry must never weaken a key or a vector. */
export function drawBytes(random: RandomSource, count: number): Uint8Array {
  const bytes = random(count);
  if (bytes.length < count) throw new Error("the random source gave too few bytes");
  return bytes.slice(0, count);
}
