/** The first position at or after `from` where the ASCII text `needle` starts, or -1. */
export function indexOf(bytes: Uint8Array, needle: string, from = 0): number {
  const first = needle.charCodeAt(0);
  let at = bytes.indexOf(first, from);
  while (at >= 0 && !holdsAt(bytes, needle, at)) at = bytes.indexOf(first, at + 1);
  return at;
}

/** The last position where the ASCII text `needle` starts, at most `window` bytes before the end, or -1. */
export function lastIndexOf(bytes: Uint8Array, needle: string, window: number): number {
  const lowest = Math.max(0, bytes.length - window);
  for (let at = bytes.length - needle.length; at >= lowest; at--) {
    if (holdsAt(bytes, needle, at)) return at;
  }
  return -1;
}

export function holdsAt(bytes: Uint8Array, needle: string, at: number): boolean {
  for (let i = 0; i < needle.length; i++) {
    if (bytes[at + i] !== needle.charCodeAt(i)) return false;
  }
  return true;
}

/** The first of the sorted numbers that is greater than `value`, or else the last one. */
export function firstAbove(sorted: Float64Array, value: number): number {
  let low = 0;
  let high = sorted.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (sorted[middle] > value) high = middle;
    else low = middle + 1;
  }
  return sorted[low];
}
