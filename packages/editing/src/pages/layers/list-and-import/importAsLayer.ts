import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { composeMatrices } from "@quorvel/core/geometry/matrix";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { pictureType } from "@quorvel/core/pictures/pictureHeader";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFPageLeaf,
  type PDFRef,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { inheritedEntry } from "../../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { ObjectCopier } from "../../frame/objectCopier";
import { PagesError } from "../../frame/pagesError";
import { LayerStates } from "../../hidden-information/layerStates";
import { pageForm } from "../../output/imposition";
import { contentNumbers, drawOver, PageResources } from "../../output/pageDrawing";
import { imagePagePdf } from "../../output/picturePages";
import { extractFilePages } from "../../sequence/apply-plan/applyPlan";
import { appendToList } from "../../sequence/apply-plan/carriedLayers";
import { type PageInfo, pageInfoOf } from "../../sequence/pageGeometry";
import { layerGroups } from "../groupLists";
import { flattenLayers } from "../layerEdits";
import { layerRefOf } from "../layerIds";
import { carryLayers, drawingLayers } from "./carryLayers";
import { LAYER_LIMITS } from "./layerFacts";

/** Pages are counted from 0. */
export interface LayerImport {
  /** A PDF, PNG or JPEG file. */
  readonly source: Uint8Array;
  readonly name: string;
  readonly sourcePage?: number;
  readonly page: number;
  /** "origin" is the lower left corner of what is shown of the page. */
  readonly position: "origin" | "centre";
  readonly size: "same" | "fit";
  /** The layer that is drawn into, in place of a new one. */
  readonly into?: string;
  /** Whether the layers of the file come along, in place of one for all. */
  readonly copyLayers?: boolean;
}

export interface ImportedLayer {
  readonly bytes: Uint8Array;
  /** The layer that holds the drawing; empty when the file brought its own. */
  readonly id: string;
}

const refused = (sentence: string) => new PagesError("range", sentence);

/** Draws a page of another file, or a picture, onto a page of the drawing so that it can be shown and hidden. */
export async function importLayerIntoFile(bytes: Uint8Array, options: LayerImport): Promise<ImportedLayer> {
  const { into, page: pageIndex } = options;
  const name = options.name.trim().slice(0, LAYER_LIMITS.nameLength) || "Imported layer";
  const isPicture = pictureType(options.source) !== null;
  const bringsLayers = options.copyLayers === true && into === undefined && !isPicture;
  const { source, sourcePage } = await openSource(options, isPicture, bringsLayers);
  const document = await loadPdf(bytes);
  const page = document.getPages()[pageIndex];
  if (!page) throw refused("That page is not in the drawing.");

  const copier = new ObjectCopier(source, document, []);
  const sourceInfo = pageInfoOf(source)[sourcePage];
  const form = pageForm(document, copier, source.getPages()[sourcePage], sourceInfo);
  const chosenLayer = () => (into === undefined ? newLayer(document, name) : knownLayer(document, into));
  const layer = bringsLayers ? null : chosenLayer();
  if (layer) form.dict.set(PDFName.of("OC"), layer);
  else carryLayers(source.getPages()[sourcePage], document, copier, name);

  const mark = layerMark(page.node);
  const resources = new PageResources(page.node);
  const drawn = resources.add("XObject", "Import", document.context.register(form), true);
  const place = contentNumbers(placement(pageInfoOf(document)[pageIndex], sourceInfo, options), 6);
  const content = `q ${place} cm /${drawn} Do Q`;
  if (layer) resources.add("Properties", mark, layer);
  drawOver(document, page.node, layer ? `/OC /${mark} BDC ${content} EMC` : content);
  return { bytes: await savePdf(document), id: layer ? layerIdOf(layer) : "" };
}

/** The file to import and the page that is taken from it. */
async function openSource(
  { source: file, sourcePage = 0 }: LayerImport,
  isPicture: boolean,
  bringsLayers: boolean,
): Promise<{ readonly source: PDFDocument; readonly sourcePage: number }> {
  if (file.length > LAYER_LIMITS.sourceBytes) {
    throw new PagesError("size", "The file to import is larger than 64 MB.");
  }
  const bytes = isPicture ? (await imagePagePdf(file)).bytes : file;
  const source = await loadPdf(bytes);
  if (source.getPageCount() > LAYER_LIMITS.sourcePages) {
    throw refused(`The file to import has over ${LAYER_LIMITS.sourcePages} pages.`);
  }
  if (source.context.enumerateIndirectObjects().length > LAYER_LIMITS.sourceObjects) {
    throw refused("The file to import has too many objects.");
  }
  if (!source.getPages()[sourcePage]) throw refused("That page is not in the file to import.");
  const properties = dictEntry(source.catalog, "OCProperties");
  if (bringsLayers || !properties) return { source, sourcePage };
  // Layers that stay behind can't hide anything here, so what they hide must not come along.
  const { hidden } = new LayerStates(source);
  const flat = await flattenLayers(await extractFilePages(bytes, [sourcePage]), new Set(Array.from(hidden, layerIdOf)));
  return { source: await loadPdf(flat.bytes), sourcePage: 0 };
}

function newLayer(document: PDFDocument, name: string): PDFRef {
  const { context } = document;
  const { properties, defaults } = drawingLayers(document);
  const layer = context.register(context.obj({ Type: "OCG", Name: textString(name) }));
  appendToList(properties, "OCGs", [layer]);
  for (const key of ["Order", "ON"]) appendToList(defaults, key, [layer]);
  return layer;
}

function knownLayer({ catalog }: PDFDocument, id: string): PDFRef {
  const properties = dictEntry(catalog, "OCProperties");
  const layer = properties && layerGroups(properties).find((group) => group === layerRefOf(id));
  if (!layer) throw refused("That layer is not in the drawing.");
  return layer;
}

/** Keeps clear of the names that content of the page has for other layers. */
function layerMark(page: PDFPageLeaf): string {
  const resources = inheritedEntry(page, "Resources");
  const marks = resources instanceof PDFDict ? dictEntry(resources, "Properties") : null;
  let number = 1;
  while (marks?.has(PDFName.of(`Qvoc${number}`))) number++;
  return `Qvoc${number}`;
}

/** From the space of the other file's page to that of the drawing's, so that it stands upright when the drawing does. */
function placement(page: PageInfo, source: PageInfo, { position, size }: LayerImport): Matrix {
  const [from, to] = [readerSpace(source), readerSpace(page)];
  const scale = size === "same" ? 1 : Math.min(to.width / from.width, to.height / from.height);
  const isCentred = position !== "origin";
  const x = isCentred ? (to.width - from.width * scale) / 2 : 0;
  const y = isCentred ? (to.height - from.height * scale) / 2 : 0;
  return composeMatrices(from.fromPage, [scale, 0, 0, scale, x, y], to.toPage);
}
