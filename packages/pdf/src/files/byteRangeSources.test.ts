/*
 * Checks the ways of reading a drawing by byte ranges: from memory, from a file, over HTTP, and
 * through the adapters that make one look like another. Large files are faked by `largeFile`,
 * which makes zeros on demand and records the slices asked for, so that window sizes can be
 * checked. The HTTP cases share one local server, started before the tests and closed after them;
 * cases with fake timers rely on the reset after each test.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { tailStartxref } from "../objects/syntax/startxref";
import { withAppendedBytes } from "./byte-ranges/appendedBytes";
import { BlobRangeSource } from "./byte-ranges/blobRangeSource";
import { bytesAsBlob, countingSource, isBlobLike, readByteRange, readerAsBlob } from "./byte-ranges/blobs";
import { HttpRangeReader } from "./byte-ranges/httpRangeReader";
import { MemoryRangeSource } from "./byte-ranges/memoryRangeSource";
import type { BlobLike } from "./byte-ranges/ranges";
import { memoryRangeTransport } from "./byte-ranges/rangeTransports";

const MiB = 1_048_576;

afterEach(() => {
  // Fake timers left on would stall later tests that wait for real ones.
  vi.useRealTimers();
});

// Bounds widen to whole bytes before they are clipped: -3.5 becomes 0 and 2.2 becomes 3, which
// gives bytes 0, 1 and 2. An infinite end is refused, not clipped.
test.each([
  [-3.5, 2.2, [0, 1, 2]],
  [3, 99, [3, 4]],
  [10, 5, null],
  [5, 9, null],
  [0, Number.POSITIVE_INFINITY, null],
])("gives the bytes from %f to %f as far as there are any", async (start, end, expected) => {
  const bytes = Uint8Array.of(0, 1, 2, 3, 4);
  const memory = new MemoryRangeSource(bytes);
  const blob = new BlobRangeSource(new Blob([bytes]));
  const wanted = expected && Uint8Array.from(expected);
  expect(memory.read(start, end)).toEqual(wanted);
  expect(await blob.read(start, end)).toEqual(wanted);
  expect([memory.served, blob.served]).toEqual([expected?.length ?? 0, expected?.length ?? 0]);
});

test("a held source lets big ranges wait, and an abort drops them", () => {
  vi.useFakeTimers();
  const source = new MemoryRangeSource(new Uint8Array(2 * MiB));
  const served: string[] = [];
  source.hold();
  source.whenFree(0, MiB, () => served.push("big"));
  // One byte under the size from which ranges wait, so it is called back at once despite the hold.
  source.whenFree(0, MiB - 1, () => served.push("small"));
  expect(served).toEqual(["small"]);
  vi.advanceTimersByTime(250);
  expect(served).toEqual(["small", "big"]);

  source.hold();
  source.whenFree(0, MiB, () => served.push("dropped"));
  // Abort empties the queue before it releases the hold, so the waiting callback is dropped, not
  // run.
  source.abort();
  vi.runAllTimers();
  expect(served).toHaveLength(2);
  expect(source.read(0, 1)).toBeNull();
});

/** A large file without its bytes: zeros, but for what stands at its end. */
function largeFile(size: number, tail = "", lengthOf = (start: number, end: number) => end - start) {
  const windows: [number, number][] = [];
  const file: BlobLike = {
    size,
    slice(start, end) {
      windows.push([start, end]);
      const bytes = new Uint8Array(lengthOf(start, end));
      // Only a slice that reaches the end of the file carries the tail text, set against its last
      // byte.
      if (end === size) bytes.set(new TextEncoder().encode(tail), bytes.length - tail.length);
      return { size: bytes.length, arrayBuffer: async () => bytes.buffer };
    },
  };
  return { file, windows };
}

test("reads a big range in windows, and gives nothing when one of them is short", async () => {
  const { file, windows } = largeFile(50 * MiB);
  const source = new BlobRangeSource(file);
  expect((await source.read(0, 40 * MiB))?.length).toBe(40 * MiB);
  // Two loops share the next position and move it on before they wait, so the windows start in
  // file order without overlap.
  expect(windows.map(([start, end]) => (end - start) / MiB)).toEqual([16, 16, 8]);
  expect([source.reads, source.windows]).toEqual([1, 3]);

  // The first window comes whole and the later ones lack a byte: one good window must not let a
  // partly filled result through.
  const short = largeFile(50 * MiB, "", (start, end) => (start === 0 ? end - start : end - start - 1));
  expect(await new BlobRangeSource(short.file).read(0, 40 * MiB)).toBeNull();
});

// With chunks of 65,536 the reach back is capped at 16 chunks, 1,048,576 bytes. Data 600,000 bytes
// from the end lies within it, and the start moves down to a chunk boundary; at 2,000,000 only the
// usual 4 chunks are kept.
test.each([
  ["reaches back to near cross-reference data", 600_000, Math.floor(99_400_000 / 65_536) * 65_536],
  ["stays at the tail when they are far", 2_000_000, Math.floor((100_000_000 - 262_144) / 65_536) * 65_536],
])("priming %s", async (_, distance, start) => {
  const size = 100_000_000;
  const source = new BlobRangeSource(largeFile(size, `startxref\n${size - distance}\n%%EOF\n`).file);
  expect(await source.primeTail(65_536)).toBe(size - start);
  // Taken after priming, so that the next read can be shown to add none.
  const { reads } = source;
  expect((await source.read(start, start + 10))?.length).toBe(10);
  expect([source.reads, source.fromPrimed]).toEqual([reads, 1]);
});

test("answers the renderer's requests from memory", async () => {
  class Transport {
    readonly chunks: [number, number][] = [];
    constructor(
      readonly length: number,
      readonly initialData: Uint8Array | null,
    ) {}
    onDataRange(begin: number, chunk: Uint8Array) {
      this.chunks.push([begin, chunk.length]);
    }
    /**
     * `memoryRangeTransport` puts its own functions over this one and `abort` on the instance.
     */
    requestDataRange(_begin: number, _end: number) {}
    abort() {}
  }
  vi.useFakeTimers();
  // An object of many chunks: each request begins where the answer before it ended.
  const long = memoryRangeTransport(Transport, new MemoryRangeSource(new Uint8Array(64 * MiB)));
  for (let begin = 0; begin < 64 * MiB; begin += long.chunks.at(-1)![1]) {
    long.requestDataRange(begin, begin + 65_536);
    // The answer comes after a timer and then promises, so the asynchronous form is needed to let
    // both finish.
    await vi.runAllTimersAsync();
  }
  // Each answer doubles the one before up to 256 chunks, 16 MiB. The first eleven make 1,023 of
  // the 1,024 chunks, so the last is cut to 1.
  expect(long.chunks.map(([, length]) => length / 65_536)).toEqual([1, 2, 4, 8, 16, 32, 64, 128, 256, 256, 256, 1]);

  const transport = memoryRangeTransport(Transport, new MemoryRangeSource(new Uint8Array(100_000)));
  expect([transport.length, transport.initialData?.length]).toEqual([100_000, 65_536]);
  transport.requestDataRange(65_536, 131_072);
  // The answer must not arrive inside the request itself.
  expect(transport.chunks).toEqual([]);
  await vi.runAllTimersAsync();
  transport.abort();
  transport.requestDataRange(0, 10);
  vi.runAllTimers();
  expect(transport.chunks).toEqual([[65_536, 34_464]]);
});

test("big ranges arrive whole, though they are read bit by bit", async () => {
  // The pattern repeats every 251 bytes, which doesn't divide the copying steps, so a piece put in
  // the wrong place would show.
  const bytes = Buffer.from(Uint8Array.from({ length: 5 * MiB }, (_, index) => index % 251));
  const wanted = bytes.subarray(7);
  expect(wanted.equals((await new MemoryRangeSource(bytes).readInSteps(7, 5 * MiB))!)).toBe(true);
  expect(wanted.equals(await readByteRange(new Blob([bytes]), 7, 5 * MiB))).toBe(true);
});

let server: Server;
let address = "";

beforeAll(async () => {
  server = createServer(({ url, headers }, reply) => {
    const [, start, end] = /^bytes=(\d+)-(\d+)$/.exec(headers.range ?? "") ?? [];
    const extra = url === "/long" ? 5 : 0;
    // The header's end is included, hence the 1: bytes 10 to 15 make 6.
    const size = url === "/short" ? 2 : Number(end) - Number(start) + 1 + extra;
    reply.writeHead(url === "/whole" ? 200 : 206);
    // The body starts with the key and the start, which proves that both headers arrived. `padEnd`
    // never cuts, so "/short" still sends the 3 bytes "k10".
    reply.end(`${headers["x-key"]}${start}`.padEnd(size, "."));
  });
  // Port 0 lets the system choose a free one.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterAll(() => {
  server.close();
});

test("reads ranges over the web, and takes nothing but the range asked for", async () => {
  const read = async (path: string) => {
    const reader = new HttpRangeReader(address + path, 1000, { headers: { "X-Key": "k" } });
    return new TextDecoder().decode(await reader.read(10, 16));
  };
  expect(await read("/")).toBe("k10...");
  expect(await read("/long")).toBe("k10...");
  expect(await read("/short")).toBe("k10");
  await expect(read("/whole")).rejects.toThrow("range read refused (200)");
});

test("reads bytes like a file and counts what is read", async () => {
  const counting = countingSource(bytesAsBlob(Uint8Array.of(1, 2, 3, 4)));
  expect(await readByteRange(counting.src, 2, 9)).toEqual(Uint8Array.of(3, 4));
  expect(counting.read).toBe(2);
  expect([counting.src, new Blob(), new Uint8Array(), null].map(isBlobLike)).toEqual([true, true, false, false]);
});

test("reads a file with more behind its end, and one that a reader reads", async () => {
  const longer = withAppendedBytes(bytesAsBlob(Uint8Array.of(0, 1, 2, 3, 4, 5, 6, 7, 8, 9)), Uint8Array.of(10, 11, 12));
  const read = (start: number, end: number) => readByteRange(longer, start, end).then(Array.from);
  // One range crosses the seam at 10, one lies before it, and one lies behind it and runs past the
  // end.
  expect(await Promise.all([read(8, 13), read(2, 4), read(11, 99)])).toEqual([
    [8, 9, 10, 11, 12],
    [2, 3],
    [11, 12],
  ]);

  const pieces: number[] = [];
  const reader = (length: number) => ({
    length,
    read: async (start: number, end: number) => {
      pieces.push((end - start) / MiB);
      // There are 5 MiB whatever `length` claims, which plays a file that shrank after it was
      // opened.
      return new Uint8Array(Math.min(end, 5 * MiB) - start);
    },
  });
  expect(await readByteRange(readerAsBlob(reader(5 * MiB)), 0, 99 * MiB)).toHaveLength(5 * MiB);
  expect(pieces).toEqual([2, 2, 1]);
  // The range asks for 2 MiB but only 1 is left, and that must fail instead of leaving zeros at
  // the end.
  await expect(readByteRange(readerAsBlob(reader(6 * MiB)), 4 * MiB, 6 * MiB)).rejects.toThrow("become shorter");
});

// The last keyword wins over an earlier one. An offset of 16 digits, a keyword with 1,024 spaces
// behind its number and one without a number give null.
test.each([
  ["startxref 5\nstartxref\r\n1234\r\n%%EOF", 1234],
  ["startxref\n1234567890123456\n%%EOF", null],
  [`startxref\n12\n${" ".repeat(1024)}`, null],
  ["startxref", null],
])("finds the last offset of cross-reference data in %j", (text, offset) => {
  expect(tailStartxref(new TextEncoder().encode(text))).toBe(offset);
});
