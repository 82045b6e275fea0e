/** Pixels by which a hand moves the mouse between two clicks. */
const STILL = 4;

/**
 * Keeps a row of the list where it was clicked, as people click it twice: the tools at the top of the window may take
 * another line for the tool that it brings, and everything below moves. Ends when the pointer goes elsewhere.
 */
export function holdRow(row: HTMLElement, click: Pick<MouseEvent, "clientX" | "clientY">): void {
  const list = row.closest<HTMLElement>(".body");
  if (!list) return;
  const { top } = row.getBoundingClientRect();
  const hold = new ResizeObserver(() => scrollBy(list, row.getBoundingClientRect().top - top));
  hold.observe(list, { box: "border-box" });
  // The row may lose the pointer for a moment, before it is back in its place.
  const follow = ({ clientX, clientY, target }: PointerEvent) => {
    if (Math.hypot(clientX - click.clientX, clientY - click.clientY) < STILL) return;
    hold.disconnect();
    if (target instanceof Node && list.contains(target)) return;
    list.style.paddingBlock = "";
    document.removeEventListener("pointermove", follow);
  };
  document.addEventListener("pointermove", follow);
}

/** Where there is nothing to scroll, the list gets room for it. */
function scrollBy(list: HTMLElement, distance: number): void {
  if (Math.abs(distance) < 1) return;
  const to = list.scrollTop + distance;
  const start = Number.parseFloat(getComputedStyle(list).paddingBlockStart);
  if (to < 0) list.style.paddingBlockStart = `${start - to}px`;
  if (to > list.scrollHeight - list.clientHeight) {
    const { bottom } = list.lastElementChild!.getBoundingClientRect();
    const length = bottom - list.getBoundingClientRect().top + list.scrollTop;
    list.style.paddingBlockEnd = `${to + list.clientHeight - length}px`;
  }
  list.scrollTop = Math.max(0, to);
}
