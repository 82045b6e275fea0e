/*
 * Turns a PDF's sound samples into a whole WAV file in memory. Rate and channels are checked
 * first, then the samples are brought into a form that WAV knows, and the header is written from
 * the result. The bits in the header are therefore those after the conversion: packed telephone
 * sound of 8 bits goes out as 16.
 */
import type { SoundParameters } from "@quorvel/editing/pages/files/mediaClips";

const HEADER_BYTES = 44;
const RATES = { least: 1000, most: 192_000 };
const MAX_CHANNELS = 8;

/** The samples of a PDF's sound as a file that browsers play. Throws a `RangeError` for a sound that it can't hold. */
export function soundToWav(params: SoundParameters, samples: Uint8Array): Uint8Array<ArrayBuffer> {
  const [rate, channels] = [Math.round(params.rate), Math.round(params.channels)];
  // The test is put as a negated range so that NaN, for which each comparison is false, is refused
  // too.
  if (!(rate >= RATES.least && rate <= RATES.most)) throw new RangeError(`Sound rate ${params.rate} is out of range`);
  if (!(channels >= 1 && channels <= MAX_CHANNELS)) {
    throw new RangeError(`Sound channel count ${params.channels} is out of range`);
  }
  const { data, bits } = wavSamples(params, samples);
  // One block holds a sample for each channel: 16 bits in stereo make 4 bytes. Data that ends
  // within a block is cut to whole ones, so 1002 bytes become 1000.
  const block = (bits / 8) * channels;
  const length = data.length - (data.length % block);
  const file = new Uint8Array(HEADER_BYTES + length);
  const view = new DataView(file.buffer);
  const text = (offset: number, letters: string) => file.set(new TextEncoder().encode(letters), offset);
  text(0, "RIFF");
  // This size leaves out the first 8 bytes of the file. With 1000 bytes of samples it is 1036.
  view.setUint32(4, HEADER_BYTES - 8 + length, true);
  text(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true); // plain samples
  view.setUint16(22, channels, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * block, true);
  view.setUint16(32, block, true);
  view.setUint16(34, bits, true);
  text(36, "data");
  view.setUint32(40, length, true);
  file.set(data.subarray(0, length), HEADER_BYTES);
  return file;
}

/** As WAV files have them: bytes without a sign, or words with one, the lower byte first. */
function wavSamples({ bits: stated, encoding }: SoundParameters, samples: Uint8Array) {
  const kind = encoding.replace(/^\//, "");
  const bits = Math.round(stated);
  // The packed kinds come before the look at `bits`, as each of their bytes gives a word whatever
  // is stated.
  if (kind === "muLaw") return words(samples.length, (index) => fromMuLaw(samples[index]));
  if (kind === "ALaw") return words(samples.length, (index) => fromALaw(samples[index]));
  // Adding 128 wraps around within a byte: 0 becomes 128, and 255, which is -1 with a sign,
  // becomes 127.
  if (bits === 8) return { bits, data: kind === "Signed" ? samples.map((sample) => sample + 128) : samples };
  if (bits !== 16) throw new RangeError(`${stated}-bit sound is not supported`);
  const middle = kind === "Signed" ? 0 : 32_768;
  // The stored words have the higher byte first. A signed 0xfffe comes out as 65534 here, and
  // `setInt16` wraps that to -2. Without a sign the middle is taken off instead, which gives
  // 32766.
  return words(samples.length >> 1, (index) => samples[2 * index] * 256 + samples[2 * index + 1] - middle);
}

function words(count: number, sampleAt: (index: number) => number) {
  const data = new Uint8Array(2 * count);
  const view = new DataView(data.buffer);
  for (let index = 0; index < count; index++) view.setInt16(2 * index, sampleAt(index), true);
  return { bits: 16, data };
}

/** The two ways in which telephones pack a sample into a byte, from ITU-T G.711. */
function fromMuLaw(stored: number): number {
  // The bits are stored inverted. The byte 0x00 becomes 255, with step 15 and shift 7: (15 * 8 +
  // 132) << 7 is 32256, less 132 is 32124, and the top bit makes it negative.
  const code = ~stored & 255;
  const size = (((code & 15) * 8 + 132) << ((code >> 4) & 7)) - 132;
  return code & 128 ? -size : size;
}

function fromALaw(stored: number): number {
  // Every second bit is stored inverted, so 0xd5 becomes 0x80, which is exponent 0 and mantissa 0,
  // and thus 8.
  const code = stored ^ 0x55;
  const [exponent, mantissa] = [(code >> 4) & 7, code & 15];
  // The first two ranges both go in steps of 16 and join without a gap: exponent 0 ends at 15 * 16
  // + 8 = 248, and exponent 1 begins at 264. From there on each exponent doubles the step.
  const size = exponent === 0 ? mantissa * 16 + 8 : (mantissa * 16 + 264) << (exponent - 1);
  // A set top bit means a positive sample here, the other way round than in `fromMuLaw`.
  return code & 128 ? Math.min(size, 32_767) : -size;
}
