/** Numbers in [0, 1) that are the same for the same text everywhere, so that a drawing looks the same on each redraw. */
export function seededRandom(seed: string): () => number {
  return seededNoise(fnv1a(seed));
}

/** As `seededRandom`, from a whole number (the generator mulberry32). */
export function seededNoise(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 0x1_0000_0000;
  };
}

/** The 32-bit FNV-1a hash, one UTF-16 unit a step. */
function fnv1a(text: string): number {
  let hash = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  return hash;
}
