import { onDrawingChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { type GeoMeasures, publishGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import type { OpenDrawing } from "../../engine/openDrawing";

/** By the bytes that a drawing had: an undo brings those back, and what they say of its pages. */
const ofBytes = new WeakMap<object, GeoMeasures>();

/** Keeps where on earth the drawing's pages lie. From then on that moves with them. */
export function keepGeoMeasures(drawing: Drawing, measures: GeoMeasures): void {
  place(drawing, measures);
  noteForBytes(drawing);
  if (frontDrawing() === drawing) publishGeoMeasures(measures);
}

/** Tells those who measure on the ground of the drawing, until it is left. */
export function followGeoMeasures({ drawing, offs }: OpenDrawing): void {
  let { pageIds } = drawing;
  const known = ofBytes.get(bytesOf(drawing));
  if (known) place(drawing, known);
  publishGeoMeasures(placedMeasures(drawing));
  const stop = onDrawingChange((changed) => {
    if (changed !== drawing || drawing.pageIds === pageIds) return;
    pageIds = drawing.pageIds;
    publishGeoMeasures(placedMeasures(drawing));
  });
  offs.push(stop, () => {
    noteForBytes(drawing); // a save may have given it others
    publishGeoMeasures(new Map());
  });
}

function place(drawing: Drawing, measures: GeoMeasures): void {
  drawing.geoMeasures = new Map([...measures].map(([page, ofPage]) => [drawing.pageIds[page], ofPage]));
}

function noteForBytes(drawing: Drawing): void {
  ofBytes.set(bytesOf(drawing), placedMeasures(drawing));
}

/** One that has neither was never shown. */
function bytesOf(drawing: Drawing): object {
  return drawing.bytes ?? drawing.file ?? drawing;
}

function placedMeasures({ pageIds, geoMeasures }: Drawing): GeoMeasures {
  return new Map(
    pageIds.flatMap((id, page) => {
      const measures = geoMeasures.get(id);
      return measures ? [[page, measures] as const] : [];
    }),
  );
}
