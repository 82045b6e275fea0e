/*
 * Draws the looks of a page's widgets onto canvases and hands them out by widget id. A request is
 * first brought to an allowed scale, then answered from the document's cache, and only a miss
 * reads the page and draws. Widgets that are hidden, empty or without a look are dropped before
 * one common scale is chosen for the rest. The drawing passes then run one after another into a
 * single map, where a later pass adds to a widget's slots or replaces them. Push buttons can also
 * be asked for alone, with a cache and a limit of their own.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectArea, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { widgetCanvasCount, widgetRenderScale } from "../../widget-looks/icon-looks/appearanceSlots";
import { WIDGET_LIMITS } from "../../widget-looks/icon-looks/widgetLimits";
import { buttonStateOf } from "../renderer/innerState";
import { ANNOTATION_MODE, type AnnotationCanvas } from "../renderer/rendererLibrary";
import { drawAnnotations, isHidden, pictureOf } from "./drawAnnotations";
import { drawOtherLooks, type OtherLook } from "./otherLooks";
import { readWidgetPage } from "./pageWidgets";
import { rendererIndexOf, type WidgetDocument } from "./widgetDocument";
import type { AppearancePicture, PageWidget, WidgetAppearance } from "./widgetRecords";

const MIN_SCALE = 0.25;
const MAX_BUTTONS = 64;

const OTHER_LOOKS: readonly OtherLook[] = ["rollover", "down", "icon"];

/** The pictures of a page's widgets, by widget id. */
export function widgetAppearances(
  document: WidgetDocument,
  page: number,
  scale: number,
): Promise<ReadonlyMap<string, WidgetAppearance>> {
  const wanted = pictureScale(scale);
  return document.widgetState.widgetPictures.get(`${page}@${wanted}`, () =>
    document.unlessClosed(drawWidgets(document, page, wanted)),
  );
}

/** The pictures of a page's push buttons, by widget id. */
export function buttonAppearances(
  document: WidgetDocument,
  page: number,
  scale: number,
): Promise<ReadonlyMap<string, AppearancePicture>> {
  const wanted = pictureScale(scale);
  return document.widgetState.buttonPictures.get(`${page}@${wanted}`, () =>
    document.unlessClosed(drawButtons(document, page, wanted)),
  );
}

/**
 * NaN and the infinities count as 1, since clamping would let NaN through into the key and the
 * canvas sizes.
 */
function pictureScale(scale: number): number {
  return clamp(Number.isFinite(scale) ? scale : 1, MIN_SCALE, WIDGET_LIMITS.maxScale);
}

async function drawWidgets(
  document: WidgetDocument,
  page: number,
  wanted: number,
): Promise<ReadonlyMap<string, WidgetAppearance>> {
  // Taken before the first wait, after which the page may stand elsewhere.
  const place = { rendererIndex: rendererIndexOf(document, page), geometry: document.geometry[page] };
  const pictures = new Map<string, WidgetAppearance>();
  const found = await readWidgetPage(document, page);
  if (!found) return pictures;
  // Cut only after the filter, so that widgets that show nothing don't use up the limit.
  const shown = found.widgets.filter(isShown).slice(0, WIDGET_LIMITS.maxWidgets);
  // May differ from the scale in the cache key, so each picture carries the scale that it was
  // drawn at.
  const scale = widgetRenderScale(
    wanted,
    shown.map(({ rect }) => rectArea(rect)),
    shown.map((widget) =>
      widgetCanvasCount(widget.fieldType, { ...widget.appearance, ...(hasNormal(widget) && { normal: true }) }),
    ),
  );
  // Merges by slot, so a check box keeps its on and off pictures when another pass adds to it, and
  // the same slot is overwritten.
  const add = (id: string, added: WidgetAppearance) => pictures.set(id, { ...pictures.get(id), ...added });

  const { rendererDocument, optionalContentConfig } = document;
  const drawNormal = async (widgets: readonly PageWidget[], annotationMode: number) => {
    const ids = widgets.filter(hasNormal).map(({ id }) => id);
    const options = { scale, annotationMode, optionalContentConfig };
    const canvases = await drawAnnotations(rendererDocument, found.rendererPage, ids, options);
    for (const [id, drawn] of canvases) add(id, normalPictures(drawn, scale));
  };
  const isButton = ({ fieldType }: PageWidget) => fieldType === "Btn";
  // The annotation mode holds for a whole drawing call, so buttons, which need their states apart,
  // can't share one with the other fields.
  await drawNormal(shown.filter(isButton), ANNOTATION_MODE.separateButtonStates);
  await drawNormal(
    shown.filter((widget) => !isButton(widget)),
    ANNOTATION_MODE.appearances,
  );
  for (const look of OTHER_LOOKS) {
    const drawn = await drawOtherLooks(document, found.objects, place, shown, look, scale);
    // An icon stands in for the normal look. As the last of OTHER_LOOKS, it would replace a normal
    // picture drawn before.
    for (const [id, picture] of drawn) add(id, { [look === "icon" ? "normal" : look]: picture });
  }
  return pictures;
}

function isShown(widget: PageWidget): boolean {
  const { appearance, annotationFlags, rect } = widget;
  const hasLook = appearance !== undefined || hasNormal(widget);
  return hasLook && !isHidden(annotationFlags) && rectWidth(rect) > 0 && rectHeight(rect) > 0;
}

/** Many check boxes and radio buttons have a picture only for when they are chosen. */
function hasNormal({ appearance, toggleFace }: PageWidget): boolean {
  return appearance?.normal === true || toggleFace !== undefined;
}

/** A list holds the two states of a check box or radio button. */
function normalPictures(drawn: AnnotationCanvas | AnnotationCanvas[], scale: number): WidgetAppearance {
  // A state that isn't found leaves its slot out altogether. A check box with a look only for
  // "Yes" gets `on` and no `off` key.
  if (!Array.isArray(drawn)) return { normal: pictureOf(drawn, scale) };
  const state = (name: string) => drawn.find((canvas) => buttonStateOf(canvas) === name);
  const [on, off] = [state("checked"), state("unchecked")];
  return { ...(on && { on: pictureOf(on, scale) }), ...(off && { off: pictureOf(off, scale) }) };
}

/**
 * Takes only buttons whose face tells of an appearance, so one that has just an icon or a caption
 * isn't in the map.
 */
async function drawButtons(
  document: WidgetDocument,
  page: number,
  wanted: number,
): Promise<ReadonlyMap<string, AppearancePicture>> {
  const found = await readWidgetPage(document, page);
  const buttons = found?.widgets.filter((widget) => isShown(widget) && widget.buttonFace?.appearance) ?? [];
  if (!found || buttons.length === 0) return new Map();
  const drawn = buttons.slice(0, MAX_BUTTONS);
  const scale = widgetRenderScale(
    wanted,
    drawn.map(({ rect }) => rectArea(rect)),
    [],
  );
  const { rendererDocument, optionalContentConfig } = document;
  const ids = drawn.map(({ id }) => id);
  const canvases = await drawAnnotations(rendererDocument, found.rendererPage, ids, { scale, optionalContentConfig });
  // A list would hold the states of a toggle, for which this map of single pictures has no place.
  return new Map(
    [...canvases].flatMap(([id, canvas]) => (Array.isArray(canvas) ? [] : [[id, pictureOf(canvas, scale)]])),
  );
}
