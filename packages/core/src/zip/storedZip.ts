import { crc32 } from "./crc32";

export interface ZippedFile {
  /** With slashes between folders. */
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** What the numbers of the format can hold. */
const FORMAT_LIMITS = { entries: 65_535, bytes: 4_294_967_295 } as const;
const MOST_BYTES = 2_147_483_648;

/** An archive of files as they are, in parts that follow each other. Fails with a sentence when it would be too large. */
export function storedZip(files: readonly ZippedFile[], date = new Date()): Uint8Array[] {
  if (files.length > FORMAT_LIMITS.entries) throw new Error("There are too many files for one zip.");
  if (files.reduce((total, { bytes }) => total + bytes.length, 0) > MOST_BYTES) {
    throw new Error("The files are larger than 2 GB together.");
  }
  return writeZip(files, date);
}

/** Sizes of the format's records, without the names in them. */
const SIZES = { local: 30, central: 46, end: 22 } as const;

/** Whether the format can hold files of these names and sizes. */
export function fitsZip(files: readonly { readonly name: string; readonly size: number }[]): boolean {
  const names = new TextEncoder();
  const sizeOf = ({ name, size }: (typeof files)[number]) =>
    SIZES.local + SIZES.central + 2 * names.encode(name).length + size;
  const total = files.reduce((sum, file) => sum + sizeOf(file), SIZES.end as number);
  return files.length <= FORMAT_LIMITS.entries && total <= FORMAT_LIMITS.bytes;
}

/** The archive itself, of files that fit. */
export function writeZip(files: readonly ZippedFile[], date: Date): Uint8Array[] {
  const time = dosTime(date);
  const parts: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const { name, bytes } of files) {
    const nameBytes = new TextEncoder().encode(name);
    const crc = crc32(bytes);
    const local = new Uint8Array(SIZES.local + nameBytes.length);
    const central = new Uint8Array(SIZES.central + nameBytes.length);
    new RecordWriter(local).u32(0x04034b50).facts(time, crc, bytes.length, nameBytes.length);
    new RecordWriter(central)
      .u32(0x02014b50)
      .u16(VERSION)
      .facts(time, crc, bytes.length, nameBytes.length)
      .skip(10) // comment, disk, attributes
      .u32(offset);
    local.set(nameBytes, SIZES.local);
    central.set(nameBytes, SIZES.central);
    parts.push(local, bytes);
    directory.push(central);
    offset += local.length + bytes.length;
  }
  const end = new Uint8Array(SIZES.end);
  const size = directory.reduce((sum, { length }) => sum + length, 0);
  new RecordWriter(end).u32(0x06054b50).skip(4).u16(files.length).u16(files.length).u32(size).u32(offset);
  return [...parts, ...directory, end];
}

/** Of the format, that a reader has to know: 2.0. */
const VERSION = 20;
const NAMES_IN_UTF8 = 0x0800;

/** Writes one number after the other, the lowest byte first. */
class RecordWriter {
  readonly #view: DataView;
  #at = 0;

  constructor(record: Uint8Array) {
    this.#view = new DataView(record.buffer);
  }

  u16(value: number): this {
    this.#view.setUint16(this.#at, value, true);
    return this.skip(2);
  }

  u32(value: number): this {
    this.#view.setUint32(this.#at, value, true);
    return this.skip(4);
  }

  skip(bytes: number): this {
    this.#at += bytes;
    return this;
  }

  /** What both records of a file tell. Stored as it is, it has one size. */
  facts(time: DosTime, crc: number, size: number, nameLength: number): this {
    this.u16(VERSION).u16(NAMES_IN_UTF8).u16(0).u16(time.time).u16(time.date);
    return this.u32(crc).u32(size).u32(size).u16(nameLength).u16(0);
  }
}

interface DosTime {
  readonly time: number;
  readonly date: number;
}

/** Years outside 1980 to 2107 can't be told: the nearest one stands for them. */
function dosTime(date: Date): DosTime {
  const year = Math.min(2107, Math.max(1980, date.getFullYear()));
  return {
    time: date.getHours() * 2048 + date.getMinutes() * 32 + Math.floor(date.getSeconds() / 2),
    date: (year - 1980) * 512 + (date.getMonth() + 1) * 32 + date.getDate(),
  };
}
