/** Numbers at random that are the same for the same seed. */
export function randomFrom(start) {
  let seed = start;
  function pick(below) {
    seed = (seed + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(seed ^ (seed >>> 15), seed | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  }
  return { pick, oneOf: (list) => list[pick(list.length)] };
}

/** For the page. The panel may still be on its way: another press would close it. */
export const SHOW_COMMENTS = `(() => {
  const button = document.querySelector('button[aria-label="Comments"]');
  if (button.ariaPressed !== "true") button.click();
})()`;
