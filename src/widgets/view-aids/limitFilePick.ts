/*
 * Splits picked files into kept and skipped ones, in the order they come, and words one sentence
 * about the skipped ones. Each file is weighed against what was kept before it, so another order
 * can give another result. The reasons noted in that pass choose the wording afterwards, which
 * quotes the same limits.
 */
import { shortenName } from "@app/model/wording";

export interface FilePickLimits {
  readonly files: number;
  readonly eachBytes: number;
  readonly totalBytes: number;
}

interface PickedFile {
  readonly name: string;
  readonly size: number;
}

type SkipReason = "count" | "size" | "total";

export interface LimitedPick<File extends PickedFile> {
  readonly kept: readonly File[];
  readonly skipped: readonly { readonly name: string; readonly why: SkipReason }[];
  /** A sentence about what was left out. */
  readonly note: string | null;
}

const KB = 1024;

/** Takes as many of the picked files as the limits allow. `alreadyTaken` files count towards their number. */
export function limitFilePick<File extends PickedFile>(
  files: readonly File[],
  limits: FilePickLimits,
  alreadyTaken = 0,
): LimitedPick<File> {
  const kept: File[] = [];
  const skipped: { name: string; why: SkipReason }[] = [];
  let keptBytes = 0;
  for (const file of files) {
    // The first limit that is passed gives the reason, so once the count is full even a huge file
    // is told as "count". A size that equals its limit still fits.
    const why =
      (alreadyTaken + kept.length >= limits.files && "count") ||
      (file.size > limits.eachBytes && "size") ||
      (keptBytes + file.size > limits.totalBytes && "total");
    if (why) skipped.push({ name: file.name, why });
    else {
      kept.push(file);
      // Skipped files use up nothing: with a total of 10, sizes 6, 5 and 4 keep the 6 and the 4.
      keptBytes += file.size;
    }
  }
  return { kept, skipped, note: skipped.length > 0 ? noteAbout(skipped, limits) : null };
}

function noteAbout(skipped: readonly { name: string; why: SkipReason }[], limits: FilePickLimits): string {
  const reasons: Readonly<Record<SkipReason, string>> = {
    count: `more than ${limits.files} files at a time`,
    size: `over ${sizeText(limits.eachBytes)}`,
    total: `over ${sizeText(limits.totalBytes)} together`,
  };
  // Each reason is told once, in the order in which it first came up.
  const why = [...new Set(skipped.map((file) => reasons[file.why]))].join(", ");
  return `${subject(skipped.map(({ name }) => shortenName(name)))} left out: ${why}`;
}

function subject(names: readonly string[]): string {
  if (names.length === 1) return `${names[0]} was`;
  if (names.length > 3) return `${names.slice(0, 3).join(", ")} and ${names.length - 3} more were`;
  return `${names.slice(0, -1).join(", ")} and ${names.at(-1)} were`;
}

function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  // 1536 bytes read as "1.5 KB".
  return bytes < KB * KB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / KB / KB).toFixed(1)} MB`;
}
