/** Headers and footers, watermarks and Bates numbers. A new stamp takes the place of the former ones of its kind. */
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { collectGarbage } from "../../frame/collectGarbage";
import { loadPdf, loadPdfToChange, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { LineFont } from "../lineFont";
import { PageResources } from "../pageDrawing";
import { pageStampDrawing, type StampNames, type StampTools, stampStream } from "./stampContent";
import { addPicture, placedPicture } from "./stampPicture";
import { normalLook, STAMP_KINDS, type StampKind, type StampSpec } from "./stampSpec";
import { resourcePrefix, StampStreams } from "./stampStreams";
import { stampPageList } from "./stampTexts";
import { typedEntry } from "./typedStamp";

/** Milliseconds until others get a turn: a page of a plan has millions of characters, and a set has a thousand pages. */
const PATIENCE = 50;

export interface StampOptions {
  readonly allowSigned?: boolean;
  /** The labels of the pages, which a page range may name. */
  readonly labels?: readonly string[];
  readonly date?: Date;
  /** Whether sheets that get no new stamp keep the one that they have. */
  readonly keepOthers?: boolean;
  /** For letters that the standard fonts lack. The application's own fonts, unless it is given. */
  readonly loadFont?: FontFileLoader;
}

export async function addStamps(
  bytes: Uint8Array,
  spec: StampSpec,
  { allowSigned = false, labels = [], date = new Date(), keepOthers = false, loadFont }: StampOptions = {},
): Promise<Uint8Array> {
  const document = await loadPdfToChange(bytes, allowSigned);
  const pages = pageInfoOf(document);
  const chosen = stampPageList(spec.pages ?? {}, pages.length, labels);
  if (chosen.length === 0) throw new PagesError("range", "No pages match the page range.");
  const tools = await stampTools(document, spec, loadFont);
  const state = document.context.register(
    document.context.obj({ Type: "ExtGState", ca: tools.look.opacity, CA: tools.look.opacity }),
  );
  const streams = new StampStreams(document);
  const nodes = document.getPages().map(({ node }) => node);
  const cleared = keepOthers ? chosen.map((number) => nodes[number - 1]) : nodes;
  const pause = pauseEvery(PATIENCE);
  for (const node of cleared) {
    await pause();
    streams.remove(node, [spec.kind]);
  }
  for (const [index, number] of chosen.entries()) {
    await pause();
    const node = nodes[number - 1];
    const sheet = readerSpace(pages[number - 1]);
    const resources = new PageResources(node);
    const prefix = resourcePrefix(spec.kind);
    const names: StampNames = {
      font: resources.add("Font", `${prefix}F`, tools.font.ref),
      state: resources.add("ExtGState", `${prefix}G`, state),
      picture: tools.picture ? resources.add("XObject", `${prefix}I`, tools.picture.ref) : "",
      form: (ref) => resources.add("XObject", `${prefix}T`, ref),
    };
    const drawing = pageStampDrawing(spec, tools, names, sheet, { page: number, count: pages.length, date }, index);
    if (!drawing) continue;
    const isBehind = spec.kind === "Watermark" && spec.behind === true;
    streams.add(
      node,
      spec.kind,
      stampStream(spec, names, sheet, drawing, typedEntry(spec, tools.look, index)),
      isBehind,
    );
  }
  await tools.font.finish();
  collectGarbage(document);
  return savePdf(document);
}

async function stampTools(document: PDFDocument, spec: StampSpec, loadFont?: FontFileLoader): Promise<StampTools> {
  const look = normalLook(spec.look);
  const image = spec.kind === "Watermark" ? spec.image : undefined;
  return {
    look,
    font: await LineFont.for(document, look.font, textsOf(spec), { loadFont, isTranslucent: look.opacity < 1 }),
    picture: image === "placed" ? placedPicture(document) : image ? await addPicture(document, image) : null,
  };
}

function textsOf(spec: StampSpec): string[] {
  if (spec.kind === "Header") return Object.values(spec.texts);
  return spec.kind === "Bates" ? [spec.prefix ?? "", spec.suffix ?? ""] : [spec.text ?? ""];
}

/** The pages, counted from 1, that carry stamps of each kind. */
export async function listStamps(bytes: Uint8Array): Promise<Readonly<Record<StampKind, readonly number[]>>> {
  const document = await loadPdf(bytes);
  const streams = new StampStreams(document);
  const listed: Record<StampKind, number[]> = { Header: [], Watermark: [], Bates: [] };
  for (const [index, { node }] of document.getPages().entries()) {
    for (const kind of streams.kindsOn(node)) listed[kind].push(index + 1);
  }
  return listed;
}

/** Gives the very bytes back when there is nothing to remove. Without `only`, all pages lose their stamps. */
export async function removeStamps(
  bytes: Uint8Array,
  kinds: readonly StampKind[] = STAMP_KINDS,
  allowSigned = false,
  only: readonly PageNumber[] | null = null,
): Promise<Uint8Array> {
  const document = await loadPdfToChange(bytes, allowSigned);
  const streams = new StampStreams(document);
  const pages = document.getPages().filter((_, index) => !only || only.includes(index + 1));
  const pause = pauseEvery(PATIENCE);
  let isChanged = false;
  for (const { node } of pages) {
    await pause();
    isChanged = streams.remove(node, kinds) || isChanged;
  }
  if (!isChanged) return bytes;
  collectGarbage(document);
  return savePdf(document);
}
