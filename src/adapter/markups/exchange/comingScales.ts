import type { ComingScales } from "@app/state/app-store/appState";
import { parseViewport } from "@quorvel/annotations/model/quantities/viewports";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import { elementsBehindMarkups } from "@quorvel/annotations/xfdf/documents";
import { viewportRow } from "../rows/scaleTexts";
import { isIncomplete, listIn, SCALES, VIEWPORTS } from "./drawingElements";

/** The scales that a drawing gets with an XFDF text that was written here; null when there may be others in its file. */
export function comingScales(xfdf: string, pageCount: number): ComingScales | null {
  const elements = elementsBehindMarkups(xfdf);
  if (isIncomplete(elements)) return null;
  const scales = readPageScales(listIn(elements, SCALES), pageCount).map(({ page, scale }) => [page, scale]);
  const viewports = listIn(elements, VIEWPORTS).flatMap((entry) => parseViewport(entry, pageCount) ?? []);
  return { page: null, scales: Object.fromEntries(scales), viewports: viewports.map(viewportRow) };
}
