// Reads the memory of a virtual screen (an XWD file) and writes pictures as PNG.
import { crc32, deflateSync } from "node:zlib";

/** The numbers at the head of an XWD file, by their place. */
const HEADER = { size: 0, width: 4, height: 5, bytesPerLine: 12, colours: 19 };
const COLOUR_BYTES = 12;

/** How the pixels lie in a file that begins like this. */
export function screenLayout(head) {
  const field = (name) => head.readUInt32BE(HEADER[name] * 4);
  const start = field("size") + field("colours") * COLOUR_BYTES;
  return { start, width: field("width"), height: field("height"), bytesPerLine: field("bytesPerLine") };
}

export function readScreen(file) {
  const { start, width, height, bytesPerLine } = screenLayout(file);
  const pixels = Buffer.alloc(width * height * 3);
  let target = 0;
  for (let y = 0; y < height; y++) {
    const line = start + y * bytesPerLine;
    for (let source = line; source < line + width * 4; source += 4) {
      pixels[target++] = file[source + 2]; // stored as blue, green, red and a byte of nothing
      pixels[target++] = file[source + 1];
      pixels[target++] = file[source];
    }
  }
  return { width, height, pixels };
}

export function encodePng({ width, height, pixels }) {
  const lineBytes = width * 3;
  const lines = Buffer.alloc((lineBytes + 1) * height); // each line begins with 0: stored as it is
  for (let y = 0; y < height; y++) pixels.copy(lines, y * (lineBytes + 1) + 1, y * lineBytes, (y + 1) * lineBytes);
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2], 8); // 8 bits a colour, RGB
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    signature,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(lines)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function chunk(type, data) {
  const body = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  const check = Buffer.alloc(4);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, check]);
}
