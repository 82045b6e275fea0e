/**
 * Lists what a user of a view can't get at: controls that lie outside the window or under
 * something else, and texts cut short with no title to tell the rest. Elements that don't show are
 * passed over first. Testing a control scrolls it into view, so the page may stand elsewhere
 * afterwards.
 */
const CONTROLS = "button, input, select, textarea, a[href], [role='tab'], [role='slider'], summary";

/** For tests: the controls of a view that nobody can press, and the texts that are cut without telling the rest. */
export function unreachable(view: HTMLElement): string[] {
  const controls = [...view.querySelectorAll<HTMLElement>(CONTROLS)].filter(isSeen);
  const texts = [...view.querySelectorAll<HTMLElement>("*")].filter((element) => isSeen(element) && isCut(element));
  return [
    ...controls.flatMap((control) => faultOf(control) ?? []),
    ...texts.map((element) => `"${element.textContent?.trim().slice(0, 60)}" is cut`),
  ];
}

function isSeen(element: HTMLElement): boolean {
  const { width, height } = element.getBoundingClientRect();
  return element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) && width > 1 && height > 1;
}

function faultOf(control: HTMLElement): string | null {
  control.scrollIntoView({ block: "nearest", inline: "nearest" });
  const { left, top, right, bottom } = control.getBoundingClientRect();
  const name = `${control.tagName.toLowerCase()} "${nameOf(control)}"`;
  if (left < -1 || top < -1 || right > innerWidth + 1 || bottom > innerHeight + 1) return `${name} lies outside`;
  const hit = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
  // A click on its label works the control as well, so a label on top of it is no cover.
  const isHit = hit !== null && (control.contains(hit) || hit.closest("label")?.contains(control));
  return isHit ? null : `${name} is covered by ${hit?.tagName.toLowerCase()} ${hit?.className}`;
}

function isCut(element: HTMLElement): boolean {
  // Only elements with text of their own count, or parents could be named for the same cut text.
  const hasText = [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());
  if (!hasText || element.scrollWidth <= element.clientWidth + 1) return false;
  return getComputedStyle(element).overflowX !== "visible" && element.closest("[title]") === null;
}

function nameOf(control: HTMLElement): string {
  return control.ariaLabel ?? (control as HTMLInputElement).labels?.[0]?.textContent ?? control.textContent!.trim();
}
