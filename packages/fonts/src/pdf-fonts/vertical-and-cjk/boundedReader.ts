import { viewBytes } from "@quorvel/core/bytes";
/** Big-endian reads at byte offsets from the start of a view. A read outside it throws the range error "cut". */
export class BoundedReader {
  private readonly view: DataView;

  constructor(bytes: Uint8Array) {
    this.view = viewBytes(bytes);
  }

  u16(at: number): number {
    return this.view.getUint16(this.checked(at, 2));
  }

  i16(at: number): number {
    return this.view.getInt16(this.checked(at, 2));
  }

  u32(at: number): number {
    return this.view.getUint32(this.checked(at, 4));
  }

  /** Four characters, such as the name of a table. */
  tag(at: number): string {
    return [0, 16].map((shift) => asciiPair(this.u32(at) >>> (16 - shift))).join("");
  }

  private checked(at: number, length: number): number {
    if (at < 0 || at + length > this.view.byteLength) throw new RangeError("cut");
    return at;
  }
}

const asciiPair = (value: number) => String.fromCharCode((value >> 8) & 0xff, value & 0xff);
