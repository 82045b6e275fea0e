import type { ComingScales } from "@app/state/app-store/appState";
import { type PdfViewport, viewportsFromPdf } from "@quorvel/annotations/model/quantities/pdfViewports";
import { pageScaleFromMeasure } from "@quorvel/annotations/pdf/page-measures/pageScales";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { OpenDrawing } from "../../engine/openDrawing";
import { viewportRow } from "../../markups/rows/scaleTexts";

/** On a page with more viewports nobody waits for them. */
const MOST_VIEWPORTS = 100;

/**
 * The scales by which other programs measure on the page that is shown, found in the file long before its markups are read.
 * Null where the page may lie on a map, or has parts whose heights are drawn at a scale of their own.
 */
export function measuredScales({ drawing, backend }: OpenDrawing): ComingScales | null {
  const { page } = drawing;
  const file = backend.fileObjects(page - 1);
  if (!file) return null;
  const { objects } = file;
  const dictsIn = (list: PdfValue | undefined) =>
    (objects.array(list) ?? []).slice(0, MOST_VIEWPORTS + 1).flatMap((item) => objects.dict(item)?.entries ?? []);
  const formatsIn = (list: PdfValue | undefined) =>
    dictsIn(list).map((format) => ({
      unit: objects.text(format.get("U")) ?? "",
      factor: objects.number(format.get("C")) ?? 1,
    }));
  const found: PdfViewport[] = [];
  const dicts = dictsIn(file.page.entries.get("VP"));
  if (dicts.length > MOST_VIEWPORTS) return null;
  for (const viewport of dicts) {
    const measure = objects.dict(viewport.get("Measure"))?.entries;
    if (!measure) continue;
    if ((objects.name(measure.get("Subtype")) ?? "RL") !== "RL" || measure.has("Y")) return null;
    found.push({
      bbox: (objects.array(viewport.get("BBox")) ?? []).map((side) => objects.number(side) ?? Number.NaN),
      name: objects.text(viewport.get("Name")) ?? "",
      measure: {
        scaleText: objects.text(measure.get("R")) ?? "",
        axis: formatsIn(measure.get("X")),
        distance: formatsIn(measure.get("D")),
        area: formatsIn(measure.get("A")),
      },
    });
  }
  const userUnit = objects.number(file.page.entries.get("UserUnit")) ?? 1;
  const { pageScale, viewports } = viewportsFromPdf(found, page - 1, backend.geometry(page - 1).cropBox, userUnit);
  const scale = pageScale && pageScaleFromMeasure(pageScale);
  return { page, scales: scale ? { [page]: scale } : {}, viewports: viewports.map(viewportRow) };
}
