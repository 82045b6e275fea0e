export interface SkippedFile {
  readonly name: string;
  /** Goes on after the name and a colon. */
  readonly why: string;
}

interface SkippedFilesProps {
  readonly skipped: readonly SkippedFile[];
  readonly title?: string;
}

/** Names every file that was not searched: what it holds is not among the results. */
export function SkippedFiles({ skipped, title = "Skipped files" }: SkippedFilesProps) {
  if (skipped.length === 0) return null;
  return (
    <details className="skipped-files">
      <summary>
        {title} ({skipped.length})
      </summary>
      <ul aria-label={title}>
        {skipped.map(({ name, why }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: names may repeat, and the list never changes
          <li key={index}>
            {name}: {why}
          </li>
        ))}
      </ul>
    </details>
  );
}
