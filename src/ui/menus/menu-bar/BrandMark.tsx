/** The application's mark, in the colours of the theme. Its button has a name. */
export function BrandMark() {
  return (
    <svg aria-hidden="true" className="brand" viewBox="0 0 18 18">
      <circle cx="9" cy="9" r="7" fill="none" stroke="var(--brand)" strokeWidth="2.6" />
      <path d="M10.5 10.5 16 16" fill="none" stroke="var(--ink)" strokeWidth="2.6" />
      <circle cx="9" cy="9" r="1.9" fill="var(--brand-dot)" />
    </svg>
  );
}
