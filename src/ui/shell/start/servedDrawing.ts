/** The drawing that the page's own server offers beside it, as "?drawing=/drawings/plan.pdf" says. Others open by hand. */
export function servedDrawing(page = location.href): string | null {
  const address = new URL(page).searchParams.get("drawing");
  if (!address || !URL.canParse(address, page)) return null;
  const { href, origin, protocol } = new URL(address, page);
  return origin === new URL(page).origin && /^https?:$/.test(protocol) ? href : null;
}
