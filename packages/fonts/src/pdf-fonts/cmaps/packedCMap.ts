import { addUsedCids, type CidCMap, MAX_CODE, MAX_RANGE_CODES, surrogatePairCharacter } from "./cidCMap";
import { isCMapFileName } from "./cmapFileNames";

const MAX_TEXT_LENGTH = 1024;
const MAX_CHARACTER = 0x10ffff;

/** The parts of a record's first byte: its type stands in the upper three bits. */
const SUBTYPE = 0x1f;
const SEQUENCE = 0x10;
const LENGTH = 0x0f;

const TEXT_RECORD = 7;
const USED_CMAP = 1;

const badFile = () => new Error("bad packed CMap");

/** Reads the numbers of a packed CMap, big-endian. */
class PackedReader {
  private at = 0;

  constructor(private readonly bytes: Uint8Array) {}

  get left(): number {
    return this.bytes.length - this.at;
  }

  byte(): number {
    if (this.left === 0) throw badFile();
    return this.bytes[this.at++];
  }

  fixed(length: number): number {
    let number = 0;
    for (let i = 0; i < length; i++) number = number * 256 + this.byte();
    return number;
  }

  /** Groups of seven bits; every byte but the last has its top bit set. */
  unsigned(maxLength = 6): number {
    let number = 0;
    for (let i = 0; i < maxLength; i++) {
      const byte = this.byte();
      number = number * 128 + (byte & 0x7f);
      if (byte < 0x80) return number;
    }
    throw badFile();
  }

  unsignedLong(): number {
    return this.unsigned(20);
  }

  /** Even numbers stand for 0, 1, 2 …, odd ones for -1, -2 … */
  signed(): number {
    const number = this.unsignedLong();
    return number % 2 === 0 ? number / 2 : -(number + 1) / 2;
  }
}

/** What the records of a packed CMap say. */
class Contents {
  readonly cids = new Map<number, number>();
  /** The widths of the codespace ranges, in bytes. */
  readonly widths = new Set<number>();
  lowestTwoByteCode = Number.POSITIVE_INFINITY;
  usedCMap: string | null = null;
  private rangeCodesLeft = MAX_RANGE_CODES;

  constructor(private readonly characters: Map<number, number> | undefined) {}

  addCodespace(bytes: number, start: number): void {
    this.widths.add(bytes);
    if (bytes === 2) this.lowestTwoByteCode = Math.min(this.lowestTwoByteCode, start);
  }

  addCid(code: number, cid: number): void {
    if (code <= MAX_CODE && cid >= 0 && cid <= MAX_CODE) this.cids.set(code, cid);
  }

  addCidRange(start: number, end: number, cid: number): void {
    const count = this.takeCodes(start, end);
    for (let i = 0; i < count && cid + i <= MAX_CODE; i++) this.cids.set(start + i, cid + i);
  }

  addCharacter(code: number, character: number | null): void {
    if (character === null || character < 1 || character > MAX_CHARACTER) return;
    if (code <= MAX_CODE) this.characters?.set(code, character);
  }

  addCharacterRange(start: number, end: number, first: number | null): void {
    if (!this.characters || first === null) return;
    const count = this.takeCodes(start, end);
    for (let i = 0; i < count; i++) this.addCharacter(start + i, first + i);
  }

  private takeCodes(start: number, end: number): number {
    const count = Math.max(0, Math.min(Math.min(end, MAX_CODE) - start + 1, this.rangeCodesLeft));
    this.rangeCodesLeft -= count;
    return count;
  }
}

/**
 * Reads a packed CMap file; null for any that is faulty. `usedCMap` finds the CMap that it builds on, and its Unicode
 * records, if it has any, go from code to character into `characters`.
 */
export function parsePackedCMap(
  bytes: Uint8Array,
  usedCMap: (name: string) => CidCMap | null = () => null,
  characters?: Map<number, number>,
): CidCMap | null {
  try {
    const reader = new PackedReader(bytes);
    const vertical = (reader.byte() & 1) === 1;
    const contents = new Contents(characters);
    while (reader.left > 0) readRecord(reader, contents);

    const used = contents.usedCMap === null ? null : usedCMap(contents.usedCMap);
    if (contents.usedCMap !== null && !used) return null;
    const { cids } = contents;
    addUsedCids(cids, used);
    const width = codeWidth(contents, used);
    return width && (cids.size > 0 || characters?.size) ? { ...width, vertical, cids } : null;
  } catch {
    return null; // a faulty file has no CMap
  }
}

function codeWidth(
  { widths, lowestTwoByteCode }: Contents,
  used: CidCMap | null,
): Pick<CidCMap, "bytes" | "mixed"> | null {
  if (widths.size === 0) return used && { bytes: used.bytes, mixed: used.mixed };
  if (widths.has(3) || (widths.has(4) && (widths.has(1) || !widths.has(2)))) return null;
  const mixed = widths.has(1) && widths.has(2);
  // A two-byte code must be told from a one-byte code by its number alone.
  if (mixed && lowestTwoByteCode <= 0xff) return null;
  return { bytes: widths.has(2) ? 2 : 1, mixed };
}

function readRecord(reader: PackedReader, contents: Contents): void {
  const head = reader.byte();
  const type = head >> 5;
  if (type === TEXT_RECORD) {
    readText(reader, head & SUBTYPE, contents);
    return;
  }
  const length = (head & LENGTH) + 1;
  const count = reader.unsigned();
  const read = RECORDS[type];
  if (!read || (type < 4 && length > 4) || count < 1 || count > reader.left + 1) throw badFile();
  read({ reader, count, length, isSequence: (head & SEQUENCE) !== 0 }, contents);
}

function readText(reader: PackedReader, subtype: number, contents: Contents): void {
  const length = reader.unsigned();
  if (length > MAX_TEXT_LENGTH) throw badFile();
  const text = String.fromCharCode(...Array.from({ length }, () => reader.unsigned() % 0x10000));
  if (subtype !== USED_CMAP) return;
  if (!isCMapFileName(text)) throw badFile();
  contents.usedCMap = text;
}

interface RecordHead {
  readonly reader: PackedReader;
  readonly count: number;
  /** Of a code, or in Unicode records of a value, in bytes. */
  readonly length: number;
  /** Each code follows the one before it, and no distances are stored. */
  readonly isSequence: boolean;
}

/** By type. */
const RECORDS: readonly ((head: RecordHead, contents: Contents) => void)[] = [
  readCodespaces,
  skipUndefinedRanges,
  readCids,
  readCidRanges,
  readCharacters,
  readCharacterRanges,
];

function readCodespaces({ reader, count, length }: RecordHead, contents: Contents): void {
  const codes = 256 ** length;
  for (let i = 0, end = 0; i < count; i++) {
    const start = i === 0 ? reader.fixed(length) : (end + 1 + reader.unsigned()) % codes;
    end = (start + reader.unsigned()) % codes;
    contents.addCodespace(length, start);
  }
}

function skipUndefinedRanges({ reader, count, length }: RecordHead): void {
  for (let i = 0; i < count; i++) {
    if (i === 0) reader.fixed(length);
    else reader.unsigned();
    reader.unsigned();
    reader.unsigned();
  }
}

function readCids({ reader, count, length, isSequence }: RecordHead, contents: Contents): void {
  const codes = 256 ** length;
  for (let i = 0, code = 0, cid = 0; i < count; i++) {
    code = i === 0 ? reader.fixed(length) : (code + 1 + (isSequence ? 0 : reader.unsigned())) % codes;
    cid = i === 0 ? reader.unsigned() : cid + 1 + reader.signed();
    contents.addCid(code, cid);
  }
}

function readCidRanges({ reader, count, length, isSequence }: RecordHead, contents: Contents): void {
  const codes = 256 ** length;
  for (let i = 0, end = 0; i < count; i++) {
    const start = i === 0 ? reader.fixed(length) : (end + 1 + (isSequence ? 0 : reader.unsigned())) % codes;
    end = (start + reader.unsigned()) % codes;
    contents.addCidRange(start, end, reader.unsigned());
  }
}

function readCharacters({ reader, count, length, isSequence }: RecordHead, contents: Contents): void {
  const values = 256 ** length;
  for (let i = 0, code = 0, value = 0; i < count; i++) {
    code = i === 0 ? reader.fixed(2) : code + 1 + (isSequence ? 0 : reader.unsignedLong());
    value = i === 0 ? reader.fixed(length) : (((value + 1 + reader.signed()) % values) + values) % values;
    contents.addCharacter(code, characterOf(value, length));
  }
}

function readCharacterRanges({ reader, count, length, isSequence }: RecordHead, contents: Contents): void {
  for (let i = 0, end = 0; i < count; i++) {
    const start = i === 0 ? reader.fixed(2) : end + 1 + (isSequence ? 0 : reader.unsignedLong());
    end = start + reader.unsignedLong();
    contents.addCharacterRange(start, end, characterOf(reader.fixed(length), length));
  }
}

/** The character of one or two UTF-16 units; null for a text of several characters. */
function characterOf(value: number, length: number): number | null {
  if (length === 2) return value;
  return length === 4 ? surrogatePairCharacter(Math.floor(value / 0x10000), value % 0x10000) : null;
}
