/*
 * Draws the small map of the surroundings in metres, from the water up to the house, so that later
 * shapes lie over earlier ones. Everything but the border is drawn within the frame.
 */
import { ACCENT, INK, PENS } from "../drawing/canvas.mjs";
import { band, box, curve, rectangle } from "../drawing/geometry.mjs";
import { BANK, BOUNDARY, HOUSE_OUTLINE, NEIGHBOURS, ROAD, SITE } from "../site/site.mjs";

/** The house and its surroundings in a few strokes, in metres. */
export function drawLocation(canvas) {
  const frame = box(0, 0, SITE.width, SITE.height);
  canvas.within(frame, () => {
    // Two corners at y 115 close the line of the bank into an area of water.
    canvas.polygon([...BANK, [137, 115], [-6, 115]], { colour: "#e2ecf1" });
    canvas.stroke(curve(BANK), PENS.fine);
    canvas.polygon(band(ROAD, -5.5, 5.5), { colour: "#eceeef" });
    for (const [x, y, width, depth] of NEIGHBOURS) {
      canvas.paint(rectangle(x, y, x + width, y + depth), { colour: "#d5dadd", pen: PENS.faint });
    }
    canvas.polygon(BOUNDARY, { pen: { width: 0.3, colour: ACCENT, dash: [3, 1] } });
    canvas.polygon(HOUSE_OUTLINE, { colour: INK });
    // The street name hangs on one point of the road, so the road needs at least 23 points.
    canvas.place({ at: ROAD[22], turn: 5 }, () => canvas.text("Ferry Lane", [0, -0.8], { size: 1.7, align: 0.5 }));
    canvas.text("Saltmere Water", [65, 99], { size: 1.9, align: 0.5, colour: "#4d7186" });
  });
  canvas.polygon(frame, { pen: PENS.fine });
}
