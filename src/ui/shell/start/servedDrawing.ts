/** The drawing that the page's own server offers beside it, as "?drawing=/drawings/plan.pdf" says. Others open by hand. */
export function servedDrawing(query = location.search, page = location.href): string | null {
  const params = new URLSearchParams(query);
  const address = params.get("drawing") ?? params.get("frame");
  if (!address || !URL.canParse(address, page)) return null;
  const url = new URL(address, page);
  return url.origin === new URL(page).origin && /^https?:$/.test(url.protocol) ? url.href : null;
}
