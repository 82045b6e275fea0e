import { PdfObjects } from "../../objects/reader/pdfObjects";
import { isDictValue, isRefValue } from "../../objects/syntax/pdfValue";
import { tailStartxref } from "../../objects/syntax/startxref";
import { pdfValueText } from "../../security/document-security/pdfValueText";
import type { ByteRangeReader } from "../byte-ranges/ranges";
import { type ObjectSpan, writeMinimalPdf } from "../page-extract/minimalPdf";
import { fetchCrossReferences } from "./crossReferences";
import { RANGED_READER_LIMITS, type RangedReaderLimits } from "./rangedReaderLimits";
import { newRangedState, type RangedReaderState, readRange, type SmallFileSecurity } from "./rangedReaderState";
import { readSpan } from "./spans";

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

/** Null when the password doesn't open the file, or its security can't be read. */
async function fetchSecurity(state: RangedReaderState, password: string): Promise<SmallFileSecurity | null> {
  const encrypt = state.trailer?.entries.get("Encrypt");
  const id = state.trailer?.entries.get("ID");
  const objects = new Map<number, ObjectSpan>();
  if (isRefValue(encrypt)) {
    const span = await readSpan(state, encrypt.num, state.limits.maxObjectBytes);
    if (!span) return null;
    objects.set(encrypt.num, span);
  } else if (!isDictValue(encrypt)) {
    return null;
  }
  const trailer = `/Encrypt ${pdfValueText(encrypt)}${id === undefined ? "" : ` /ID ${pdfValueText(id)}`}`;
  const size = isRefValue(encrypt) ? encrypt.num + 1 : 1;
  const file = PdfObjects.open(writeMinimalPdf(objects, `/Size ${size} ${trailer}`), { password });
  const handler = file.security()?.handler;
  return handler ? { objects, trailer, handler } : null;
}
