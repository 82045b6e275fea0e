import type { Size } from "@quorvel/core/geometry/geometry";

/**
 * The window onto the pages. Its scroll bars always have their place, so that a page fitted to it stays fitted. They only
 * show while there is something to scroll.
 */
export function makeScrollElement(): HTMLElement {
  const element = document.createElement("div");
  element.tabIndex = 0;
  element.style.cssText =
    "display:block;position:relative;box-sizing:border-box;width:100%;height:100%;overflow:scroll;outline:none;" +
    "overflow-anchor:none;scrollbar-width:thin;scrollbar-color:rgb(128 128 128 / 0.6) transparent";
  return element;
}

/** How thick scroll bars are, by the size of a screen pixel, which the browser's zoom changes. */
const thicknesses = new Map<number, number>();

/** Shows the scroll bars that the content needs. A border keeps the place of the others. */
export function showScrollBars(element: HTMLElement, content: Size): void {
  const { style, clientWidth, clientHeight } = element;
  if (clientWidth === 0) return; // not on the screen, where bars have no size
  const isWide = content.width >= clientWidth + 1;
  const isHigh = content.height >= clientHeight + 1;
  if (!thicknesses.has(devicePixelRatio)) {
    Object.assign(style, { overflow: "scroll", border: "" });
    thicknesses.set(devicePixelRatio, element.offsetWidth - element.clientWidth);
  }
  const room = `${thicknesses.get(devicePixelRatio)}px solid transparent`;
  style.overflow = `${isWide ? "scroll" : "hidden"} ${isHigh ? "scroll" : "hidden"}`;
  style.borderBottom = isWide ? "" : room;
  style.borderRight = isHigh ? "" : room;
}

/** Holds the pages, and is as large as their layout. */
export function makeContentElement(): HTMLElement {
  const element = document.createElement("div");
  element.style.cssText = "position:relative;width:0;height:0";
  return element;
}
