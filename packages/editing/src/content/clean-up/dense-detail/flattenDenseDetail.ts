/*
 * Moves tiny vector paths of pages and forms into a PNG that is drawn under what remains, to
 * relieve content that consists of thousands of small strokes. The pages are walked before
 * anything changes, so that each form is judged by the places found for it. Forms are then
 * rewritten from the inside out, pages are pointed at the new forms, and each page's own content
 * is split last. Replaced streams gather in one list during the run and are offered for deletion
 * at its end. When no page changed, the caller gets back the bytes that were passed in.
 */
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromArray, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { PDFDict, PDFDocument, PDFName, type PDFObject, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { withContent } from "../../../pages/content/rewriting/rewriteContent";
import { loadPdf, savePdf } from "../../../pages/frame/loadAndSavePdf";
import { ObjectCopier } from "../../../pages/frame/objectCopier";
import { lookupEntry, resolvedItems, resolvedNumbers, resourceKey } from "../../../pages/frame/resolvedValues";
import { embedPicture } from "../../../pages/output/pageDrawing";
import { type PageInfo, pageInfoOf } from "../../../pages/sequence/pageGeometry";
import { matrixOperation } from "../../stream/exactOperations";
import { type ContentOp, nameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { serializeContent } from "../../stream/operations/serializeContent";
import {
  editablePageResources,
  freeResourceName,
  isContentWhole,
  ownSubDictionary,
  pageContentBytes,
  pageResources,
  setPageContents,
} from "../../stream/pageContents";
import { contentRefs, deleteUnreachableObjects } from "../crop-and-unused/unreachableObjects";
import { dropSignatures } from "../dropSignatures";
import { DrawnForms, type FormLimits } from "./drawnForms";
import { type DetailView, EVERYWHERE, splitSmallDetail } from "./splitSmallDetail";

/**
 * Asks for a picture of the small paths of one page or one form. The pixel size already includes
 * the scale at which the content is shown, so the renderer only has to fill it with the box.
 */
export interface DetailRenderRequest {
  /** The page of the file that the detail is from; for a form the first one that draws it. */
  readonly pageIndex: PageIndex;
  /** A document of one page, which is to be drawn over nothing and without annotations. */
  readonly pdf: Uint8Array;
  /**
   * In the content's own coordinates, before any user unit or form placement. It is also the media
   * box of the document to be drawn.
   */
  readonly box: Rect;
  readonly widthPx: number;
  readonly heightPx: number;
  readonly form?: true;
}

export interface FlattenDetailOptions extends Partial<FormLimits> {
  /** Paths are small when they are narrower and lower than this, in points. */
  readonly maxSize: number;
  /**
   * Pixels per inch of paper; for a form it is applied at the largest scale at which the form is
   * drawn.
   */
  readonly dpi: number;
  /** Gives a PNG, or nothing to leave the detail as it is. */
  readonly render: (request: DetailRenderRequest) => Promise<Uint8Array | null>;
  /**
   * A page with more operations than this is neither walked for forms nor split, and counts as
   * skipped.
   */
  readonly maxOps?: number;
  /**
   * Limit for width times height of one picture. Detail that would need more stays as paths.
   */
  readonly maxPixels?: number;
  readonly maxDepth?: number;
}

export interface FlattenReport {
  readonly bytesBefore: number;
  readonly bytesAfter: number;
  readonly pages: number;
  /**
   * Includes pages whose own content stayed the same but that draw a rewritten form.
   */
  readonly pagesFlattened: number;
  /** Paths that are part of a picture now. */
  readonly itemsFlattened: number;
  /**
   * Pages that aren't whole, have too many operations, nest too deeply or would need too large a
   * picture. A page without small detail isn't counted, nor is one that the renderer declined.
   */
  readonly skippedPages: number;
  /**
   * Forms that got a picture; those copied only because a form inside them changed don't count.
   */
  readonly formsFlattened: number;
  readonly unread: number;
}

const MEGABYTE = 1024 * 1024;
/**
 * Used for what the options leave out.
 */
const USUAL_LIMITS = {
  maxOps: 5_000_000,
  maxPixels: 64_000_000,
  maxFormDepth: 12,
  maxFormOps: 20_000_000,
  maxFormBytes: 16 * MEGABYTE,
  maxDrawsPerForm: 5000,
  maxDepth: 64,
};
const POINTS_PER_INCH = 72;
/** What paths are painted with. */
const PATH_RESOURCES = ["ExtGState", "ColorSpace", "Pattern", "Shading"];

/** Makes a copy of a file in which hatching and other tiny detail is a picture under the rest of each drawing. */
export async function flattenDenseDetail(
  bytes: Uint8Array,
  options: FlattenDetailOptions,
): Promise<{ readonly bytes: Uint8Array; readonly report: FlattenReport }> {
  const document = await loadPdf(bytes);
  const flattener = new DetailFlattener(document, options);
  await flattener.run();
  const { pagesFlattened, itemsFlattened, skippedPages, formsFlattened, unread } = flattener;
  // Has to happen before saving, and only for a changed file: the unchanged bytes are returned as
  // they came, signatures included.
  if (pagesFlattened > 0) dropSignatures(document);
  const result = pagesFlattened > 0 ? await savePdf(document) : bytes;
  return {
    bytes: result,
    report: {
      bytesBefore: bytes.length,
      bytesAfter: result.length,
      pages: document.getPageCount(),
      pagesFlattened,
      itemsFlattened: pagesFlattened > 0 ? itemsFlattened : 0,
      skippedPages,
      formsFlattened: pagesFlattened > 0 ? formsFlattened : 0,
      unread,
    },
  };
}

/**
 * Works on one loaded document and changes it in place. The counters are filled by a single run
 * and read afterwards.
 */
class DetailFlattener {
  pagesFlattened = 0;
  itemsFlattened = 0;
  skippedPages = 0;
  formsFlattened = 0;
  unread = 0;
  readonly #limits: Required<Omit<FlattenDetailOptions, "render">>;
  readonly #forms: DrawnForms;
  /** Null for a form that stays as it is, or that is being worked on. */
  readonly #newForms = new Map<PDFRef, PDFRef | null>();
  /**
   * Content streams and forms that were replaced. They may still be used elsewhere, so they are
   * only candidates until the sweep at the end of the run.
   */
  readonly #old: PDFRef[] = [];

  constructor(
    private readonly document: PDFDocument,
    private readonly options: FlattenDetailOptions,
  ) {
    const limits = { ...USUAL_LIMITS, ...options };
    // Without a total of its own, all forms together may take four times what one may: 4 × 16 MB =
    // 64 MB with the usual limits.
    this.#limits = { ...limits, maxTotalFormBytes: options.maxTotalFormBytes ?? 4 * limits.maxFormBytes };
    this.#forms = new DrawnForms(document, this.#limits);
  }

  async run(): Promise<void> {
    const infos = pageInfoOf(this.document);
    const pages = this.document.getPages();
    // Every page is walked before the first form is rewritten, because a form drawn on several
    // pages must be small, and clear of annotations, in all of those places. Pages that are too
    // large, or that come after the walk has stopped, give an empty map.
    const drawn = pages.map(({ node }, index) => {
      const ops = isContentWhole(node) ? parseContentStream(pageContentBytes(node)) : [];
      const isWalked = ops.length <= this.#limits.maxOps && !this.#forms.isStopped;
      return isWalked ? this.#forms.walkPage(ops, pageResources(node), index, this.#viewOf(infos[index])) : new Map();
    });
    const replaced: ReadonlyMap<string, PDFRef>[] = [];
    for (const children of drawn) replaced.push(await this.#flattenForms(children));
    this.unread = this.#forms.unread;
    for (const index of pages.keys()) {
      const isChanged = replaced[index].size > 0;
      if (isChanged) {
        // The page's content keeps calling its forms by the same names; only what the names stand
        // for is exchanged, so no operation has to be rewritten for this.
        const objects = ownSubDictionary(editablePageResources(pages[index].node), "XObject");
        for (const [name, ref] of replaced[index]) objects.set(resourceKey(name), ref);
      }
      // The page is flattened on the left of the "or", so its own content gets its turn even when
      // a form has already changed it.
      if ((await this.#flattenPage(infos[index])) || isChanged) this.pagesFlattened++;
    }
    const mustReach = pages.map(({ ref }) => ref);
    if (this.pagesFlattened > 0) deleteUnreachableObjects(this.document, this.#old, mustReach, { shared: true });
  }

  /** A page in points of its paper, with the places of its annotations, which may belong to what lies under them. */
  #viewOf({ index, userUnit }: PageInfo): DetailView {
    // The user unit turns page units into points: with a unit of 2, a path 3 units wide counts as
    // 6 points.
    const ctm: Matrix = [userUnit, 0, 0, userUnit, 0, 0];
    const annotations = resolvedItems(this.document, this.document.getPages()[index].node.get(PDFName.of("Annots")));
    const keepOut = annotations.map((annotation) => {
      const rect = annotation instanceof PDFDict ? resolvedNumbers(this.document, lookupEntry(annotation, "Rect")) : [];
      // An annotation whose rectangle can't be read might lie anywhere, so it keeps the whole page
      // as it is.
      return rect.length === 4 ? transformRect(ctm, rectFromArray(rect)) : EVERYWHERE;
    });
    return { ctm, keepOut };
  }

  async #flattenPage(info: PageInfo): Promise<boolean> {
    const { index, cropBox: box, userUnit } = info;
    const { node } = this.document.getPages()[index];
    const { maxOps, maxSize, maxDepth } = this.#limits;
    const ops = isContentWhole(node) ? parseContentStream(pageContentBytes(node)) : null;
    const views = [this.#viewOf(info)];
    const split = ops && ops.length <= maxOps ? splitSmallDetail(ops, { maxSize, maxDepth, views }) : null;
    // Computed before rendering, so that a picture over the limit is never asked for.
    const size = this.#pixels(box, userUnit);
    if (!split || (split.count > 0 && !size)) this.skippedPages++;
    if (!split || split.count === 0 || !size) return false;
    const pdf = await this.#detailPage(split.small, pageResources(node), box);
    const png = await this.options.render({ pageIndex: index, pdf, box, ...size });
    // Nothing in the document has been touched up to here, so a refusal leaves the page's content
    // as it was.
    if (!png) return false;
    const { ref } = await embedPicture(this.document, { type: "png", data: png });
    const objects = ownSubDictionary(editablePageResources(node), "XObject");
    const name = freeResourceName(objects, "QFlat");
    objects.set(PDFName.of(name), ref);
    // The old streams must be noted before the new content takes their place, as they are found
    // through the page.
    this.#old.push(...contentRefs(node));
    // The picture comes first and so lies under everything else. That looks the same because the
    // split only takes paths that touch no area filled before them.
    setPageContents(node, serializeContent([...pictureOps(name, box), ...split.rest]));
    this.itemsFlattened += split.count;
    return true;
  }

  /** Null for a picture that would be too large. */
  #pixels(box: Rect, scale: number): Pick<DetailRenderRequest, "widthPx" | "heightPx"> | null {
    // Rounds up and gives at least one pixel. A length of 100 at scale 1 and 150 dpi is 100 / 72 ×
    // 150 = 208.3, so 209 pixels.
    const pixels = (length: number) => Math.max(1, Math.ceil(((length * scale) / POINTS_PER_INCH) * this.#limits.dpi));
    const [widthPx, heightPx] = [pixels(rectWidth(box)), pixels(rectHeight(box))];
    return widthPx * heightPx <= this.#limits.maxPixels ? { widthPx, heightPx } : null;
  }

  /**
   * Builds the one-page document for the renderer. Fonts and XObjects are left behind, since the
   * small operations neither show text nor draw objects.
   */
  async #detailPage(ops: readonly ContentOp[], resources: PDFDict | undefined, box: Rect): Promise<Uint8Array> {
    const detail = await PDFDocument.create({ updateMetadata: false });
    const { node } = detail.addPage();
    const copier = new ObjectCopier(this.document, detail, []);
    const used = detail.context.obj({});
    for (const category of PATH_RESOURCES) {
      const values = resources?.get(PDFName.of(category));
      if (values) used.set(PDFName.of(category), copier.copy(values));
    }
    node.set(PDFName.of("MediaBox"), detail.context.obj([box.x1, box.y1, box.x2, box.y2]));
    node.set(PDFName.of("Resources"), used);
    node.set(PDFName.of("Contents"), detail.context.register(detail.context.flateStream(serializeContent(ops))));
    return detail.save({ useObjectStreams: false });
  }

  async #flattenForms(forms: ReadonlyMap<string, PDFRef>): Promise<Map<string, PDFRef>> {
    const changed = new Map<string, PDFRef>();
    for (const [name, ref] of forms) {
      if (!this.#newForms.has(ref)) {
        // The null stands in while the form is being worked on. A form that draws itself, even
        // through others, then finds it and is left alone instead of recursing without end. The
        // final entry lets all pages share one result.
        this.#newForms.set(ref, null);
        this.#newForms.set(ref, await this.#flattenForm(ref));
      }
      const form = this.#newForms.get(ref);
      if (form) changed.set(name, form);
    }
    return changed;
  }

  /**
   * Gives the new form, or null when the old one can stay. Forms inside it are done first, so that
   * its resources can point at their replacements.
   */
  async #flattenForm(ref: PDFRef): Promise<PDFRef | null> {
    const form = this.#forms.get(ref);
    // A form without views must stop here: with no place to check, every path would pass as small.
    if (!form || form.isBad || !form.box || form.ops.length === 0 || form.views.length === 0) return null;
    // A stopped walk may have missed places where the form is drawn, so its views can't be relied
    // on.
    if (this.#forms.isStopped) return null;
    const children = await this.#flattenForms(form.children);
    const { box, resources, stream, views } = form;
    const { maxSize, maxDepth } = this.#limits;
    const split = splitSmallDetail(form.ops, { maxSize, maxDepth, views });
    const size = this.#pixels(box, form.maxScale);
    const request = { pageIndex: form.firstPage, box, form: true } as const;
    const png =
      split && split.count > 0 && size
        ? await this.options.render({ ...request, ...size, pdf: await this.#detailPage(split.small, resources, box) })
        : null;
    const rest = split && png ? withContent(this.document, stream, serializeContent(split.rest)) : null;
    // A form gets its picture only if that saves bytes: a PNG of 30,000 and a rest of 20,000
    // replace a stream of 60,000, but not one of 50,000.
    const isSmaller = png && rest && png.length + rest.getContentsSize() < stream.getContentsSize();
    // A changed form inside is reason enough for a copy, even if this form keeps all its paths.
    if (!isSmaller && children.size === 0) return null;
    const own = resources?.clone() ?? this.document.context.obj({});
    const present = lookupEntry(own, "XObject");
    // Cloned separately, because the clone around it would still share this dictionary with the
    // old form, which must not change.
    const objects = present instanceof PDFDict ? present.clone() : this.document.context.obj({});
    own.set(PDFName.of("XObject"), objects);
    for (const [name, child] of children) objects.set(resourceKey(name), child);
    let ops = form.ops;
    if (isSmaller && split) {
      // Chosen after the inner forms are entered, so that the picture can't take one of their
      // names.
      const name = freeResourceName(objects, "QFlat");
      objects.set(PDFName.of(name), (await embedPicture(this.document, { type: "png", data: png })).ref);
      ops = [...pictureOps(name, box), ...split.rest];
      this.itemsFlattened += split.count;
      this.formsFlattened++;
    }
    const copy = withContent(this.document, stream, serializeContent(ops));
    copy.dict.set(PDFName.of("Resources"), own as PDFObject);
    // The copy gets a reference of its own and the old form stays intact for whatever else still
    // draws it.
    this.#old.push(ref);
    return this.document.context.register(copy);
  }
}

/**
 * Images fill the unit square, so the matrix stretches that to the box: from (10, 20) to (110, 70)
 * it is 100 0 0 50 10 20. Saving and restoring the state keeps it from moving what follows.
 */
function pictureOps(name: string, box: Rect): ContentOp[] {
  return [
    { op: "q", args: [] },
    matrixOperation("cm", [rectWidth(box), 0, 0, rectHeight(box), box.x1, box.y1]),
    { op: "Do", args: [nameOperand(name)] },
    { op: "Q", args: [] },
  ];
}
