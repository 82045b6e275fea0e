const KB = 1024;
const MB = KB * KB;
const GB = KB * MB;

/** Whole libraries have sizes, too: other than `formatFileSize` it goes up to gigabytes, with decimals only from MB on. */
export function sizeText(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${(bytes / KB).toFixed(0)} KB`;
  if (bytes < GB) return `${(bytes / MB).toFixed(1)} MB`;
  return `${(bytes / GB).toFixed(2)} GB`;
}
