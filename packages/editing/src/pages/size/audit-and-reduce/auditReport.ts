/*
 * Turns a finished audit into aligned plain text: a title, a line of totals, an empty line and one
 * line per row, in the order the audit gives.
 */
import type { SpaceAudit } from "./auditSpace";

/** The audit as a table for people, each line ended. */
export function formatAuditReport({ fileBytes, pages, objects, rows }: SpaceAudit, name: string): string {
  const width = Math.max(4, ...rows.map(({ label }) => label.length));
  const lines = [
    `Space usage of ${name}`,
    `${sizeText(fileBytes)} in ${pages} ${pages === 1 ? "page" : "pages"} and ${objects} objects`,
    "",
    ...rows.map((row) => {
      // Five characters are enough for "100.0", so the percent signs line up.
      const share = `${(row.share * 100).toFixed(1).padStart(5)}%`;
      // Overhead belongs to no object, so its line ends after the share.
      const count = row.objects > 0 ? [`${row.objects} ${row.objects === 1 ? "object" : "objects"}`] : [];
      return [row.label.padEnd(width), sizeText(row.bytes).padStart(10), share, ...count].join("  ");
    }),
  ];
  return lines.map((line) => `${line}\n`).join("");
}

function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
