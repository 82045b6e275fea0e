import type { ByteRangeReader } from "../byteRangeSources";
import { tailStartxref } from "../byteRangeSources";
import { fetchCrossReferences } from "./crossReferences";
import { RANGED_READER_LIMITS, type RangedReaderLimits } from "./limits";
import { fetchSecurity } from "./security";
import { newRangedState, type RangedReaderState, readRange } from "./state";

/** No file is shorter. */
const MIN_FILE_BYTES = 17;

export interface RangedOpenOptions {
  /** The empty one when none is given. */
  readonly password?: string;
}

/** Reads a file's cross-reference data. Null when it can't be read by ranges, or the password doesn't open it. */
export async function openRangedState(
  source: ByteRangeReader,
  limits: Partial<RangedReaderLimits> = {},
  { password = "" }: RangedOpenOptions = {},
): Promise<RangedReaderState | null> {
  if (!Number.isSafeInteger(source.length) || source.length < MIN_FILE_BYTES) return null;
  const state = newRangedState(source, { ...RANGED_READER_LIMITS, ...limits });
  try {
    const { tailBytes } = state.limits;
    const tail = await readRange(state, source.length - tailBytes, source.length);
    const start = tail && tailStartxref(tail, tailBytes);
    if (start === null) return null;
    await fetchCrossReferences(state, start);
    if (!state.trailer) return null;
    if ((state.trailer.entries.get("Encrypt") ?? null) === null) return state;
    state.security = await fetchSecurity(state, password);
    return state.security && state;
  } catch {
    return null; // the source failed, and the caller reads the file in another way
  }
}
