import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import type { DocumentFile } from "../opening/documentFile";
import type { OptionalContentConfig, RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import type { WidgetState } from "./widgetState";

/** What the functions of this folder need of an open drawing. */
export interface WidgetDocument {
  readonly destroyed: boolean;
  readonly rendererDocument: RendererDocument;
  readonly file: Pick<DocumentFile, "objects" | "derivation" | "rangedObjects">;
  readonly cMapUrl?: string;
  readonly reportScripts: boolean;
  readonly optionalContentConfig: Promise<OptionalContentConfig> | null;
  /** Of every page. */
  readonly geometry: readonly PageGeometry[];
  /** The renderer's index of each page, -1 for an inserted blank one; null while all pages are in file order. */
  readonly sourceMap: readonly number[] | null;
  readonly widgetState: WidgetState;
  /** Null for a blank page. Fails for a page that there isn't, and once the drawing is closed. */
  readPage(page: number): Promise<RendererPage | null>;
  /** The step, which fails when the drawing is closed first. */
  unlessClosed<Result>(step: Promise<Result>): Promise<Result>;
}

export function rendererIndexOf({ sourceMap }: WidgetDocument, page: number): number {
  return sourceMap ? sourceMap[page] : page;
}

/** Where a page of the file stands now; null when it was removed. */
export function placeOfRendererPage({ sourceMap }: WidgetDocument, rendererIndex: number): number | null {
  const page = sourceMap ? sourceMap.indexOf(rendererIndex) : rendererIndex;
  return page < 0 ? null : page;
}
