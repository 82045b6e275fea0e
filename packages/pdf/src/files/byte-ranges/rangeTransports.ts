import type { BlobRangeSource } from "./blobRangeSource";
import type { MemoryRangeSource } from "./memoryRangeSource";

/** The renderer's chunk, and the first read when a drawing opens. */
export const RANGE_CHUNK_BYTES = 65_536;

/** The most that is given of what wasn't asked for. */
const MAX_AHEAD_BYTES = 16_777_216;

/** The renderer's transport as far as it is used here. */
export interface RangeTransport {
  onDataRange(begin: number, chunk: Uint8Array): void;
  requestDataRange(begin: number, end: number): void;
  abort(): void;
}

export type RangeTransportClass<Transport extends RangeTransport> = new (
  length: number,
  initialData: Uint8Array | null,
) => Transport;

/**
 * Where a range ends that is given. The renderer reads an object anew from its start for every chunk that it lacks, which
 * takes minutes for one of many megabytes: whoever asks for one range right behind another gets ever more at once.
 */
function readingAhead(): (begin: number, end: number) => number {
  /** How much was given last, by where it ended. */
  const given = new Map<number, number>();
  return (begin, end) => {
    const ahead = Math.min(2 * (given.get(begin) ?? 0), MAX_AHEAD_BYTES);
    given.delete(begin);
    const size = Math.max(end - begin, ahead);
    given.set(begin + size, size);
    return begin + size;
  };
}

export function memoryRangeTransport<Transport extends RangeTransport>(
  Kind: RangeTransportClass<Transport>,
  source: MemoryRangeSource,
): Transport {
  const transport = new Kind(source.length, source.read(0, RANGE_CHUNK_BYTES));
  const endOf = readingAhead();
  const answer = async (begin: number, end: number) =>
    handOver(transport, source, begin, await source.readInSteps(begin, endOf(begin, end)));
  transport.requestDataRange = (begin, end) => {
    setTimeout(() => source.whenFree(begin, end, () => answer(begin, end)));
  };
  transport.abort = () => source.abort();
  return transport;
}

/** `firstChunk` is what was read of the file already: its first `RANGE_CHUNK_BYTES`. */
export function blobRangeTransport<Transport extends RangeTransport>(
  Kind: RangeTransportClass<Transport>,
  source: BlobRangeSource,
  firstChunk: Uint8Array | null,
): Transport {
  const transport = new Kind(source.length, firstChunk);
  const endOf = readingAhead();
  transport.requestDataRange = async (begin, end) =>
    handOver(transport, source, begin, await source.read(begin, endOf(begin, end)));
  transport.abort = () => source.abort();
  return transport;
}

/** Nobody waits for what was read before the drawing closed: the renderer would take it for an error. */
function handOver(
  transport: RangeTransport,
  source: { readonly aborted: boolean },
  begin: number,
  chunk: Uint8Array | null,
): void {
  if (chunk && !source.aborted) transport.onDataRange(Math.max(0, Math.floor(begin)), chunk);
}
