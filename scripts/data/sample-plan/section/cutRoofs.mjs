/*
 * Draws the roofs where the section cuts them: the sloping sheds up to the party line and the flat
 * roof beyond it. Both take their layers from the lists in `buildUps.mjs`, but the sheds turn each
 * layer into a sloping strip, while the flat roof leaves the work to `drawLayers`. Curbs, glass,
 * beams and copings follow on top and cover the ends of the layers.
 */
import { FACES, LEVELS, PARTY_LINE, SHED, SHEDS, WIDTH } from "../building.mjs";
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, lines, rectangle, ring, segment } from "../drawing/geometry.mjs";
import { board, timber } from "../drawing/materials.mjs";
import { drawLayers, FLAT_ROOF, SHED_ROOF } from "./buildUps.mjs";

/** The saw-tooth roof: glass to the north, a slope to the south and a gutter between each two sheds. */
export function drawSheds(canvas) {
  const { gutter, ridge } = LEVELS;
  for (const x of SHEDS) {
    let top = 0;
    for (const [thickness, material] of SHED_ROOF) {
      // The last shed stops at the brick of the party wall; the others stop 60 short of the next
      // shed.
      const end = x + SHED - (x + SHED === PARTY_LINE ? FACES.brick : 60);
      // The share of the full drop at `end`: with a drop of 2000 over 4000, an `end` 3940 from `x`
      // gives 1970.
      const fall = ((ridge - gutter) / SHED) * (end - x);
      const layer = (depth) => [
        [x - 120, ridge + 60 - depth],
        [end, ridge - fall - depth],
      ];
      // The lower edge is reversed so that the outline runs round the strip instead of crossing
      // itself. The factor 1.12 is there because depth is measured straight down, not square to
      // the slope: 220 becomes 246.4.
      const outline = [...layer(top), ...layer(top + thickness * 1.12).reverse()];
      material(canvas, outline);
      canvas.polygon(outline, { pen: PENS.edge });
      top += thickness * 1.12;
    }
    const curb = box(x - 70, gutter - 250, x + 70, gutter + 320);
    timber(canvas, curb);
    canvas.polygon(curb, { pen: PENS.cut });
    canvas.stroke(
      lines([segment(x - 30, gutter + 320, x - 30, ridge - 420), segment(x + 5, gutter + 320, x + 5, ridge - 420)]),
      PENS.edge,
    );
    // The two frame pieces are painted after the glass lines to cover their ends.
    canvas.paint(
      [
        ...rectangle(x - 60, gutter + 320, x + 40, gutter + 400),
        ...rectangle(x - 60, ridge - 480, x + 40, ridge - 400),
      ],
      { colour: PAPER, pen: PENS.edge },
    );
  }
  // The first shed gets no beam. The others have one right under the curb, both meeting at `gutter
  // - 250`.
  for (const x of SHEDS.slice(1)) {
    const beam = box(x - 110, gutter - 850, x + 110, gutter - 250);
    timber(canvas, beam);
    canvas.polygon(beam, { pen: PENS.cut });
  }
}

export function drawFlatRoof(canvas) {
  const left = PARTY_LINE + 70;
  const right = WIDTH - 70;
  // The three layers above the concrete add up to 325, so the top of the concrete lies at
  // `LEVELS.roof`. Change this number with `FLAT_ROOF`.
  const top = LEVELS.roof + 325;
  const light = [13100, 14900];
  drawLayers(canvas, left, light[0], top, FLAT_ROOF);
  drawLayers(canvas, light[1], 17600, top, FLAT_ROOF);
  drawLayers(canvas, 19600, right, top, FLAT_ROOF);
  for (const x of light) {
    const curb = box(x - 60, top - 235, x + 60, top + 220);
    board(canvas, curb);
    canvas.polygon(curb, { pen: PENS.cut });
  }
  canvas.paint(
    ring([
      [light[0] - 90, top + 220],
      [light[1] + 90, top + 330],
      [light[1] + 90, top + 400],
      [light[0] - 90, top + 290],
    ]),
    { colour: "#e3ecf0", pen: PENS.edge },
  );
  for (const x of [PARTY_LINE, WIDTH]) {
    // Mirrors the coping, so that its longer part points away from the flat roof on both walls.
    const side = x === WIDTH ? 1 : -1;
    canvas.paint(rectangle(x - side * 110, LEVELS.parapet, x + side * (FACES.brick + 40), LEVELS.parapet + 45), {
      colour: INK,
      pen: PENS.edge,
    });
  }
  canvas.layer("Services");
  for (const x of [15500, 16550, 20100, 21200, 22300]) {
    canvas.paint(
      ring([
        [x, top + 60],
        [x + 900, top + 330],
        [x + 888, top + 370],
        [x - 12, top + 100],
      ]),
      { colour: "#44515c", pen: PENS.fine },
    );
    canvas.stroke(
      lines([segment(x + 820, top, x + 820, top + 310), segment(x + 80, top, x + 80, top + 90)]),
      PENS.fine,
    );
  }
  // Goes back to the walls, so that what the caller draws next doesn't land among the services.
  canvas.layer("Walls");
}
