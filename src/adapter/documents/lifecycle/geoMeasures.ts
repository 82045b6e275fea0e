import { onDrawingChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { type GeoMeasures, publishGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import type { Adapter } from "../../engine/adapter";
import type { InnerLifecycleOperations } from "../../engine/innerOperations";
import type { OpenDrawing } from "../../engine/openDrawing";

/** Where on earth the pages of the drawing in front lie. They are kept with the drawing, and move with its pages. */
export function geoOperations({ state }: Adapter): Pick<InnerLifecycleOperations, "keepGeoMeasures"> {
  return {
    keepGeoMeasures({ drawing }, measures) {
      const named = [...measures].map(([page, ofPage]) => [drawing.pageIds[page], ofPage] as const);
      drawing.geoMeasures = new Map(named);
      if (state.doc?.drawing === drawing) publishGeoMeasures(measures);
    },
  };
}

/** Tells those who measure on the ground of the drawing, until it is left. */
export function followGeoMeasures({ drawing, offs }: OpenDrawing): void {
  let { pageIds } = drawing;
  publishGeoMeasures(placedMeasures(drawing));
  const stop = onDrawingChange((changed) => {
    if (changed !== drawing || drawing.pageIds === pageIds) return;
    pageIds = drawing.pageIds;
    publishGeoMeasures(placedMeasures(drawing));
  });
  offs.push(stop, () => publishGeoMeasures(new Map()));
}

function placedMeasures({ pageIds, geoMeasures }: Drawing): GeoMeasures {
  return new Map(
    pageIds.flatMap((id, page) => {
      const measures = geoMeasures.get(id);
      return measures ? [[page, measures] as const] : [];
    }),
  );
}
