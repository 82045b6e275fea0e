import { band, box, circle, contains, count, distance, seededRandom } from "../drawing/geometry.mjs";
import { crown } from "../things/scenery.mjs";
import { BANK, DRIVE, GARDEN_PATH, HOUSE_OUTLINE, NEIGHBOURS, PROMENADE, ROAD, SITE, SPUR } from "./site.mjs";

/** Trees keep off the water, roads, houses and each other. */
function plantTrees() {
  const random = seededRandom(2417);
  const trees = [];
  const closed = [
    HOUSE_OUTLINE,
    box(35.5, 18, 73, 47),
    DRIVE,
    box(78, 35, 117, 61),
    box(35, 44, 74, 67),
    box(69, 18, 82, 92),
    band(ROAD, -6, 6),
    ...NEIGHBOURS.map(([x, y, width, depth]) => box(x - 1, y - 1, x + width + 1, y + depth + 1)),
  ];
  const paths = [...GARDEN_PATH, ...PROMENADE, ...SPUR, ...BANK];
  for (const _ of count(2600)) {
    const point = [random() * SITE.width, 22 + random() * 68];
    const radius = 1.3 + random() ** 2 * 2.6;
    if (closed.some((outline) => contains(outline, point))) continue;
    if (paths.some((other) => distance(other, point) < radius * 0.72 + 1.3)) continue;
    if (trees.some((other) => distance(other.point, point) < other.radius + radius * 0.8)) continue;
    /** The lawn behind the house stays open. */
    if (contains(box(28, 62, 72, 84), point) && random() < 0.8) continue;
    trees.push({ point, radius });
    if (trees.length === 92) break;
  }
  return trees;
}

const AVENUE = [40.2, 45.2, 50.2, 61.5, 66.5].flatMap((x) => [24.8, 37.2].map((y) => ({ point: [x, y], radius: 1.7 })));
const CAR_PARK = [81.5, 90, 98.5, 107].map((x) => ({ point: [x, 58.2], radius: 1.8 }));

export const TREES = [...plantTrees(), ...AVENUE, ...CAR_PARK];
/** What is planted new is still small. */
export const isYoung = ({ radius }) => radius < 1.9;

export function drawTrees(canvas) {
  canvas.layer("Planting");
  for (const { point, radius } of TREES) {
    canvas.fill(circle([point[0] - radius * 0.28, point[1] + radius * 0.3], radius), "#d3dccd");
  }
  TREES.forEach((tree, index) => {
    crown(canvas, tree.point, { radius: tree.radius, seed: index + 1, colour: isYoung(tree) ? "#eaf1e4" : "#dde7d7" });
  });
}
