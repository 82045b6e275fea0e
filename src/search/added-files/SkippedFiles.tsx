export interface SkippedFile {
  readonly name: string;
  /** Goes on after the name and a colon. */
  readonly why: string;
}

/** Names every file that was not searched: what it holds is not among the results. */
export function SkippedFiles({ skipped }: { readonly skipped: readonly SkippedFile[] }) {
  if (skipped.length === 0) return null;
  return (
    <details className="skipped-files">
      <summary>Skipped files ({skipped.length})</summary>
      <ul aria-label="Skipped files">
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
