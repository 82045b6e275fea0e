import { readFileSync } from "node:fs";
import { findClosedOutline } from "@app/adapter/measuring/dynamic-fill/closedOutline";
import type { WallSegment } from "@app/adapter/measuring/dynamic-fill/rings";
import { findRoom } from "@app/adapter/measuring/dynamic-fill/roomOutline";
import { ContentPaths } from "@app/adapter/viewer-support/contentPaths";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry";
import { PdfObjects } from "@quorvel/pdf/objects/reader";
import type { PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax";
import { GeometryCollector } from "@quorvel/tools/snapping/geometryCollector";
import { PageGeometryIndex } from "@quorvel/tools/snapping/pageGeometryIndex";
import { walkContent } from "@quorvel/viewer/document/page-render/contentWalk";
import { medianOf, type Result } from "./timing";

const PLACES = 6;
const GAP = 2;
/** At a scale of 1:50. */
const UNITS_PER_METRE = 56.69;

/**
 * A click with the dynamic fill at places all over a sheet, against reading the lines of that sheet once. The argument
 * names another drawing and the number of its page: "plan.pdf 3".
 */
export async function run(argument = "samples/sample-plan.pdf"): Promise<Result[]> {
  const [path = "", page = "1"] = argument.split(" ");
  const objects = PdfObjects.open(new Uint8Array(readFileSync(path)));
  const begun = performance.now();
  const lines = await linesOf(objects, pageRefs(objects)[Number(page) - 1]!);
  const reference = performance.now() - begun;

  const sheet = rectFromPoints(lines.map(([from]) => from));
  const times: number[] = [];
  for (let place = 0; place < PLACES ** 2; place++) {
    const x = sheet.x1 + (rectWidth(sheet) * ((place % PLACES) + 0.5)) / PLACES;
    const y = sheet.y1 + (rectHeight(sheet) * (Math.floor(place / PLACES) + 0.5)) / PLACES;
    const started = performance.now();
    if (!findRoom(lines, { x, y }, { gap: GAP, unitsPerMetre: UNITS_PER_METRE })) {
      findClosedOutline(lines, x, y, { gap: GAP });
    }
    times.push(performance.now() - started);
  }
  const name = `Fill an area among ${lines.length.toLocaleString("en")} lines`;
  return [
    { name, ours: medianOf(times), reference },
    { name: `${name}, at the slowest place`, ours: Math.max(...times), reference },
  ];
}

async function linesOf(objects: PdfObjects, ref: PdfRef): Promise<WallSegment[]> {
  const collector = new GeometryCollector();
  const paths = new ContentPaths(collector);
  if (!(await walkContent(objects, { ref }, paths.context, null))) throw new Error("The page can't be read");
  paths.finish();
  const index = PageGeometryIndex.fromBuilder(collector);
  return Array.from({ length: index.stats.segments }, (_, id): WallSegment => {
    const { ax, ay, bx, by, ink } = index.segment(id);
    return [{ x: ax, y: ay }, { x: bx, y: by }, ink];
  });
}

function pageRefs(objects: PdfObjects): PdfRef[] {
  const below = (value: PdfValue | undefined): PdfRef[] => {
    const kids = objects.array(objects.dict(value)?.entries.get("Kids"));
    return kids ? kids.flatMap(below) : [value as PdfRef];
  };
  return below(objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages"));
}
