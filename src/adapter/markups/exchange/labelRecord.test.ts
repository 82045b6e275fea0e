/*
 * Checks that labelRecord names the units of the label when a measured polygon stands for a
 * volume.
 */
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test } from "vitest";
import { labelRecord } from "./labelRecord";

test("other programs are told of a volume in the unit of its label, not in millimetres", () => {
  const settings = { scale: makeScale(1, "mm", 100, "mm"), precision: { display: "decimal", places: 2 } } as const;
  // A side of 72 points is 25.4 mm on paper and 2.54 m at 1:100, so lengths should read in metres
  // and areas in square metres, like the depth of 1 m.
  const markup = createAnnotation("polygon", {
    ...{ id: "a", page: 0, shape: "free", cloudArcs: "random" },
    points: [
      { x: 0, y: 0 },
      { x: 72, y: 0 },
      { x: 72, y: 72 },
    ],
    measure: { kind: "area", settings, label: "" },
    data: { [TAKEOFF_KEYS.kind]: "volume", [TAKEOFF_KEYS.depth]: 1, [TAKEOFF_KEYS.depthUnit]: "m" },
  });
  const record = labelRecord(markup, "pdf");
  expect([record?.distance[0].unit, record?.area[0].unit]).toEqual(["m", "sq m"]);
});
