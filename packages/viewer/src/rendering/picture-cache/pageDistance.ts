/** How far a page is from the one looked at. A page behind it counts half a page farther than the page as far ahead. */
export function pageDistance(focus: number, page: number): number {
  return page >= focus ? page - focus : focus - page + 0.5;
}
