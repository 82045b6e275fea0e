/** The window onto the pages. Its scroll bars always have their place, so that a page fitted to it stays fitted. */
export function makeScrollElement(): HTMLElement {
  const element = document.createElement("div");
  element.tabIndex = 0;
  element.style.cssText =
    "display:block;position:relative;box-sizing:border-box;width:100%;height:100%;overflow:scroll;outline:none;" +
    "overflow-anchor:none;scrollbar-width:thin;scrollbar-color:rgb(128 128 128 / 0.6) transparent";
  return element;
}

/** Holds the pages, and is as large as their layout. */
export function makeContentElement(): HTMLElement {
  const element = document.createElement("div");
  element.style.cssText = "position:relative;width:0;height:0";
  return element;
}
