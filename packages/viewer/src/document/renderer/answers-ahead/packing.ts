import { joinBytes } from "@quorvel/core/bytes";
import type { AnswersAhead } from "./answers";

/** Arrays of numbers stand one behind the other, and after them a text with the rest. The first number is its start. */
const KINDS = [
  Uint8Array,
  Uint8ClampedArray,
  Int8Array,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
];
const ALIGNMENT = 4;

/** What the text holds in place of an array of numbers: its kind, start and length. Kind −1 is a mere buffer. */
const NUMBERS = "\u007fn";
/** In place of a record that has been there before, such as a letter: how many others came before it. */
const AGAIN = "\u007fa";

interface Marked {
  readonly [NUMBERS]?: readonly [kind: number, start: number, length: number];
  readonly [AGAIN]?: number;
}

/** Answers as bytes, for the way from the host to the page. Fails for a value that the text can't hold. */
export function packAnswers(answers: AnswersAhead): Uint8Array {
  const textStart = new Uint32Array(1);
  const parts = [new Uint8Array(textStart.buffer)];
  let end = ALIGNMENT;
  const put = (buffer: ArrayBuffer, start: number, size: number) => {
    const place = end;
    const room = Math.ceil(size / ALIGNMENT) * ALIGNMENT;
    parts.push(new Uint8Array(buffer, start, size), new Uint8Array(room - size));
    end += room;
    return place;
  };
  const records = new Map<object, number>();
  const text = JSON.stringify(answers, (_, value) => {
    if (typeof value === "number" && !Number.isFinite(value)) throw new RangeError(`${value} can't be packed`);
    if (typeof value !== "object" || value === null || Array.isArray(value)) return value;
    if (value instanceof ArrayBuffer) return { [NUMBERS]: [-1, put(value, 0, value.byteLength), value.byteLength] };
    const kind = KINDS.indexOf(value.constructor);
    if (kind >= 0) return { [NUMBERS]: [kind, put(value.buffer, value.byteOffset, value.byteLength), value.length] };
    if (value instanceof Map || value instanceof Set || ArrayBuffer.isView(value)) {
      throw new TypeError(`a ${value.constructor.name} can't be packed`);
    }
    const before = records.get(value);
    if (before !== undefined) return { [AGAIN]: before };
    records.set(value, records.size);
    return value;
  });
  textStart[0] = end;
  return joinBytes([...parts, new TextEncoder().encode(text)]);
}

/**
 * Each array of numbers gets memory of its own. The page sends them on to the worker that draws, piece by piece, and a part
 * of a larger memory would take all of it along each time.
 */
export function unpackAnswers(packed: Uint8Array): AnswersAhead {
  const { buffer, byteOffset } = (
    packed.byteOffset % ALIGNMENT === 0 ? packed : packed.slice()
  ) as Uint8Array<ArrayBuffer>;
  const [textStart] = new Uint32Array(buffer, byteOffset, 1);
  const records: object[] = [];
  const unpack = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) {
      for (let index = 0; index < value.length; index++) value[index] = unpack(value[index]);
      return value;
    }
    const { [NUMBERS]: numbers, [AGAIN]: before } = value as Marked;
    if (before !== undefined) return records[before];
    if (numbers) {
      const [kind, start, length] = numbers;
      const from = byteOffset + start;
      return kind < 0 ? buffer.slice(from, from + length) : new KINDS[kind](buffer, from, length).slice();
    }
    records.push(value);
    const members = value as Record<string, unknown>;
    for (const name in members) members[name] = unpack(members[name]);
    return members;
  };
  return unpack(JSON.parse(new TextDecoder().decode(packed.subarray(textStart)))) as AnswersAhead;
}
