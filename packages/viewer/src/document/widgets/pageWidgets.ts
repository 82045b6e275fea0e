/*
 * Reads the form widgets of a page and marks those that lie on a markup. `readWidgetPage` takes
 * the renderer's annotations, gets a reader for the objects behind them and has each widget
 * described. `widgets` then walks the page's annotation list in that same reader and adds
 * `isOnMarkup` where it applies.
 */
import { isMarkupSubtype } from "@quorvel/annotations/pdf/reading/markupSubtypes";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectContainsRect, rectFromArray } from "@quorvel/core/geometry/rect";
import { parseRefId } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isRefValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { readNumberArray } from "../../widget-looks/icon-looks/iconValues";
import type { RendererPage } from "../renderer/rendererLibrary";
import { describeWidget } from "./describeWidget";
import { widgetObjects } from "./pageObjects";
import type { WidgetDocument } from "./widgetDocument";
import type { PageWidget } from "./widgetRecords";

export interface WidgetPage {
  readonly rendererPage: RendererPage;
  /**
   * Null when the objects can't be read, in which case the widgets rest on the renderer's data
   * alone.
   */
  readonly objects: PdfObjects | null;
  readonly widgets: readonly PageWidget[];
}

/** A page with all its form widgets; null for a blank one. */
export async function readWidgetPage(document: WidgetDocument, page: number): Promise<WidgetPage | null> {
  const rendererPage = await document.readPage(page);
  if (!rendererPage) return null;
  // With this intent the renderer also gives widgets that are hidden on the screen.
  const annotations = await rendererPage.getAnnotations({ intent: "any" });
  const found = annotations.filter(({ subtype }) => subtype === "Widget");
  const objects = await widgetObjects(document, page, found);
  const widgets = await Promise.all(found.map((widget) => describeWidget(document, page, objects, widget)));
  return { rendererPage, objects, widgets };
}

/** Some forms have a coloured ground that is a markup. Gives the object numbers of the fields that the page has after it. */
function widgetsOnMarkups(objects: PdfObjects, page: number): ReadonlySet<unknown> {
  // The list is in painting order, and one walk is enough: `grounds` holds just the markups that
  // come before the annotation at hand.
  const annotations = objects.array(objects.dict(objects.get(page))?.entries.get("Annots")) ?? [];
  const grounds: Rect[] = [];
  const found = new Set<number>();
  for (const annotation of annotations) {
    const entries = objects.dict(annotation)?.entries;
    const corners = entries && readNumberArray(objects, entries.get("Rect"), 4);
    // Entries without a readable rectangle can be neither a ground nor lie on one.
    if (!corners) continue;
    const rect = rectFromArray(corners);
    const subtype = objects.name(entries.get("Subtype")) ?? null;
    // A markup needs an appearance to count as a ground, and must hold the whole field. After a
    // ground from 0, 0 to 200, 100, a field from 10, 10 to 90, 30 is found; listed before the
    // ground, it isn't. Fields written directly into the list have no object number to be found
    // by.
    if (isMarkupSubtype(subtype) && entries.has("AP")) grounds.push(rect);
    else if (subtype === "Widget" && isRefValue(annotation) && grounds.some((ground) => rectContainsRect(ground, rect)))
      found.add(annotation.num);
  }
  return found;
}

export async function widgets(document: WidgetDocument, page: number): Promise<readonly PageWidget[]> {
  const found = await readWidgetPage(document, page);
  // Thousands of markups take a while to read.
  if (!found?.objects || !found.rendererPage.ref || found.widgets.length === 0) return found?.widgets ?? [];
  const onMarkups = widgetsOnMarkups(found.objects, found.rendererPage.ref.num);
  // An id that gives no reference looks up undefined, which is never in the set, so such a widget
  // stays unmarked.
  return found.widgets.map((widget) =>
    onMarkups.has(parseRefId(widget.id)?.num) ? { ...widget, isOnMarkup: true } : widget,
  );
}
