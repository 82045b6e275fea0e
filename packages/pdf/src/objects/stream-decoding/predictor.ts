/**
 * Turns rows of stored differences back into samples, by the TIFF rule or by PNG row filters. The
 * exported function works out bytes per pixel and per row, then picks the rule. Rows are rebuilt
 * left to right, because later bytes add earlier restored ones, and the byte arrays keep sums
 * modulo 256.
 */
const MAX_ROW_BYTES = 16 * 1024 * 1024;
const TIFF = 2;

const SUB = 1;
const UP = 2;
const AVERAGE = 3;
const PAETH = 4;

/** Undoes the differences that a predictor stored in place of the samples; data it doesn't apply to stays as it is. */
export function undoPredictor(
  data: Uint8Array,
  predictor: number,
  colours: number,
  bitsPerComponent: number,
  columns: number,
): Uint8Array {
  if (predictor <= 1) return data;
  // Rounded up to whole bytes: 3 colours of 4 bits look back 2 bytes.
  const pixelBytes = Math.max(1, Math.ceil((colours * bitsPerComponent) / 8));
  const rowBytes = Math.ceil((colours * bitsPerComponent * columns) / 8);
  // The negated test also catches NaN, which would pass a plain "too large" check.
  if (!(rowBytes > 0 && rowBytes <= MAX_ROW_BYTES)) return data;
  if (predictor !== TIFF) return undoPng(data, rowBytes, pixelBytes);
  return bitsPerComponent === 8 ? undoTiff(data, rowBytes, pixelBytes) : data;
}

function undoTiff(data: Uint8Array, rowBytes: number, pixelBytes: number): Uint8Array {
  const out = data.slice();
  for (let row = 0; row + rowBytes <= out.length; row += rowBytes) {
    for (let i = row + pixelBytes; i < row + rowBytes; i++) out[i] += out[i - pixelBytes];
  }
  return out;
}

/** Every row starts with a byte that names its own filter, whatever predictor the file declares. */
function undoPng(data: Uint8Array, rowBytes: number, pixelBytes: number): Uint8Array {
  // An incomplete last row is dropped here, whereas undoTiff keeps it unchanged.
  const rows = Math.floor(data.length / (rowBytes + 1));
  const out = new Uint8Array(rows * rowBytes);
  let above = new Uint8Array(rowBytes);
  for (let row = 0; row < rows; row++) {
    const stored = row * (rowBytes + 1);
    const line = out.subarray(row * rowBytes, (row + 1) * rowBytes);
    line.set(data.subarray(stored + 1, stored + 1 + rowBytes));
    undoPngRow(line, above, data[stored], pixelBytes);
    // A view into the output, so the next row adds restored bytes, not stored ones.
    above = line;
  }
  return out;
}

function undoPngRow(line: Uint8Array, above: Uint8Array, filter: number, pixelBytes: number): void {
  // Filter 0 and unknown numbers leave the row as stored.
  if (filter < SUB || filter > PAETH) return;
  for (let i = 0; i < line.length; i++) {
    const left = i < pixelBytes ? 0 : line[i - pixelBytes];
    if (filter === SUB) line[i] += left;
    else if (filter === UP) line[i] += above[i];
    else if (filter === AVERAGE) line[i] += (left + above[i]) >> 1;
    else line[i] += paeth(left, above[i], i < pixelBytes ? 0 : above[i - pixelBytes]);
  }
}

/**
 * Ties go to left, then above. Left 4, above 5 and corner 3 give the estimate 6, which is nearest
 * to 5.
 */
function paeth(left: number, above: number, corner: number): number {
  const estimate = left + above - corner;
  const toLeft = Math.abs(estimate - left);
  const toAbove = Math.abs(estimate - above);
  const toCorner = Math.abs(estimate - corner);
  if (toLeft <= toAbove && toLeft <= toCorner) return left;
  return toAbove <= toCorner ? above : corner;
}
