import { joinBytes } from "@quorvel/core/bytes";
import { DerError, TAG } from "./derReader";

/** One value. The class is 0 for universal tags and 2 for context-specific ones. */
export function encode(cls: number, constructed: boolean, tag: number, content: Uint8Array): Uint8Array {
  if (tag > 30) throw new DerError("High tag numbers are not written");
  const head = [(cls << 6) | (constructed ? 0x20 : 0) | tag];
  if (content.length < 0x80) {
    head.push(content.length);
  } else {
    const octets = bigEndian(content.length);
    head.push(0x80 | octets.length, ...octets);
  }
  return joinBytes([Uint8Array.from(head), content]);
}

/** At least one octet. */
function bigEndian(value: number): number[] {
  const octets: number[] = [];
  for (let rest = value; rest > 0 || octets.length === 0; rest = Math.floor(rest / 256)) octets.unshift(rest % 256);
  return octets;
}

function unsignedContent(bytes: Uint8Array): Uint8Array {
  const start = bytes.findIndex((byte) => byte !== 0);
  const value = start < 0 ? new Uint8Array(1) : bytes.subarray(start);
  return value[0]! >= 0x80 ? joinBytes([new Uint8Array(1), value]) : value;
}

function integerContent(value: number | Uint8Array): Uint8Array {
  if (typeof value !== "number") return unsignedContent(value);
  if (!Number.isSafeInteger(value) || value < 0) throw new DerError("Only small non-negative integers are written");
  return unsignedContent(Uint8Array.from(bigEndian(value)));
}

function oidContent(oid: string): Uint8Array {
  const parts = /^[012](\.\d{1,39})+$/.test(oid) ? oid.split(".").map(BigInt) : [];
  const [root, second, ...rest] = parts;
  if (root === undefined || second === undefined || (root < 2n && second >= 40n)) {
    throw new DerError(`Bad object identifier ${oid}`);
  }
  return Uint8Array.from([root * 40n + second, ...rest].flatMap(base128));
}

function base128(value: bigint): number[] {
  const octets = [Number(value & 0x7fn)];
  for (let rest = value >> 7n; rest > 0n; rest >>= 7n) octets.unshift(Number(rest & 0x7fn) | 0x80);
  return octets;
}

/** UTCTime for the years that it can tell, to the second. */
function time(milliseconds: number): Uint8Array {
  const date = new Date(milliseconds);
  const digits = `${date.toISOString().slice(0, 19).replace(/\D/g, "")}Z`;
  const year = date.getUTCFullYear();
  const isShort = year >= 1950 && year <= 2049;
  const text = new TextEncoder().encode(isShort ? digits.slice(2) : digits);
  return encode(0, false, isShort ? TAG.UTC_TIME : TAG.GENERALIZED_TIME, text);
}

function compareBytes(a: Uint8Array, b: Uint8Array): number {
  const length = Math.min(a.length, b.length);
  for (let i = 0; i < length; i++) if (a[i] !== b[i]) return a[i]! - b[i]!;
  return a.length - b.length;
}

const sorted = (items: readonly Uint8Array[]) => joinBytes(items.toSorted(compareBytes));

/** The DER writer. Everything that it gives or takes as an item is a whole encoding. */
export const w = {
  seq: (...items: readonly Uint8Array[]) => encode(0, true, TAG.SEQUENCE, joinBytes(items)),
  /** A SET OF, in the order that DER demands. */
  set: (...items: readonly Uint8Array[]) => encode(0, true, TAG.SET, sorted(items)),
  /** A number, or unsigned big-endian bytes. */
  int: (value: number | Uint8Array) => encode(0, false, TAG.INTEGER, integerContent(value)),
  oid: (oid: string) => encode(0, false, TAG.OID, oidContent(oid)),
  octets: (bytes: Uint8Array) => encode(0, false, TAG.OCTET_STRING, bytes),
  /** Whole octets, without unused bits. */
  bits: (bytes: Uint8Array) => encode(0, false, TAG.BIT_STRING, joinBytes([new Uint8Array(1), bytes])),
  null: () => encode(0, false, TAG.NULL, new Uint8Array()),
  utf8: (text: string) => encode(0, false, TAG.UTF8, new TextEncoder().encode(text)),
  time,
  explicit: (tag: number, item: Uint8Array) => encode(2, true, tag, item),
  /** A SET OF whose own tag is replaced by [tag]. */
  implicitSet: (tag: number, ...items: readonly Uint8Array[]) => encode(2, true, tag, sorted(items)),
  /** Encodings as they stand, one behind the other. */
  raw: (...items: readonly Uint8Array[]) => joinBytes(items),
} as const;
