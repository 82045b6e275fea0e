/*
 * Turns DER bytes into a tree of nodes and reads plain values out of them. parseDer starts
 * readNode, which calls itself for the values inside a constructed one; a node keeps offsets into
 * the input, so the caller must not change those bytes while nodes are in use. The read functions
 * check a node's tag where they need a certain type and then interpret its content. Indefinite
 * lengths and segmented strings are accepted as well. Bad encodings end in a DerError, which
 * readEach relies on to tell them from other failures.
 */
import { bytesToHex } from "@noble/hashes/utils.js";
import { joinBytes } from "@quorvel/core/bytes";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";

/** What the reader and the writer throw. */
export class DerError extends Error {
  override readonly name = "DerError";
}

/** The universal tags. */
export const TAG = {
  BOOLEAN: 1,
  INTEGER: 2,
  BIT_STRING: 3,
  OCTET_STRING: 4,
  NULL: 5,
  OID: 6,
  UTF8: 12,
  SEQUENCE: 16,
  SET: 17,
  PRINTABLE: 19,
  T61: 20,
  IA5: 22,
  UTC_TIME: 23,
  GENERALIZED_TIME: 24,
  BMP: 30,
} as const;

/** One value. Its bytes are views into the input, never a new encoding: signatures and digests are taken over them. */
export interface DerNode {
  /** 0 universal, 1 application, 2 context-specific, 3 private. */
  readonly cls: number;
  readonly constructed: boolean;
  /**
   * Means nothing without `cls`: universal 3 is a bit string, context-specific 3 is whatever the
   * structure around it says.
   */
  readonly tag: number;
  /** The whole encoding. */
  readonly bytes: Uint8Array;
  /** Without the two zero octets that end a value of indefinite length. */
  readonly content: Uint8Array;
  /** Empty for a primitive value. */
  readonly children: readonly DerNode[];
}

/** An algorithm identifier. */
export interface Algorithm {
  readonly oid: string;
  /** Null when they are absent or NULL. */
  readonly params: DerNode | null;
}

/**
 * The outermost value has depth 0. The limit keeps nested input from exhausting the call stack.
 */
const MAX_DEPTH = 64;
/** More than the largest revocation lists hold; each takes about a hundred bytes of memory. */
const MAX_VALUES = 4_000_000;
const MAX_TAG_OCTETS = 4;
const MAX_LENGTH_OCTETS = 4;
/**
 * Six octets are 48 bits, within the 53 that a number holds exactly.
 */
const MAX_SMALL_INT_OCTETS = 6;
/** Identifiers made from a UUID have parts of 19 octets; none is longer. */
const MAX_OID_PART_OCTETS = 20;

/** Revocation lists hold millions of values, so the views are made only when somebody asks for them. */
class ParsedNode implements DerNode {
  /**
   * The offsets count from the start of `buffer`. For an indefinite length `contentEnd` lies two
   * before `end`, otherwise they are equal.
   */
  constructor(
    private readonly buffer: Uint8Array,
    private readonly start: number,
    private readonly end: number,
    private readonly contentStart: number,
    private readonly contentEnd: number,
    readonly cls: number,
    readonly constructed: boolean,
    readonly tag: number,
    readonly children: readonly DerNode[],
  ) {}

  /**
   * A new view on each call, so compare the octets and not the objects.
   */
  get bytes(): Uint8Array {
    return this.buffer.subarray(this.start, this.end);
  }

  get content(): Uint8Array {
    return this.buffer.subarray(this.contentStart, this.contentEnd);
  }
}

/**
 * Shared by all values without children, so that millions of them don't each hold an empty array.
 */
const NO_CHILDREN: readonly DerNode[] = [];

/** Reads the value that starts at `start`, and all inside it. `next` is where the one behind it starts. */
export function readNode(
  buffer: Uint8Array,
  start: number,
  end: number,
  depth = 0,
  budget = { left: MAX_VALUES },
): { node: DerNode; next: number } {
  if (depth > MAX_DEPTH) throw new DerError("Nested too deeply");
  // The whole tree counts down one budget object, so many small values side by side are limited as
  // well as deep ones.
  if (budget.left-- <= 0) throw new DerError("Too many values");
  if (start >= end) throw new DerError("Truncated");
  const first = buffer[start]!;
  const constructed = (first & 0x20) !== 0;
  const { tag, at } = readTag(buffer, start, end);
  const { length, from } = readLength(buffer, at, end);
  if (length === null && !constructed) throw new DerError("Indefinite length on a primitive");
  // `end` is where the surrounding content ends, so an inner value can't reach beyond the one that
  // holds it.
  if (length !== null && length > end - from) throw new DerError("Length past the end");
  const children: DerNode[] = [];
  // For an indefinite length this is only the limit for the children; the real end is known once
  // the loop has stopped.
  const contentEnd = length === null ? end : from + length;
  let position = from;
  // An indefinite value ends at two zero octets, a definite one exactly at its length. If the
  // zeros never come, the next readNode finds no input left and throws, so the loop ends in either
  // case.
  const endsHere = () =>
    length === null
      ? position + 1 < end && buffer[position] === 0 && buffer[position + 1] === 0
      : position === contentEnd;
  while (constructed && !endsHere()) {
    const inner = readNode(buffer, position, contentEnd, depth + 1, budget);
    children.push(inner.node);
    position = inner.next;
  }
  // Steps over the two zero octets, which belong to `bytes` but not to `content`.
  const next = length === null ? position + 2 : contentEnd;
  const held = children.length > 0 ? children : NO_CHILDREN;
  return {
    node: new ParsedNode(
      buffer,
      start,
      next,
      from,
      length === null ? position : contentEnd,
      first >> 6,
      constructed,
      tag,
      held,
    ),
    next,
  };
}

function readTag(buffer: Uint8Array, start: number, end: number): { tag: number; at: number } {
  const low = buffer[start]! & 0x1f;
  if (low !== 0x1f) return { tag: low, at: start + 1 };
  let tag = 0;
  // Seven bits an octet, the high bit set on all but the last: 81 01 gives 1 × 128 + 1 = 129.
  for (let octet = 1; octet <= MAX_TAG_OCTETS; octet++) {
    if (start + octet >= end) throw new DerError("Truncated tag");
    const byte = buffer[start + octet]!;
    tag = tag * 128 + (byte & 0x7f);
    if (byte < 0x80) return { tag, at: start + octet + 1 };
  }
  throw new DerError("Tag too long");
}

/** The length is null where it is indefinite. */
function readLength(buffer: Uint8Array, at: number, end: number): { length: number | null; from: number } {
  if (at >= end) throw new DerError("Truncated length");
  const first = buffer[at]!;
  if (first < 0x80) return { length: first, from: at + 1 };
  if (first === 0x80) return { length: null, from: at + 1 };
  const octets = first & 0x7f;
  if (octets > MAX_LENGTH_OCTETS) throw new DerError("Length too long");
  // `at + octets` is the last length octet, so it must itself lie before `end`.
  if (at + octets >= end) throw new DerError("Truncated length");
  return { length: unsigned(buffer.subarray(at + 1, at + 1 + octets)), from: at + 1 + octets };
}

/**
 * Multiplies instead of shifting, since shifts would make four octets from 0x80000000 on negative.
 * Empty input gives 0.
 */
function unsigned(bytes: Uint8Array): number {
  return bytes.reduce((value, byte) => value * 256 + byte, 0);
}

/** The one value that the bytes hold. */
export function parseDer(bytes: Uint8Array, allowTrailing = false): DerNode {
  const { node, next } = readNode(bytes, 0, bytes.length);
  if (next !== bytes.length && !allowTrailing) throw new DerError("Trailing bytes");
  return node;
}

/** What pieces of DER hold, without those that can't be read. */
export function readEach<Value>(list: readonly Uint8Array[], read: (der: Uint8Array) => Value): Value[] {
  // The result can be shorter than the list, so positions in the two need not match.
  return list.flatMap((der) => {
    try {
      return [read(der)];
    } catch (error) {
      if (error instanceof DerError) return [];
      throw error;
    }
  });
}

export function isUniversal(node: DerNode | null | undefined, tag: number): node is DerNode & { readonly cls: 0 } {
  return node?.cls === 0 && node.tag === tag;
}

export function isContext(node: DerNode | null | undefined, tag: number): node is DerNode & { readonly cls: 2 } {
  return node?.cls === 2 && node.tag === tag;
}

export function child(node: DerNode, index: number, what: string): DerNode {
  const found = node.children[index];
  if (!found) throw new DerError(`Missing ${what}`);
  return found;
}

export function expect(node: DerNode | null | undefined, tag: number, what: string): DerNode {
  if (!isUniversal(node, tag)) throw new DerError(`Expected ${what}`);
  return node;
}

export function readOid(node: DerNode): string {
  const { content } = expect(node, TAG.OID, "an object identifier");
  if (content.length === 0) throw new DerError("Empty object identifier");
  const parts: bigint[] = [];
  let start = 0;
  // An octet below 0x80 ends a part. Octets left over after the last such one mean that the
  // identifier is cut off.
  content.forEach((byte, at) => {
    if (byte >= 0x80) return;
    parts.push(base128(content.subarray(start, at + 1)));
    start = at + 1;
  });
  if (start < content.length) throw new DerError("Expected an object identifier");
  const first = parts[0]!;
  // Under roots 0 and 1 the second part stays below 40, so anything from 80 on belongs to root 2:
  // 85 is 2.5.
  const root = first < 40n ? 0n : first < 80n ? 1n : 2n;
  return [root, first - 40n * root, ...parts.slice(1)].join(".");
}

function base128(octets: Uint8Array): bigint {
  if (octets.length > MAX_OID_PART_OCTETS) throw new DerError("Expected an object identifier");
  return octets.reduce((value, byte) => (value << 7n) | BigInt(byte & 0x7f), 0n);
}

/** Lower-case hexadecimal without leading zeros, as serial numbers are compared. */
export function readIntegerHex(node: DerNode): string {
  const { content } = expect(node, TAG.INTEGER, "an integer");
  // Strips single digits, not octets, so 00 0f 01 becomes f01. The sign is not considered, and a
  // zero stays "0".
  return bytesToHex(content).replace(/^0+/, "") || "0";
}

export function readSmallInt(node: DerNode): number {
  const { content } = expect(node, TAG.INTEGER, "an integer");
  if (content.length > MAX_SMALL_INT_OCTETS) throw new DerError("Integer too large");
  const value = unsigned(content);
  // Two's complement: ff is 255 - 256 = -1. Empty content gives 0.
  return content.length > 0 && content[0]! >= 0x80 ? value - 256 ** content.length : value;
}

/** Without the octet that counts the unused bits. */
export function readBitString(node: DerNode): Uint8Array {
  const { content, constructed } = expect(node, TAG.BIT_STRING, "a bit string");
  if (content.length === 0 || constructed) throw new DerError("Expected a bit string");
  return content.subarray(1);
}

/** The content of a string, joined where it is stored in segments. */
export function stringBytes(node: DerNode): Uint8Array {
  if (!node.constructed) return node.content;
  const segments: Uint8Array[] = [];
  // Segments can be segmented themselves; the depth limit of readNode bounds this recursion too.
  const collect = (part: DerNode) => {
    if (part.constructed) part.children.forEach(collect);
    else segments.push(part.content);
  };
  collect(node);
  return joinBytes(segments);
}

/**
 * Keeps a leading byte order mark in the text. Malformed input gives replacement characters, not
 * an error.
 */
const UTF8 = new TextDecoder("utf-8", { ignoreBOM: true });
const UTF16 = new TextDecoder("utf-16be", { ignoreBOM: true });

export function readString(node: DerNode): string {
  const bytes = stringBytes(node);
  if (isUniversal(node, TAG.BMP)) return UTF16.decode(bytes);
  return isUniversal(node, TAG.UTF8) ? UTF8.decode(bytes) : latin1Text(bytes);
}

const ZONE = "(?:Z|([+-])(\\d{2})(\\d{2}))";
/**
 * The empty group stands where the other pattern has its fraction, so timeOf can take the groups
 * of both by the same positions.
 */
const UTC_TIME = new RegExp(`^(\\d{2})(\\d{2})(\\d{2})(\\d{2})(\\d{2})(\\d{2})?()${ZONE}$`);
const GENERALIZED_TIME = new RegExp(`^(\\d{4})(\\d{2})(\\d{2})(\\d{2})(\\d{2})(\\d{2})?(?:[.,](\\d{1,20}))?${ZONE}?$`);

/** Milliseconds since 1970. */
export function readTime(node: DerNode): number {
  // Needs ?? and not ||, because 0 is a valid time, the start of 1970.
  if (isUniversal(node, TAG.UTC_TIME)) return timeOf(UTC_TIME, node) ?? fail("Bad UTCTime");
  if (isUniversal(node, TAG.GENERALIZED_TIME)) return timeOf(GENERALIZED_TIME, node) ?? fail("Bad GeneralizedTime");
  throw new DerError("Expected a time");
}

function fail(message: string): never {
  throw new DerError(message);
}

function timeOf(pattern: RegExp, { content }: DerNode): number | null {
  // The longest text that matches has 40 characters, so cutting at 64 can't make an overlong one
  // pass.
  const match = pattern.exec(latin1Text(content.subarray(0, 64)));
  if (!match) return null;
  const [, year, month, day, hour, minute, second = "0", fraction = "0", sign, zoneHours, zoneMinutes] = match;
  // Two digits from 50 on mean 19xx, those below 20xx: 50 is 1950, 49 is 2049.
  const fullYear = year!.length === 4 ? Number(year) : Number(year) + (Number(year) >= 50 ? 1900 : 2000);
  const date = new Date(0);
  date.setUTCFullYear(fullYear, Number(month) - 1, Number(day));
  // Date rolls impossible days over, so 30 February would come back as a day in March and fail
  // here.
  const isDate = date.getUTCMonth() === Number(month) - 1 && date.getUTCDate() === Number(day);
  // A leap second is written as 60.
  if (!isDate || Number(hour) > 23 || Number(minute) > 59 || Number(second) > 60) return null;
  // Second 60 rolls into the next minute. A fraction of 25 is 0.25, so 250 milliseconds.
  date.setUTCHours(Number(hour), Number(minute), Number(second), Math.round(Number(`0.${fraction}`) * 1000));
  const zone = sign ? (Number(zoneHours) * 60 + Number(zoneMinutes)) * 60_000 : 0;
  // A zone ahead of UTC is taken off: 03:04:05+0230 is 00:34:05. A GeneralizedTime without a zone
  // counts as UTC.
  return date.getTime() - (sign === "-" ? -zone : zone);
}

export function readAlgorithm(node: DerNode): Algorithm {
  const sequence = expect(node, TAG.SEQUENCE, "an algorithm identifier");
  const params = sequence.children[1];
  const hasParams = params !== undefined && !isUniversal(params, TAG.NULL);
  return { oid: readOid(child(sequence, 0, "algorithm")), params: hasParams ? params : null };
}
