import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { RendererPage } from "../renderer/rendererLibrary";
import { describeWidget } from "./describeWidget";
import { widgetObjects } from "./pageObjects";
import type { WidgetDocument } from "./widgetDocument";
import type { PageWidget } from "./widgetRecords";

export interface WidgetPage {
  readonly rendererPage: RendererPage;
  readonly objects: PdfObjects | null;
  readonly widgets: readonly PageWidget[];
}

/** A page with all its form widgets; null for a blank one. */
export async function readWidgetPage(document: WidgetDocument, page: number): Promise<WidgetPage | null> {
  const rendererPage = await document.readPage(page);
  if (!rendererPage) return null;
  const annotations = await rendererPage.getAnnotations({ intent: "any" });
  const found = annotations.filter(({ subtype }) => subtype === "Widget");
  const objects = await widgetObjects(document, page, found);
  const widgets = await Promise.all(found.map((widget) => describeWidget(document, page, objects, widget)));
  return { rendererPage, objects, widgets };
}

export async function widgets(document: WidgetDocument, page: number): Promise<readonly PageWidget[]> {
  return (await readWidgetPage(document, page))?.widgets ?? [];
}
