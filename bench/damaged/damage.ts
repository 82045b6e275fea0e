import { seededRandom } from "@quorvel/annotations/geometry/paths/randomSource";
import { joinBytes } from "@quorvel/core/bytes";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";

const [SLASH, ZERO, NINE, R] = Array.from("/09R", (char) => char.charCodeAt(0));

type Damage = (bytes: Uint8Array, random: () => number) => Uint8Array;

const upTo = (random: () => number, end: number) => Math.floor(random() * end);

/** A place that says something: a name, a number or a reference. */
function tellingPlace(bytes: Uint8Array, random: () => number): number {
  for (let tries = 0; tries < 200; tries++) {
    const at = upTo(random, bytes.length);
    if (bytes[at] === SLASH || bytes[at] === R || isDigit(bytes[at])) return at;
  }
  return 0;
}

const isDigit = (byte: number) => byte >= ZERO && byte <= NINE;

/** What happens to files on their way. */
const DAMAGES: Readonly<Record<string, Damage>> = {
  flipped(bytes, random) {
    const damaged = bytes.slice();
    for (let left = 1 + upTo(random, 3); left > 0; left--) damaged[tellingPlace(bytes, random)] = upTo(random, 256);
    return damaged;
  },
  noise(bytes, random) {
    const damaged = bytes.slice();
    for (let left = 20; left > 0; left--) damaged[upTo(random, bytes.length)] = upTo(random, 256);
    return damaged;
  },
  cut: (bytes, random) => bytes.slice(0, upTo(random, bytes.length * 0.7) + Math.ceil(bytes.length * 0.3)),
  shifted(bytes, random) {
    const at = tellingPlace(bytes, random);
    return joinBytes([bytes.subarray(0, at), latin1Bytes("x y"), bytes.subarray(at)]);
  },
  dropped(bytes, random) {
    const at = tellingPlace(bytes, random);
    return joinBytes([bytes.subarray(0, at), bytes.subarray(at + 1 + upTo(random, 8))]);
  },
  huge(bytes, random) {
    const damaged = bytes.slice();
    for (let left = 3; left > 0; left--) {
      let at = tellingPlace(bytes, random);
      while (isDigit(damaged[at])) damaged[at++] = NINE;
    }
    return damaged;
  },
};

export interface Variant {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** The same number always gives the same damage. */
export function damagedVariant(name: string, bytes: Uint8Array, number: number): Variant {
  const random = seededRandom(`${number}`);
  const kinds = Object.keys(DAMAGES);
  const kind = kinds[upTo(random, kinds.length)];
  return { name: `${number}-${kind}-${name}`, bytes: DAMAGES[kind](bytes, random) };
}
