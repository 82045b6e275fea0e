/*
 * Draws the house from above and, apart from it, the shade it throws. The shade is reckoned in
 * metres, while the roofs are drawn under a scale of 0.001 so that they can use the millimetres of
 * the building. Both start from HOUSE, so the metre values in the shade must keep step with the
 * outer faces used for the roofs.
 */
import { DEPTH, FACES, PARTY_LINE, SHEDS, WIDTH } from "../building.mjs";
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, circle, count, hatchLines, line, lines, rectangle, seededRandom, segment } from "../drawing/geometry.mjs";
import { HOUSE } from "./site.mjs";

const OUTER = FACES.brick;
const FLAT = [PARTY_LINE - OUTER, -OUTER, WIDTH + OUTER, DEPTH + OUTER];

/** The shade on the ground, in metres, of a part of the house between two places along its front. */
function shade(from, to, height) {
  // The outline joins the house's rectangle with a copy moved by its height: for 6 m the copy lies
  // 2.52 m to the left and 2.16 m further back.
  const [front, back] = [-0.33, 14.73];
  const [x, y] = [-height * 0.42, height * 0.36];
  return [
    [from, front],
    [to, front],
    [to, back],
    [to + x, back + y],
    [from + x, back + y],
    [from + x, front + y],
  ];
}

export function drawShade(canvas) {
  canvas.place({ at: HOUSE }, () => {
    canvas.polygon(shade(-0.33, 12, 6), { colour: "#ccd2d1" });
    // Starts at 11.67, before the lower part ends at 12, so no strip of ground shows between the
    // two.
    canvas.polygon(shade(11.67, 24.33, 8), { colour: "#ccd2d1" });
  });
}

/** The house from above: three sheds with their glass, and a green roof with panels. */
export function drawRoofs(canvas) {
  canvas.layer("Buildings");
  canvas.place({ at: HOUSE, scale: 0.001 }, () => {
    drawSheds(canvas);
    drawGreenRoof(canvas);
    drawPanels(canvas);
    canvas.paint(rectangle(13100, 7200, 14900, 9400), { colour: "#cfe0e8", pen: PENS.edge });
    canvas.stroke(line(segment(14000, 7200, 14000, 9400)), PENS.fine);
    canvas.paint(rectangle(17600, 7000, 19600, 9600), { colour: "#f3f4f5", pen: PENS.edge });
    canvas.paint(rectangle(20600, 11200, 23200, 12800), { colour: PAPER, pen: PENS.edge });
    canvas.stroke([...circle([21250, 12000], 480), ...circle([22550, 12000], 480)], PENS.fine);
    canvas.paint(rectangle(12300, -OUTER - 1500, 15700, -OUTER), { colour: "#e6e9eb", pen: PENS.outline });
  });
}

function drawSheds(canvas) {
  const sheds = box(-OUTER, -OUTER, PARTY_LINE - OUTER, DEPTH + OUTER);
  canvas.polygon(sheds, { colour: "#f3f4f5" });
  canvas.stroke(lines(hatchLines([sheds], 430, 0)), PENS.hatch);
  for (const x of SHEDS) {
    // A shed at 0 starts at the outer face, the others 120 before their place: one at 4000 would
    // have glass from 3880 to 4210.
    const left = x ? x - 120 : -OUTER;
    canvas.paint(rectangle(left, -OUTER, left + 330, DEPTH + OUTER), { colour: "#b9d0db", pen: PENS.edge });
    canvas.stroke(line(segment(left + 500, -OUTER, left + 500, DEPTH + OUTER)), PENS.edge);
  }
  // Drawn last, since the glass reaches the outer faces and would cover parts of this outline.
  canvas.polygon(sheds, { pen: { width: 0.4, colour: INK } });
}

function drawGreenRoof(canvas) {
  const [left, bottom, right, top] = FLAT;
  canvas.paint(rectangle(...FLAT), { colour: PAPER, pen: { width: 0.5, colour: INK } });
  canvas.paint(rectangle(left + 450, bottom + 450, right - 450, top - 450), { colour: "#e6ecdf", pen: PENS.edge });
  const random = seededRandom(5);
  // The spans 11600 and 13900 are not taken from FLAT, so they must follow a change in the size of
  // the roof.
  const sedum = count(1100, () => [left + 500 + random() * 11600, bottom + 500 + random() * 13900]);
  canvas.stroke(lines(sedum.map(([x, y]) => segment(x, y, x + 90, y + 120))), { width: 0.08, colour: "#bac8ad" });
}

function drawPanels(canvas) {
  for (const row of count(5)) {
    for (const column of count(8)) {
      // Panels of 1080 by 850 on this grid leave gaps of 70 and 350.
      const [x, y] = [13400 + column * 1150, 700 + row * 1200];
      canvas.paint(rectangle(x, y, x + 1080, y + 850), { colour: "#66757f", pen: { width: 0.08, colour: "#dfe5e9" } });
      const joints = [1, 2].map((part) => segment(x + part * 360, y, x + part * 360, y + 850));
      canvas.stroke(lines(joints), { width: 0.06, colour: "#a3b0b9" });
    }
  }
}
