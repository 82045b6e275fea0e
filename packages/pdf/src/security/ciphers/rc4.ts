/** RC4, its own inverse. The key must not be empty. */
export function rc4(key: Uint8Array, data: Uint8Array): Uint8Array {
  const state = Uint8Array.from({ length: 256 }, (_, i) => i);
  // The key repeats over the 256 steps. Each step only swaps two entries, so the state stays a
  // permutation of 0 to 255.
  for (let i = 0, j = 0; i < 256; i++) {
    const here = state[i]!;
    j = (j + here + key[i % key.length]!) & 255;
    state[i] = state[j]!;
    state[j] = here;
  }
  const output = new Uint8Array(data.length);
  // The data never enters the state, so the keystream depends on the key alone.
  for (let n = 0, i = 0, j = 0; n < data.length; n++) {
    i = (i + 1) & 255;
    const here = state[i]!;
    j = (j + here) & 255;
    const there = state[j]!;
    state[i] = there;
    state[j] = here;
    output[n] = data[n]! ^ state[(here + there) & 255]!;
  }
  return output;
}
