/** A piece that two texts have in common, and where it begins in each. */
export interface CommonPart {
  readonly before: number;
  readonly after: number;
  readonly length: number;
}

/** Comparing longer texts takes too long: their lengths, multiplied. */
const MOST_COMPARED = 4_000_000;

/** The longest piece that both have, and those on either side of it. */
export function commonParts(former: string, text: string, before = 0, after = 0): CommonPart[] {
  const { at, to, length } = longestCommon(former, text);
  if (length === 0) return [];
  return [
    ...commonParts(former.slice(0, at), text.slice(0, to), before, after),
    { before: before + at, after: after + to, length },
    ...commonParts(former.slice(at + length), text.slice(to + length), before + at + length, after + to + length),
  ];
}

function longestCommon(former: string, text: string) {
  let longest = { at: 0, to: 0, length: 0 };
  if (former.length * text.length > MOST_COMPARED) return longest;
  /** How many characters before each place of the text are the same as those before the place in the former one. */
  let equal = new Uint32Array(text.length + 1);
  for (let at = 1; at <= former.length; at++) {
    const next = new Uint32Array(text.length + 1);
    for (let to = 1; to <= text.length; to++) {
      if (former[at - 1] !== text[to - 1]) continue;
      const length = equal[to - 1] + 1;
      next[to] = length;
      if (length > longest.length) longest = { at: at - length, to: to - length, length };
    }
    equal = next;
  }
  return longest;
}
