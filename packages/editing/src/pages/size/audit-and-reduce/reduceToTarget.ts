import { loadPdfToChange } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { optimisePdf } from "../optimise";

/** Ever smaller pictures, tried in this order. */
export const REDUCE_STEPS = [
  { dpi: 300, quality: 85 },
  { dpi: 200, quality: 75 },
  { dpi: 150, quality: 65 },
  { dpi: 110, quality: 55 },
  { dpi: 96, quality: 45 },
  { dpi: 72, quality: 35 },
] as const;

export interface ReduceOptions {
  readonly targetBytes: number;
  readonly signal?: AbortSignal;
  readonly onProgress?: (stepName: string, index: number, total: number) => void;
}

export interface ReduceResult {
  /** The smallest version that was found. */
  readonly bytes: Uint8Array;
  readonly before: number;
  readonly after: number;
  readonly targetBytes: number;
  readonly reached: boolean;
  readonly shortBy: number;
  readonly steps: readonly { readonly name: string; readonly size: number }[];
  /** Into how many parts the file could be split to get there; null when it is there, or has one page alone. */
  readonly splitParts: number | null;
  readonly message: string;
}

const LEAST_TARGET = 1024;

/** Packing without any loss is only worth a save, and a new start for the other steps, from this share of the file on. */
const LEAST_SHARE = 0.01;

/** Makes the pictures of a file as much smaller as it takes to get it under a size, and no more. */
export async function reduceToTarget(bytes: Uint8Array, options: ReduceOptions): Promise<ReduceResult> {
  const { targetBytes } = options;
  if (!(targetBytes >= LEAST_TARGET)) throw new PagesError("range", "The size must be at least 1 KB.");
  const pageCount = (await loadPdfToChange(bytes)).getPageCount(); // refuses a signed file
  if (bytes.length <= targetBytes) {
    const message = `The file is already under the target: ${sizeText(bytes.length)} against ${sizeText(targetBytes)}.`;
    return { ...resultOf(bytes, bytes, options, [], pageCount), message };
  }
  const steps: { name: string; size: number }[] = [];
  let best = bytes;
  const attempt = async (name: string, make: () => ReturnType<typeof optimisePdf>) => {
    refuseCancelled(options);
    options.onProgress?.(name, steps.length, REDUCE_STEPS.length + 1);
    const { bytes: made } = await make();
    refuseCancelled(options); // the step may be the last one
    steps.push({ name, size: made.length });
    if (made.length < best.length) best = made;
    return made;
  };
  const packed = await attempt("free", () => optimisePdf(bytes, { skipSaveBelowFraction: LEAST_SHARE }));
  const base = packed.length < (1 - LEAST_SHARE) * bytes.length ? packed : bytes;
  for (const { dpi, quality } of REDUCE_STEPS) {
    if (best.length <= targetBytes) break;
    const images = {
      targetDpi: dpi,
      jpegQuality: quality,
      lossy: true,
      threshold: 1,
      decodeBudgetBytes: Number.POSITIVE_INFINITY,
    };
    await attempt(`${dpi} dpi, quality ${quality}`, () => optimisePdf(base, { images }));
  }
  return resultOf(bytes, best, options, steps, pageCount);
}

function refuseCancelled({ signal }: ReduceOptions): void {
  if (signal?.aborted) throw new PagesError("cancelled", "Reduce file size was cancelled. The file is as it was.");
}

function resultOf(
  { length: before }: Uint8Array,
  bytes: Uint8Array,
  { targetBytes }: Pick<ReduceOptions, "targetBytes">,
  steps: ReduceResult["steps"],
  pageCount: number,
): ReduceResult {
  const after = bytes.length;
  const reached = after <= targetBytes;
  const shortBy = reached ? 0 : after - targetBytes;
  const splitParts = reached || pageCount < 2 ? null : Math.min(pageCount, Math.ceil(after / targetBytes));
  const target = sizeText(targetBytes);
  const message = reached
    ? `Reduced from ${sizeText(before)} to ${sizeText(after)}, under the ${target} target.`
    : `Got to ${sizeText(after)} from ${sizeText(before)}: ${sizeText(shortBy)} over the target of ${target}.` +
      (splitParts ? ` Split so each part is under ${target}? That makes about ${splitParts} parts.` : "");
  return { bytes, before, after, targetBytes, reached, shortBy, steps, splitParts, message };
}

function sizeText(bytes: number): string {
  const megabytes = bytes / 1024 ** 2;
  return `${megabytes.toFixed(megabytes < 10 ? 2 : 1)} MB`;
}
