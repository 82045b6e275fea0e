/** The codes and numbers that JPEG pictures are stored in (ITU-T T.81). */

const FIRST_RESTART = 0xd0;

export class DamagedJpeg extends Error {}

/** For each 16 bits the value of the code that they begin with, and 256 times its length. */
export function codeTable(lengths: Uint8Array, values: Uint8Array): Uint16Array {
  const table = new Uint16Array(65_536);
  let [at, next] = [0, 0];
  for (let length = 1; length <= 16; length++) {
    for (let i = 0; i < lengths[length - 1]; i++) {
      const span = 1 << (16 - length);
      if (at + span > table.length) throw new DamagedJpeg();
      table.fill(256 * length + values[next++], at, at + span);
      at += span;
    }
  }
  return table;
}

export class BitReader {
  private hold = 0;
  private count = 0;
  /** Zeros that were added behind the data. */
  private added = 0;

  constructor(
    private readonly bytes: Uint8Array,
    private at: number,
  ) {}

  get isBeyondEnd(): boolean {
    return this.added > this.count;
  }

  private fill(): void {
    const { bytes } = this;
    while (this.count <= 24) {
      let byte = bytes[this.at];
      if (byte === undefined || (byte === 0xff && bytes[this.at + 1] !== 0)) {
        byte = 0;
        this.added += 8;
      } else this.at += byte === 0xff ? 2 : 1;
      this.hold = (this.hold << 8) | byte;
      this.count += 8;
    }
  }

  value(table: Uint16Array): number {
    if (this.count < 16) this.fill();
    const entry = table[(this.hold >>> (this.count - 16)) & 0xffff];
    if (entry === 0) throw new DamagedJpeg();
    this.count -= entry >> 8;
    return entry & 255;
  }

  /** A number of so many bits. */
  plain(length: number): number {
    if (this.count < length) this.fill();
    this.count -= length;
    return (this.hold >>> this.count) & ((1 << length) - 1);
  }

  /** As `plain`, with those below zero that have a leading 0. */
  number(length: number): number {
    if (length === 0) return 0;
    const value = this.plain(length);
    return value < 1 << (length - 1) ? value - (1 << length) + 1 : value;
  }

  /** Where the marker stands that ends these data. */
  end(): number {
    const { bytes } = this;
    for (let at = bytes.indexOf(0xff, this.at); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
      const next = bytes[at + 1];
      if (next !== 0 && next !== 0xff && (next & 0xf8) !== FIRST_RESTART) return at;
    }
    return bytes.length;
  }

  /** Goes on behind the next restart marker. */
  restart(): void {
    if (this.isBeyondEnd) throw new DamagedJpeg();
    this.hold = this.count = this.added = 0;
    while (this.bytes[this.at] === 0xff && this.bytes[this.at + 1] === 0xff) this.at++;
    const isMarker = this.bytes[this.at] === 0xff && (this.bytes[this.at + 1] & 0xf8) === FIRST_RESTART;
    if (!isMarker) throw new DamagedJpeg();
    this.at += 2;
  }
}
