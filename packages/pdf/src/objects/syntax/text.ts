const SLICE = 8192;
const BYTE_ORDER_MARK = [0xfe, 0xff] as const;
const UTF8_MARK = [0xef, 0xbb, 0xbf] as const;

const strictUtf8 = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
const lenientUtf8 = new TextDecoder("utf-8", { ignoreBOM: true });

/** Where PDFDocEncoding differs from Latin-1 (ISO 32000-1, Annex D): bytes 24 to 31, 128 to 158 and 160. */
const PDF_DOC_HIGH = new Map<string, string>([
  ...fromCode(24, "˘ˇˆ˙˝˛˚˜"),
  ...fromCode(128, "•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ﬁﬂŁŒŠŸŽıłœšž"),
  ...fromCode(160, "€"),
]);

function fromCode(first: number, characters: string): [string, string][] {
  return Array.from(characters, (character, index) => [String.fromCharCode(first + index), character]);
}

/** One character a byte. */
export function latin1Text(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; start += SLICE) {
    text += textOfCodes(bytes.subarray(start, start + SLICE));
  }
  return text;
}

/** One byte a character, of which the low 8 bits count. */
export function latin1Bytes(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
  return bytes;
}

/** Several times as fast as spreading the codes into a call. */
function textOfCodes(codes: Uint8Array | Uint16Array): string {
  return Reflect.apply(String.fromCharCode, null, codes);
}

export function utf8OrLatin1(bytes: Uint8Array): string {
  try {
    return strictUtf8.decode(bytes);
  } catch {
    return latin1Text(bytes);
  }
}

/** Decodes a PDF text string: UTF-16 or UTF-8 behind their marks, else PDFDocEncoding. */
export function decodeTextString(bytes: Uint8Array): string {
  if (startsWith(bytes, BYTE_ORDER_MARK)) return utf16Text(bytes.subarray(2));
  if (startsWith(bytes, UTF8_MARK)) return lenientUtf8.decode(bytes.subarray(3));
  return Array.from(latin1Text(bytes), (character) => PDF_DOC_HIGH.get(character) ?? character).join("");
}

function startsWith(bytes: Uint8Array, mark: readonly number[]): boolean {
  return mark.every((byte, index) => bytes[index] === byte);
}

/** Big-endian; an odd last byte is dropped, and a lone surrogate stays as it is. */
function utf16Text(bytes: Uint8Array): string {
  const units = new Uint16Array(bytes.length >> 1);
  for (let i = 0; i < units.length; i++) units[i] = (bytes[2 * i] << 8) | bytes[2 * i + 1];
  let text = "";
  for (let start = 0; start < units.length; start += SLICE) {
    text += textOfCodes(units.subarray(start, start + SLICE));
  }
  return text;
}
