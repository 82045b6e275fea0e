/** Many programs write no blanks, but leave room between the words. That has to stay when the text changes. */
import type { PlacedText } from "../../stream/interpreter";
import { type ContentOp, isArrayOperand, type Operand, stringOperand } from "../../stream/operations/contentOp";

/** Room before a place in the text, as "TJ" takes it. */
interface Gap {
  readonly at: number;
  readonly move: number;
}

/** A piece that two texts have in common, and where it begins in each. */
interface CommonPart {
  readonly before: number;
  readonly after: number;
  readonly length: number;
}

/** Comparing longer texts takes too long: their lengths, multiplied. */
const MOST_COMPARED = 4_000_000;

/** Shows a text in place of another one, with the room that is left around the letters that stay. */
export function showWithGaps(
  operation: ContentOp,
  item: PlacedText,
  text: string,
  encode: (part: string) => Uint8Array,
): ContentOp {
  const former = item.glyphs.map(({ unicode }) => unicode ?? "").join("");
  const gaps = gapsOf(operation, item);
  // Changed words may have a letter in common by chance: at the edge between two parts the longer one tells the place.
  const parts = gaps.length > 0 ? commonParts(former, text).sort((a, b) => b.length - a.length) : [];
  const shown: Operand[] = [];
  let start = 0;
  for (const { at, move } of gaps) {
    const part = parts.find(({ before, length }) => at >= before && at <= before + length);
    if (!part) continue;
    const place = part.after + at - part.before;
    if (place > start) shown.push(stringOperand(encode(text.slice(start, place)), true));
    shown.push(move);
    start = place;
  }
  const rest = stringOperand(encode(text.slice(start)), true);
  return shown.length > 0 ? { op: "TJ", args: [[...shown, rest]] } : { op: "Tj", args: [rest] };
}

function gapsOf({ args: [shown] }: ContentOp, { glyphs }: PlacedText): Gap[] {
  if (!isArrayOperand(shown)) return [];
  return shown.flatMap((move, part) => {
    if (typeof move !== "number") return [];
    const before = glyphs.filter((glyph) => glyph.part < part);
    return [{ at: before.reduce((length, { unicode }) => length + (unicode ?? "").length, 0), move }];
  });
}

/** The longest piece that both have, and those on either side of it. */
function commonParts(former: string, text: string, before = 0, after = 0): CommonPart[] {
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
