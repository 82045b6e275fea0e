import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pageParts } from "@quorvel/editing/pages/content/rewriting/contentParts";
import { applyCuts, type Cut } from "@quorvel/editing/pages/content/rewriting/cuts";
import { rewritePage } from "@quorvel/editing/pages/content/rewriting/rewriteContent";
import { textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { loadPdf, loadPdfToChange } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { PagesError } from "@quorvel/editing/pages/frame/pagesError";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import {
  addInfo,
  infoDict,
  setDisplaysTitle,
} from "@quorvel/editing/pages/standards/document-properties/documentProperties";
import { type PDFDocument, PDFName, textString } from "@quorvel/pdf/library/pdfLibrary";
import { type MarkedStretch, type PageContent, readPageContent, withoutContentId } from "../pageContent";
import { bodyTextSize, classifyBlocks, headingSizes, type UnitBlock } from "./classifyBlocks";
import { type ContentUnit, contentUnits } from "./contentUnits";
import { type ContentRef, cleanTagText, type TableCell, type TagBlock, TagsError } from "./tagBlock";
import { hasStructureTree, writeStructureTree } from "./writeStructureTree";

export interface AutoTagOptions {
  /** For a document that has none. */
  readonly title?: string;
  /** As in "en-GB", for a document that doesn't tell. */
  readonly lang?: string;
}

export interface AutoTagResult {
  /** Nothing was changed then. */
  readonly alreadyTagged: boolean;
  readonly blocks: number;
  readonly figures: number;
  readonly artifacts: number;
}

const DRAWING_PATHS = 200;
const DRAWING_PATHS_PER_TEXT = 5;
const USUAL_LANGUAGE = "en-GB";

/** Opens a file whose tags are to be read or, unless it is signed, changed. */
export async function openTaggingHandle(bytes: Uint8Array, isToChange = false): Promise<PDFDocument> {
  return (isToChange ? loadPdfToChange(bytes) : loadPdf(bytes)).catch((error: unknown) => {
    if (!(error instanceof PagesError) || error.code !== "encrypted") throw error;
    throw new TagsError("The PDF is encrypted, so tags cannot be added. Use an unprotected copy.", { cause: error });
  });
}

/** What is known of a page once its content is read. */
interface ReadPage {
  readonly index: PageIndex;
  readonly units: readonly ContentUnit[];
  readonly stretches: readonly MarkedStretch[];
  readonly isDrawing: boolean;
}

/** Marks all content of a document that has no tags, and gives it a structure tree. */
export function autoTag(document: PDFDocument, { title = "", lang }: AutoTagOptions = {}): AutoTagResult {
  if (hasStructureTree(document)) return { alreadyTagged: true, blocks: 0, figures: 0, artifacts: 0 };
  const pages = pageInfoOf(document).map((info) => readPage(readWholePage(document, info.index), readerSpace(info)));
  const units = pages.flatMap((page) => page.units);
  const body = bodyTextSize(units);
  const sizes = headingSizes(units, body);
  const documentTitle = titleInInfo(document) || cleanTagText(title).trim();
  const parts = pageParts(document);
  const blocks: TagBlock[] = [];
  let artifacts = 0;
  for (const page of pages) {
    const marks = new PageMarks(page.index);
    const drawing = page.isDrawing ? drawingBlock(page, marks, documentTitle) : null;
    if (drawing) blocks.push(drawing);
    else {
      for (const unit of page.units) if (unit.kind === "art") marks.artifact(unit);
      for (const block of classifyBlocks(page.units, sizes, body)) blocks.push(marks.block(block));
    }
    artifacts += marks.artifacts;
    editPage(document, parts[page.index], [...marks.cuts(), ...formerIds(page.stretches)]);
  }
  writeStructureTree(document, blocks);
  describe(document, documentTitle, lang);
  const figures = blocks.filter(({ type }) => type === "Figure").length;
  return { alreadyTagged: false, blocks: blocks.length, figures, artifacts };
}

/** Content that can't be read whole must not be rewritten: what is missing would be lost. */
function readWholePage(document: PDFDocument, page: PageIndex): PageContent {
  const content = readPageContent(document, page);
  if (content.isPartial) throw unreadPage(page);
  return content;
}

const unreadPage = (page: PageIndex) =>
  new TagsError(`The drawing on page ${page + 1} could not be read whole, so nothing was changed.`);

/** Its units lie where people see them: a sheet that is stored turned is read from its upper edge, too. */
function readPage(content: PageContent, { fromPage, userUnit }: ReaderSpace): ReadPage {
  const units = contentUnits(content).map((unit) => {
    return { ...unit, box: transformRect(fromPage, unit.box), size: userUnit * unit.size };
  });
  const paths = content.items.filter(({ kind }) => kind === "path").length;
  const texts = units.filter(({ kind }) => kind === "text").length;
  const isDrawing = units.length > 0 && paths >= DRAWING_PATHS && paths > DRAWING_PATHS_PER_TEXT * texts;
  return { index: content.page, units, stretches: content.stretches, isDrawing };
}

/** A whole drawing is one figure. Null where its marks can't stand round everything that it shows. */
function drawingBlock({ index, units, stretches }: ReadPage, marks: PageMarks, title: string): TagBlock | null {
  let { start, from } = units[0];
  let { end, to } = units.at(-1)!;
  // Layers are marked in the content, too: the figure goes round them.
  while (stretches[from].depth > 0) start = stretches[from--].start;
  while (stretches[to].depth > 0 && to + 1 < stretches.length) end = stretches[++to].end;
  if (stretches[to].depth > 0) return null;
  const texts = units.filter(({ kind }) => kind === "text");
  const [largest] = texts.sort((a, b) => b.size - a.size);
  const alt = cleanTagText(largest?.text || title || `Drawing sheet ${index + 1}`);
  return { type: "Figure", refs: [marks.content({ start, end }, "Figure")], alt };
}

type Span = Pick<ContentUnit, "start" | "end">;

/** The marks that a page gets round its content, in the order of their ids. */
class PageMarks {
  artifacts = 0;
  #count = 0;
  readonly #marks: (Span & { readonly open: string })[] = [];

  constructor(private readonly page: PageIndex) {}

  artifact({ start, end }: Span): void {
    this.artifacts++;
    this.#marks.push({ start, end, open: "/Artifact <</Type /Layout>> BDC" });
  }

  content({ start, end }: Span, tag: string): ContentRef {
    const mcid = this.#count++;
    this.#marks.push({ start, end, open: `/${tag} <</MCID ${mcid}>> BDC` });
    return { page: this.page, mcid };
  }

  block({ type, units, rows }: UnitBlock): TagBlock {
    if (rows) {
      const cells = rows.map((row, index) =>
        row.map((unit): TableCell => {
          const header = index === 0;
          return { header, refs: [this.content(unit, header ? "TH" : "TD")] };
        }),
      );
      return { type, refs: cells.flat().flatMap(({ refs }) => refs), rows: cells };
    }
    const refs = units.map((unit) => this.content(unit, type === "L" ? "LBody" : type));
    return type === "L" ? { type, refs, items: refs.map((ref) => [ref]) } : { type, refs };
  }

  cuts(): Cut[] {
    const marks = this.#marks.sort((a, b) => a.start - b.start);
    return marks.flatMap(({ start, end, open }) => [
      { start, end: start, text: `${open}\n` },
      { start: end, end, text: "\nEMC\n" },
    ]);
  }
}

/**
 * Marks that are left of a tree which is gone, as in pages taken from another file. Their ids would stand for two pieces of
 * content each.
 */
function formerIds(stretches: readonly MarkedStretch[]): (Span & { readonly text: null })[] {
  return stretches.flatMap(({ start, end, ownId }) => (ownId === null ? [] : [{ start, end, text: null }]));
}

type PageEdit = Span & { /** Null to take the id out of what stands there. */ readonly text: string | null };

function editPage(document: PDFDocument, part: ReturnType<typeof pageParts>[number], edits: readonly PageEdit[]): void {
  const sorted = [...edits].sort((a, b) => a.start - b.start);
  let offset = 0;
  let next = 0;
  const result = rewritePage(document, part, (text) => {
    const cuts: Cut[] = [];
    for (; next < sorted.length && sorted[next].start <= offset + text.length; next++) {
      const edit = sorted[next];
      const [start, end] = [edit.start - offset, edit.end - offset];
      cuts.push({ start, end, text: edit.text ?? withoutContentId(text.slice(start, end)) });
    }
    offset += text.length + 1; // the line feed that joins it to the next
    return applyCuts(text, cuts);
  });
  if (typeof result === "string") throw unreadPage(part.index);
}

export function titleInInfo(document: PDFDocument): string {
  const info = infoDict(document);
  return (info && textEntry(info, "Title")?.trim()) ?? "";
}

function describe(document: PDFDocument, title: string, lang = USUAL_LANGUAGE): void {
  const { catalog, context } = document;
  catalog.set(PDFName.of("MarkInfo"), context.obj({ Marked: true }));
  if (!textEntry(catalog, "Lang")?.trim()) catalog.set(PDFName.of("Lang"), textString(lang));
  if (title && !titleInInfo(document)) {
    (infoDict(document) ?? addInfo(document)).set(PDFName.of("Title"), textString(title));
  }
  setDisplaysTitle(document, true);
}
