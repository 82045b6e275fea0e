import { PENS } from "./canvas.mjs";
import { box } from "./geometry.mjs";
import { heading, rule } from "./sheet.mjs";

/**
 * Shows a region of a drawing at a larger scale in the right column; `at` is its lower left corner on the sheet. Gives
 * the view, so that one can measure in it.
 */
export function drawDetail(canvas, { name, scale, region, at: [left, bottom] }, draw) {
  const [x1, y1, x2, y2] = region;
  const right = left + (x2 - x1) / scale;
  const top = bottom + (y2 - y1) / scale;
  canvas.layer("Sheet");
  rule(canvas, top + 14);
  heading(canvas, `${name}, 1:${scale}`, top + 6);
  canvas.place({ at: [left - x1 / scale, bottom - y1 / scale], scale: 1 / scale }, () => {
    canvas.within(box(...region), draw);
    canvas.layer("Sheet");
    canvas.polygon(box(...region), { pen: PENS.fine });
  });
  return { name, scale, unit: "mm", box: [left, bottom, right, top] };
}
