const KB = 1024;
const MB = KB * KB;

/** The size of a file that a drawing carries. Whole kilobytes are enough here, unlike in `formatFileSize`. */
export function roundedFileSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}
