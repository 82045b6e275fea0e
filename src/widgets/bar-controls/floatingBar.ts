const WINDOW_MARGIN = 8;
const GAP_UNDER_TOOLS = 6;

export interface WindowPoint {
  readonly left: number;
  readonly top: number;
}

/** Where a bar over the drawing goes that is asked for at a point: inside the window and under the tools row. */
export function floatingBarPosition(x: number, y: number, width = 320, height = 44): WindowPoint {
  const toolsRow = document.querySelector(".tools-row");
  const least = toolsRow ? toolsRow.getBoundingClientRect().bottom + GAP_UNDER_TOOLS : WINDOW_MARGIN;
  return {
    left: Math.max(WINDOW_MARGIN, Math.min(x, window.innerWidth - width - WINDOW_MARGIN)),
    top: Math.max(least, Math.min(y, window.innerHeight - height - WINDOW_MARGIN)),
  };
}
