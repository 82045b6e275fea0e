import { readFileSync } from "node:fs";
import "./damaged/newerNode";
import { findFilling } from "@app/adapter/measuring/dynamic-fill/filling";
import type { WallSegment } from "@app/adapter/measuring/dynamic-fill/rings";
import { ContentPaths } from "@app/adapter/viewer-support/contentPaths";
import { walkOperatorList } from "@app/adapter/viewer-support/pagePaths";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { GeometryCollector } from "@quorvel/tools/snapping/geometryCollector";
import { PageGeometryIndex } from "@quorvel/tools/snapping/pageGeometryIndex";
import { walkContent } from "@quorvel/viewer/document/page-render/contentWalk";
import { medianOf, type Result } from "./timing";

const PLACES = 6;
const GAP = 2;
/** At a scale of 1:50. */
const UNITS_PER_METRE = 56.69;
const NO_MARKUP = { ok: false, problem: "none" } as const;
/** As in the application, on sheets so busy. */
const BUDGET = { room: 5000, outline: 1000 };

/**
 * A click with the dynamic fill at places all over a sheet, against reading the lines of that sheet once. The argument
 * names another drawing and the number of its page: "plan.pdf 3".
 */
export async function run(argument = "samples/sample-plan.pdf"): Promise<Result[]> {
  const [path = "", page = "1"] = argument.split(" ");
  const bytes = new Uint8Array(readFileSync(path));
  const begun = performance.now();
  const lines = (await linesFromFile(bytes, Number(page))) ?? (await linesFromRenderer(bytes, Number(page)));
  const reference = performance.now() - begun;

  const sheet = rectFromPoints(lines.map(([from]) => from));
  const times: number[] = [];
  for (let place = 0; place < PLACES ** 2; place++) {
    const x = sheet.x1 + (rectWidth(sheet) * ((place % PLACES) + 0.5)) / PLACES;
    const y = sheet.y1 + (rectHeight(sheet) * (Math.floor(place / PLACES) + 0.5)) / PLACES;
    const started = performance.now();
    findFilling(
      { point: { x, y }, lines, rings: [], shape: NO_MARKUP, gap: GAP, unitsPerMetre: UNITS_PER_METRE },
      BUDGET,
    );
    times.push(performance.now() - started);
  }
  const name = `Fill an area among ${lines.length.toLocaleString("en")} lines`;
  return [
    { name, ours: medianOf(times), reference },
    { name: `${name}, at the slowest place`, ours: Math.max(...times), reference },
  ];
}

/** Null where the file can't be read without the renderer, as in the application. */
async function linesFromFile(bytes: Uint8Array, page: number): Promise<WallSegment[] | null> {
  const objects = PdfObjects.open(bytes);
  const ref = pageRefs(objects)[page - 1];
  if (!objects.dict(ref)) return null;
  const collector = new GeometryCollector();
  const paths = new ContentPaths(collector);
  if (!(await walkContent(objects, { ref: ref! }, paths.context, null))) return null;
  paths.finish();
  return linesOf(collector);
}

async function linesFromRenderer(bytes: Uint8Array, page: number): Promise<WallSegment[]> {
  const { getDocument } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const opening = getDocument({ data: bytes.slice(), verbosity: 0 });
  const drawing = await opening.promise;
  const collector = new GeometryCollector();
  await walkOperatorList(await (await drawing.getPage(page)).getOperatorList(), collector);
  await opening.destroy();
  return linesOf(collector);
}

function linesOf(collector: GeometryCollector): WallSegment[] {
  const index = PageGeometryIndex.fromBuilder(collector);
  return Array.from({ length: index.stats.segments }, (_, id): WallSegment => {
    const { ax, ay, bx, by, ink, dashed } = index.segment(id);
    return [{ x: ax, y: ay }, { x: bx, y: by }, ink, dashed];
  });
}

function pageRefs(objects: PdfObjects): PdfRef[] {
  const below = (value: PdfValue | undefined): PdfRef[] => {
    const kids = objects.array(objects.dict(value)?.entries.get("Kids"));
    return kids ? kids.flatMap(below) : [value as PdfRef];
  };
  return below(objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages"));
}
