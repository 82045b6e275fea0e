/*
 * Pictures widgets in their rollover, down or icon looks by making a changed file that shows these
 * looks, opening it as a renderer document and drawing the widgets from there. `drawOtherLooks`
 * picks the widgets and leaves it to `derivedDocuments` to keep the opened documents, one for each
 * page and look. `derive` runs only when there is none yet, and either appends to the whole file
 * or builds a small one.
 */
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { parseRefId } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { readWidgetLook } from "../../widget-looks/icon-looks/readWidgetLook";
import { loadSymbolFaces } from "../../widget-looks/icon-looks/symbolGlyphs";
import { WIDGET_LIMITS } from "../../widget-looks/icon-looks/widgetLimits";
import { appendSwapUpdate } from "../../widget-looks/swap-files/appendSwapUpdate";
import { buildSwapFile } from "../../widget-looks/swap-files/buildSwapFile";
import type { AppearanceSwap, WidgetLook } from "../../widget-looks/widgetLook";
import type { DerivedDocument } from "./derivedDocuments";
import { drawAnnotations, pictureOf } from "./drawAnnotations";
import type { WidgetDocument } from "./widgetDocument";
import type { AppearancePicture, PageWidget } from "./widgetRecords";

/** The looks that the renderer doesn't draw by itself. */
export type OtherLook = "rollover" | "down" | "icon";

export interface WidgetPagePlace {
  /**
   * Counted from 0, whereas `pageNumber` of a derived document counts from 1.
   */
  readonly rendererIndex: number;
  readonly geometry: PageGeometry;
}

/** Draws one of the other looks for all widgets that have it; gives nothing where that fails. */
export async function drawOtherLooks(
  document: WidgetDocument,
  objects: PdfObjects | null,
  place: WidgetPagePlace,
  widgets: readonly PageWidget[],
  look: OtherLook,
  scale: number,
): Promise<ReadonlyMap<string, AppearancePicture>> {
  const pictures = new Map<string, AppearancePicture>();
  const having = widgets.filter(({ appearance }) => appearance?.[look]);
  if (!objects || having.length === 0) return pictures;
  // A function, so that the looks are read from the file only when a document has to be made.
  const swaps = () => having.flatMap((widget) => swapOf(objects, widget, look) ?? []);
  const ids = having.map(({ id }) => id);
  try {
    // The scale isn't part of the key, since one document can be drawn at any scale. Widgets are
    // looked up by the ids they have in the first document, so a derived file must keep their
    // object numbers.
    await document.widgetState.derivedDocuments.draw(
      `${place.rendererIndex}:${look}`,
      () => derive(document, objects, place, swaps()),
      async ({ document: derived, pageNumber }) => {
        const canvases = await drawAnnotations(derived, await derived.getPage(pageNumber), ids, { scale });
        for (const [id, canvas] of canvases) if (!Array.isArray(canvas)) pictures.set(id, pictureOf(canvas, scale));
      },
    );
  } catch {
    // The widgets keep their normal looks.
  }
  return pictures;
}

/**
 * Null when the id gives no reference or the widget lacks the look; the caller then leaves it out.
 */
function swapOf(objects: PdfObjects, { id, rect, rotation }: PageWidget, look: OtherLook): AppearanceSwap | null {
  const ref = parseRefId(id);
  const looks = ref && readWidgetLook(objects, ref);
  const wanted = looks && lookOf(looks, look);
  return ref && wanted && { ref, rect, rotation, look: wanted };
}

function lookOf(looks: WidgetLook, look: OtherLook): AppearanceSwap["look"] | null {
  // A stream goes before an icon: for "down", `looks.down` is tried first and then
  // `looks.downIcon`. The look "icon" has no stream.
  const stream = look === "icon" ? null : looks[look];
  if (stream) return { stream };
  const icon = look === "icon" ? looks.icon : looks[`${look}Icon`];
  return icon && { icon };
}

/** A renderer document in which the widgets show these looks: the whole file's, or one of the page's widgets alone. */
async function derive(
  { file }: WidgetDocument,
  objects: PdfObjects,
  { rendererIndex, geometry }: WidgetPagePlace,
  swaps: readonly AppearanceSwap[],
): Promise<DerivedDocument | null> {
  const { derivation } = file;
  if (!derivation) return null;
  // Has to be done before the file is built, as neither builder is waited for.
  await loadSymbolFaces(swaps);
  const { bytes } = derivation;
  // The whole file serves only if the reader is its own, its bytes are at hand and they are within
  // the limit. A reader by ranges leads to the small file.
  const whole = objects === file.objects && bytes && bytes.length <= WIDGET_LIMITS.maxFileBytes ? bytes : null;
  const changed = whole ? appendSwapUpdate(objects, whole, swaps) : buildSwapFile(objects, swaps, geometry);
  // The whole file keeps its pages, so index 4 is page 5; in the small one the widgets are on page
  // 1.
  return changed && { document: await derivation.derive(changed), pageNumber: whole ? rendererIndex + 1 : 1 };
}
