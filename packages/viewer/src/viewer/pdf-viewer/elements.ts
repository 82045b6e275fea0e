/**
 * The window onto the pages. Its scroll bars always have their place, so that a page fitted to it stays fitted. They only
 * show while there is something to scroll.
 */
export function makeScrollElement(): HTMLElement {
  const element = document.createElement("div");
  element.tabIndex = 0;
  element.style.cssText =
    "display:block;position:relative;box-sizing:border-box;width:100%;height:100%;overflow:scroll auto;scrollbar-gutter:stable;outline:none;" +
    "overflow-anchor:none;scrollbar-width:thin;scrollbar-color:rgb(128 128 128 / 0.6) transparent";
  return element;
}

/** Shows the lower scroll bar, or keeps its place: browsers do that for the other one alone, which is as thick. */
export function showLowerBar(element: HTMLElement, isNeeded: boolean): void {
  if (element.clientWidth === 0) return; // not on the screen, where bars have no size
  const thickness = element.offsetWidth - element.clientWidth;
  element.style.overflowX = isNeeded ? "scroll" : "hidden";
  element.style.borderBottom = isNeeded ? "" : `${thickness}px solid transparent`;
}

/** Holds the pages, and is as large as their layout. */
export function makeContentElement(): HTMLElement {
  const element = document.createElement("div");
  element.style.cssText = "position:relative;width:0;height:0";
  return element;
}
