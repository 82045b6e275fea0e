/** Packed data of PostScript ends with it; that of TIFF files doesn't. */
const END_OF_DATA = 128;
const MAX_RUN = 128;

/** Writes equal bytes as one with their number, and others as they are. */
export function packBits(bytes: Uint8Array): Uint8Array {
  // At worst single bytes and pairs take turns.
  const packed = new Uint8Array(Math.ceil((bytes.length * 4) / 3) + 1);
  let end = 0;
  for (let at = 0; at < bytes.length; ) {
    const most = Math.min(bytes.length, at + MAX_RUN);
    let next = at + 1;
    while (next < most && bytes[next] === bytes[at]) next++;
    if (next - at >= 2) {
      packed[end++] = 257 - (next - at);
      packed[end++] = bytes[at];
    } else {
      while (next < most && bytes[next] !== bytes[next + 1]) next++;
      packed[end++] = next - at - 1;
      packed.set(bytes.subarray(at, next), end);
      end += next - at;
    }
    at = next;
  }
  return packed.subarray(0, end);
}

/** As the filter RunLengthDecode of PostScript reads it. */
export function runLengthEncode(bytes: Uint8Array): Uint8Array {
  const packed = packBits(bytes);
  const ended = new Uint8Array(packed.length + 1);
  ended.set(packed);
  ended[packed.length] = END_OF_DATA;
  return ended;
}

const LINE_LENGTH = 72;
const LINE_FEED = 10;
const FIRST_DIGIT = 33;
const ZEROS = 122; // "z"
const DIGITS = 5;

/** Bytes as printable text with its end mark, in lines. */
export function ascii85(bytes: Uint8Array): Uint8Array {
  const most = Math.ceil(bytes.length / 4) * DIGITS;
  const text = new Uint8Array(most + Math.ceil(most / LINE_LENGTH) + 3);
  let end = 0;
  let column = 0;
  const put = (code: number) => {
    if (column === LINE_LENGTH) {
      text[end++] = LINE_FEED;
      column = 0;
    }
    text[end++] = code;
    column++;
  };
  const digits = new Uint8Array(DIGITS);
  for (let at = 0; at < bytes.length; at += 4) {
    const count = Math.min(4, bytes.length - at);
    let value = 0;
    for (let index = 0; index < 4; index++) value = value * 256 + (index < count ? bytes[at + index] : 0);
    if (value === 0 && count === 4) {
      put(ZEROS);
      continue;
    }
    for (let index = DIGITS - 1; index >= 0; index--) {
      digits[index] = FIRST_DIGIT + (value % 85);
      value = Math.floor(value / 85);
    }
    for (let index = 0; index <= count; index++) put(digits[index]);
  }
  // The end mark isn't parted.
  if (column > LINE_LENGTH - 2) text[end++] = LINE_FEED;
  text.set([126, 62], end);
  return text.subarray(0, end + 2);
}
