/*
 * Makes damaged variants of a PDF that can be repeated from a number. The number seeds one random
 * source, which first picks the kind of damage and then settles all its details, so another order
 * of draws gives other files. Some kinds change raw bytes, others rewrite the syntax as Latin-1
 * text, where one character stands for one byte and positions in both agree. Packed objects are
 * inflated, damaged as text and deflated again.
 */
import { deflateSync, inflateSync } from "node:zlib";
import { seededRandom } from "@quorvel/annotations/geometry/paths/randomSource";
import { joinBytes } from "@quorvel/core/bytes";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";

const [SLASH, ZERO, NINE, R] = Array.from("/09R", (char) => char.charCodeAt(0));

type Damage = (bytes: Uint8Array, random: () => number) => Uint8Array;

/**
 * A whole number from 0 to end - 1, and 0 when end is 0. An empty list thus gives index 0, where
 * nothing stands.
 */
const upTo = (random: () => number, end: number) => Math.floor(random() * end);

/** A place that says something: a name, a number or a reference. */
function tellingPlace(bytes: Uint8Array, random: () => number): number {
  // The tries are limited, so that bytes without any such place can't keep it going forever. Then
  // the start of the file is taken.
  for (let tries = 0; tries < 200; tries++) {
    const at = upTo(random, bytes.length);
    if (bytes[at] === SLASH || bytes[at] === R || isDigit(bytes[at])) return at;
  }
  return 0;
}

/**
 * False past the end, too, where the byte is undefined. Loops over digits stop there.
 */
const isDigit = (byte: number) => byte >= ZERO && byte <= NINE;

/** What happens to files on their way. */
const DAMAGES: Readonly<Record<string, Damage>> = {
  flipped(bytes, random) {
    const damaged = bytes.slice();
    // Changes one to three bytes. The places are sought in the given bytes, so earlier hits don't
    // steer later ones.
    for (let left = 1 + upTo(random, 3); left > 0; left--) damaged[tellingPlace(bytes, random)] = upTo(random, 256);
    return damaged;
  },
  noise(bytes, random) {
    const damaged = bytes.slice();
    for (let left = 20; left > 0; left--) damaged[upTo(random, bytes.length)] = upTo(random, 256);
    return damaged;
  },
  // Keeps at least 30 percent: of 1000 bytes, the first 300 to 999 stay.
  cut: (bytes, random) => bytes.slice(0, upTo(random, bytes.length * 0.7) + Math.ceil(bytes.length * 0.3)),
  shifted(bytes, random) {
    // Three more bytes move all that follows, so the offsets in the file no longer fit.
    const at = tellingPlace(bytes, random);
    return joinBytes([bytes.subarray(0, at), latin1Bytes("x y"), bytes.subarray(at)]);
  },
  dropped(bytes, random) {
    // Takes out one to eight bytes, beginning with the telling one.
    const at = tellingPlace(bytes, random);
    return joinBytes([bytes.subarray(0, at), bytes.subarray(at + 1 + upTo(random, 8))]);
  },
  huge(bytes, random) {
    const damaged = bytes.slice();
    for (let left = 3; left > 0; left--) {
      let at = tellingPlace(bytes, random);
      // Only the digits from the place onwards become nines: 1024 hit at its 0 turns into 1999. A
      // place at a slash or an R changes nothing.
      while (isDigit(damaged[at])) damaged[at++] = NINE;
    }
    return damaged;
  },
};

/** What writers get wrong, in the texts of the objects. */
const MISTAKES: Readonly<Record<string, Mistake>> = {
  exchanged(text, random) {
    // Only the object number is exchanged, for one that some reference in the text names. The
    // generation stays.
    const numbers = [...text.matchAll(REFERENCE)].map(([, num]) => num);
    return changedSome(text, REFERENCE, random, ([, , gen]) => `${numbers[upTo(random, numbers.length)]} ${gen} R`);
  },
  generations: (text, random) =>
    changedSome(text, /\b(\d+) (\d+) (R|obj)\b/g, random, ([, num, , word]) => `${num} ${upTo(random, 4)} ${word}`),
  lengths: (text, random) =>
    changedSome(text, /\/Length (\d+)(?! \d+ R)/g, random, ([, length]) => {
      // Nothing, slightly too short, slightly too long, or far past the end: for 100 these are 0,
      // 91 to 99, 101 to 199 and 2147483648.
      const others = [0, Number(length) - 1 - upTo(random, 9), Number(length) + 1 + upTo(random, 99), 2 ** 31];
      return `/Length ${others[upTo(random, others.length)]}`;
    }),
  kinds: (text, random) =>
    changedSome(
      text,
      /\/Type ?\/(?:Pages?|Catalog|ObjStm|XRef|Annot)\b/g,
      random,
      () => KINDS[upTo(random, KINDS.length)],
    ),
};

type Mistake = (text: string, random: () => number) => string;

const REFERENCE = /\b(\d+) (\d+) R\b/g;
const KINDS = ["", "/Type /Font", "/Type /Page", "/Type /Pages", "/Type null"];

/**
 * Rewrites one to three matches, fewer when the same one is drawn twice. Without a match the text
 * comes back as it was.
 */
function changedSome(
  text: string,
  pattern: RegExp,
  random: () => number,
  change: (match: RegExpMatchArray) => string,
): string {
  const matches = [...text.matchAll(pattern)];
  const chosen = new Set(Array.from({ length: 1 + upTo(random, 3) }, () => upTo(random, matches.length)));
  let changed = "";
  let end = 0;
  for (const [index, match] of matches.entries()) {
    if (!chosen.has(index)) continue;
    changed += text.slice(end, match.index) + change(match);
    end = match.index + match[0].length;
  }
  return changed + text.slice(end);
}

/** The same where the objects are packed: they are damaged in their streams, which are packed again. */
function inObjectStreams(bytes: Uint8Array, random: () => number): Uint8Array {
  const text = latin1Text(bytes);
  const streams = [...text.matchAll(/<<(?:(?!<<|>>).)*\/ObjStm(?:(?!endobj).)*?stream\r?\n/gs)];
  const stream = streams[upTo(random, streams.length)];
  const first = Number(/\/First (\d+)/.exec(stream?.[0] ?? "")?.[1]);
  // Without such a stream the number is NaN, which this comparison turns away as it does 0.
  if (!stream || !(first > 0)) return latin1Bytes(MISTAKES.exchanged(text, random));
  const start = stream.index + stream[0].length;
  const end = text.indexOf("endstream", start);
  try {
    const unpacked = latin1Text(inflateSync(bytes.subarray(start, end)));
    const mistakes = Object.values(MISTAKES);
    // What stands before the objects tells their places: these are wrong behind a text of another length.
    const damaged = unpacked.slice(0, first) + mistakes[upTo(random, mistakes.length)](unpacked.slice(first), random);
    // What follows the stream is copied as it was, so another packed size moves it away from its
    // recorded offsets.
    const packed = deflateSync(latin1Bytes(damaged));
    const head = stream[0].replace(/\/Length \d+/, `/Length ${packed.length}`);
    const before = latin1Bytes(text.slice(0, stream.index) + head);
    return joinBytes([before, packed, latin1Bytes(`\n${text.slice(end)}`)]);
  } catch {
    return latin1Bytes(MISTAKES.exchanged(text, random)); // its streams are packed otherwise
  }
}

export interface Variant {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** The same number always gives the same damage. */
export function damagedVariant(name: string, bytes: Uint8Array, number: number): Variant {
  const random = seededRandom(`${number}`);
  const mistakes = Object.entries(MISTAKES).map(([kind, mistake]): [string, Damage] => [
    kind,
    (given) => latin1Bytes(mistake(latin1Text(given), random)),
  ]);
  const all: [string, Damage][] = [...Object.entries(DAMAGES), ...mistakes, ["packed", inObjectStreams]];
  // The kind depends on the order and length of this list of eleven. Another entry changes what
  // the old numbers give.
  const [kind, damage] = all[upTo(random, all.length)];
  return { name: `${number}-${kind}-${name}`, bytes: damage(bytes, random) };
}
