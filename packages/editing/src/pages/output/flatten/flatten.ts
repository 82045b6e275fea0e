/** Draws markups and form fields into their pages, where everybody sees the same and nobody can change them. */
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { boxEntry, matrixEntry } from "../../content/pictures/appearancePlacement";
import { cleanAttachmentName } from "../../files/attachments/attachmentNames";
import { EmbeddedFiles } from "../../files/attachments/embeddedFiles";
import { embeddedStream } from "../../files/attachments/fileSpecifications";
import { collectGarbage, severReferences } from "../../frame/collectGarbage";
import { arrayEntry, inheritedEntry } from "../../frame/dictionaryEntries";
import { loadPdfToChange, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { isSignatureField } from "../../frame/signatures";
import { fileSpecificationPath } from "../../navigation/destinations/remapLinks";
import { pruneEmptyFields } from "../../sequence/apply-plan/copiedFields";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { drawOver, PageResources } from "../pageDrawing";
import { chosenInWords, type FieldLook, fieldType, flatFieldLook } from "./fieldLooks";
import { FieldPainter } from "./fieldPainter";
import { noRotateMatrix, placedNumbers, placementMatrix } from "./placementMatrix";

export interface FlattenOptions {
  /**
   * Everything that is no form field, or of that only what was typed onto the pages. With "texts" the pages are for reading
   * their words, which then say what is chosen in fields, too.
   */
  readonly markups?: boolean | "texts";
  readonly fields?: boolean;
  /** Counted from 0; every page without them. */
  readonly pages?: readonly number[];
  /** Markups that the screen doesn't show stay as they are. Without it they go with the others. */
  readonly keepsHidden?: boolean;
  /** Draws what is printed in place of what is seen. */
  readonly forPrint?: boolean;
  /** For fields whose letters the standard fonts don't have. The application's own fonts, unless it is given. */
  readonly loadFont?: FontFileLoader;
}

export interface FlattenResult {
  /** Annotations that are part of their page now. */
  readonly drawn: number;
  /** Those that were removed because they show nothing. */
  readonly dropped: number;
  readonly pages: number;
  /** Signatures, which stay as they are. */
  readonly signatures: number;
  /** Those that stay because nobody can say how they look, or no font has the letters of a field's value. */
  readonly left: number;
}

const MAX_FLATTEN_ANNOTS = 200_000;

const [HIDDEN, PRINT, NO_ROTATE, NO_VIEW] = [2, 4, 16, 32];

/** What a drawing can't stand for: they hold sounds, films and the like. */
const MEDIA: readonly (string | null)[] = ["Sound", "Movie", "Screen", "RichMedia", "3D"];

const MAX_NAME_CHARACTERS = 120;

export async function flattenPdf(
  bytes: Uint8Array,
  { allowSigned = false, ...options }: FlattenOptions & { readonly allowSigned?: boolean } = {},
): Promise<FlattenResult & { readonly bytes: Uint8Array }> {
  const document = await loadPdfToChange(bytes, allowSigned);
  const result = await flattenDoc(document, options);
  return { ...result, bytes: await savePdf(document) };
}

/** Changes a loaded document. */
export async function flattenDoc(document: PDFDocument, options: FlattenOptions = {}): Promise<FlattenResult> {
  const pages = document.getPages();
  const chosen = [...new Set(options.pages ?? pages.keys())];
  const missing = chosen.find((index) => !pages[index]);
  if (missing !== undefined) throw new PagesError("range", `Page ${missing + 1} is not in this document.`);
  const infos = pageInfoOf(document);
  let left = MAX_FLATTEN_ANNOTS;
  const plans = chosen.map((index): PagePlan => {
    const entries = arrayEntry(pages[index].node, "Annots")?.asArray() ?? [];
    left -= entries.length;
    if (left < 0) throw new PagesError("size", "The file has too many annotations to flatten.");
    const { rotation } = infos[index];
    const fates = new Map(entries.map((entry) => [entry, fateOf(document, entry, rotation, options)]));
    return { page: pages[index].node, fates: entries.map((entry) => [entry, withOwner(document, entry, fates)]) };
  });
  const looks = plans.flatMap(({ fates }) =>
    fates.flatMap(([, fate]) => (typeof fate === "object" && "look" in fate ? [fate.look] : [])),
  );
  const flattener = new Flattener(document, await FieldPainter.for(document, looks, options.loadFont));
  for (const plan of plans) await flattener.flatten(plan);
  return flattener.finish(options);
}

/** What becomes of an annotation. */
type Fate =
  | "stays"
  | "signature"
  | "left"
  /** The window of another annotation, which goes without a word. */
  | "popup"
  | "dropped"
  | { readonly appearance: PDFRef; readonly placement: string }
  | { readonly look: FieldLook };

const MAX_OWNERS = 32;

/** What goes along with an annotation, its window and the replies to it, stays with one that stays. */
function withOwner({ context }: PDFDocument, entry: PDFObject, fates: ReadonlyMap<PDFObject, Fate>): Fate {
  const fate = fates.get(entry)!;
  if (fate !== "popup" && fate !== "dropped") return fate;
  let owner: PDFObject | undefined = entry;
  for (let level = 0; level < MAX_OWNERS && owner; level++) {
    const annotation: PDFObject | undefined = context.lookup(owner);
    if (!(annotation instanceof PDFDict)) break;
    const isPopup = nameEntry(annotation, "Subtype") === "Popup";
    owner = annotation.get(PDFName.of(isPopup ? "Parent" : "IRT"));
    const itsFate = owner && fates.get(owner);
    if (itsFate === "left" || itsFate === "stays") return "stays";
  }
  return fate;
}

interface PagePlan {
  readonly page: PDFPageLeaf;
  readonly fates: readonly (readonly [entry: PDFObject, fate: Fate])[];
}

function fateOf(document: PDFDocument, entry: PDFObject, pageRotation: number, options: FlattenOptions): Fate {
  const { markups = true, fields = true, forPrint = false, keepsHidden = false } = options;
  const annotation = document.context.lookup(entry);
  if (!(annotation instanceof PDFDict)) return "stays";
  const subtype = nameEntry(annotation, "Subtype");
  const isField = subtype === "Widget";
  if (subtype === "Link" || (!forPrint && MEDIA.includes(subtype))) return "stays";
  if (isField && isSignatureField(annotation) && inheritedEntry(annotation, "V") instanceof PDFDict) return "signature";
  if (isField ? !fields : !markups || (markups === "texts" && subtype !== "FreeText")) return "stays";
  if (subtype === "Popup") return "popup";
  const flags = numberEntry(annotation, "F") ?? 0;
  const isSeen = (flags & (HIDDEN | NO_VIEW)) === 0;
  if (keepsHidden && !isSeen && !isField && !annotation.has(PDFName.of("IRT"))) return "stays";
  const isDrawn = forPrint ? (flags & PRINT) !== 0 && (flags & HIDDEN) === 0 : isSeen;
  const rect = boxEntry(annotation, "Rect");
  const form = dictEntry(document.catalog, "AcroForm");
  const told = isField && isDrawn && rect && markups === "texts" ? chosenInWords(annotation, rect, form) : null;
  if (told) return { look: told };
  const appearance = isField && isOutdated(document, annotation) ? null : normalAppearance(annotation);
  if (appearance) {
    const turned = rect && (flags & NO_ROTATE) !== 0 ? noRotateMatrix(pageRotation, rect) : null;
    const place = rect && placeOf(document.context.lookup(appearance, PDFStream), rect);
    if (isDrawn && place) {
      const matrices = [turned, place].filter((matrix) => matrix !== null);
      return { appearance, placement: matrices.map((matrix) => `${placedNumbers(matrix)} cm`).join(" ") };
    }
    // Readers draw a field anew whose look has no box, where its form asks for new looks.
    if (!isDrawn || !isField || !asksForLooks(document)) return "dropped";
  }
  // Readers draw most markups without an appearance in their own way, so they would be lost. Replies go with their markup.
  if (!isField) return isDrawn && !annotation.has(PDFName.of("IRT")) ? "left" : "dropped";
  const look = isDrawn && rect ? flatFieldLook(annotation, rect, form) : null;
  return look ? { look } : "dropped";
}

/** A form may say that its fields show other values than they have. */
function isOutdated(document: PDFDocument, field: PDFDict): boolean {
  return ["Tx", "Ch"].includes(fieldType(field) ?? "") && asksForLooks(document);
}

function asksForLooks({ catalog }: PDFDocument): boolean {
  const form = dictEntry(catalog, "AcroForm");
  return form !== null && String(entryOf(form, "NeedAppearances")) === "true";
}

/** The stream that shows an annotation, in its present state if it has several. */
function normalAppearance(annotation: PDFDict): PDFRef | null {
  const looks = dictEntry(annotation, "AP");
  let holder = looks;
  let key = "N";
  const states = looks && dictEntry(looks, "N");
  if (states) [holder, key] = [states, nameEntry(annotation, "AS") ?? ""];
  const ref = key ? holder?.get(PDFName.of(key)) : undefined;
  return ref instanceof PDFRef && annotation.context.lookup(ref) instanceof PDFStream ? ref : null;
}

function placeOf({ dict }: PDFStream, rect: Rect) {
  const box = boxEntry(dict, "BBox");
  return box && placementMatrix(box, matrixEntry(dict), rect);
}

class Flattener {
  readonly #count = { drawn: 0, dropped: 0, pages: 0, signatures: 0, left: 0 };
  readonly #removed = new Set<PDFRef>();
  /** Files that were pinned to pages. */
  readonly #files: PDFObject[] = [];

  constructor(
    private readonly document: PDFDocument,
    private readonly painter: FieldPainter,
  ) {}

  async flatten({ page, fates }: PagePlan): Promise<void> {
    const pieces: string[] = [];
    const kept: PDFObject[] = [];
    let own: PageResources | undefined;
    const resources = () => {
      own ??= new PageResources(page);
      return own;
    };
    for (const [entry, fate] of fates) {
      const drawn = fate === "left" ? null : await this.#drawingOf(fate, resources);
      if (fate === "signature") this.#count.signatures++;
      if (drawn === null) this.#count.left++;
      if (fate === "stays" || fate === "signature" || drawn === null) {
        kept.push(entry);
        continue;
      }
      if (entry instanceof PDFRef) this.#removed.add(entry);
      const annotation = this.document.context.lookup(entry, PDFDict);
      if (nameEntry(annotation, "Subtype") === "FileAttachment") this.#keepFile(annotation);
      if (fate === "dropped") this.#count.dropped++;
      if (!drawn) continue;
      this.#count.drawn++;
      pieces.push(onLayer(annotation, drawn, resources));
    }
    if (kept.length === fates.length) return;
    this.#count.pages++;
    if (pieces.length > 0) drawOver(this.document, page, `${pieces.join("\n")}\n`);
    if (kept.length > 0) page.set(PDFName.of("Annots"), page.context.obj(kept));
    else page.delete(PDFName.of("Annots"));
  }

  /** Empty for what isn't drawn, null for what can't be. */
  async #drawingOf(fate: Fate, resources: () => PageResources): Promise<string | null> {
    if (typeof fate === "string") return "";
    if ("look" in fate) return this.painter.draw(fate.look, resources);
    const { dict } = this.document.context.lookup(fate.appearance, PDFStream);
    // Pages draw only what says that it can be drawn; some programs leave that out of appearances.
    if (nameEntry(dict, "Subtype") === null) dict.set(PDFName.of("Subtype"), PDFName.of("Form"));
    return `q ${fate.placement} /${resources().add("XObject", "QvFlat", fate.appearance, true)} Do Q`;
  }

  #keepFile(annotation: PDFDict): void {
    const file = annotation.get(PDFName.of("FS"));
    if (file && embeddedStream(this.document.context.lookup(file))) this.#files.push(file);
  }

  finish({ fields = true, forPrint = false }: FlattenOptions): FlattenResult {
    const { document } = this;
    this.painter.finish();
    if (!forPrint) this.#attachFiles();
    severReferences(document, this.#removed);
    if (fields && this.#removed.size > 0) cleanForm(document);
    collectGarbage(document);
    return this.#count;
  }

  /** A pin can become part of a picture, its file can't: it belongs to the document from now on. */
  #attachFiles(): void {
    if (this.#files.length === 0) return;
    const embedded = new EmbeddedFiles(this.document);
    for (const file of this.#files) {
      const path = fileSpecificationPath(this.document.context.lookup(file)) ?? "";
      embedded.add(embedded.freeKey(cleanAttachmentName(path, MAX_NAME_CHARACTERS)), file);
    }
    embedded.write();
  }
}

/** What belongs to a layer goes on being shown and hidden with it. */
function onLayer(annotation: PDFDict, drawn: string, resources: () => PageResources): string {
  const stored = annotation.get(PDFName.of("OC"));
  const layer = dictEntry(annotation, "OC");
  if (!stored || !layer || !["OCG", "OCMD"].includes(nameEntry(layer, "Type") ?? "")) return drawn;
  return `/OC /${resources().add("Properties", "QvFlatOC", stored, true)} BDC\n${drawn}\nEMC`;
}

function cleanForm(document: PDFDocument): void {
  pruneEmptyFields(document);
  const form = dictEntry(document.catalog, "AcroForm");
  if (!form) return;
  if ((arrayEntry(form, "Fields")?.size() ?? 0) === 0) document.catalog.delete(PDFName.of("AcroForm"));
  // A second description of the same form, by which some readers would draw the fields again.
  else form.delete(PDFName.of("XFA"));
}
