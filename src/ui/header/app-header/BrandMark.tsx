/** The application's mark. Its colours are those of the theme. It says its name only where nothing beside it does. */
export function BrandMark({ decorative }: { readonly decorative?: boolean }) {
  const said = decorative ? { "aria-hidden": true } : { role: "img", "aria-label": "Quorvel" };
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: a title would show as a tooltip over that of its button
    <svg {...said} className="brand" viewBox="0 0 18 18">
      <circle cx="9" cy="9" r="7" fill="none" stroke="var(--brand)" strokeWidth="2.6" />
      <path d="M10.5 10.5 16 16" fill="none" stroke="var(--ink)" strokeWidth="2.6" />
      <circle cx="9" cy="9" r="1.9" fill="var(--brand-dot)" />
    </svg>
  );
}
