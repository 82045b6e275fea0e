/*
 * Turns the bytes of a Word package into a flat list of blocks (paragraphs, tables, pictures and
 * page changes) plus the page size of the first section. The body is walked once, in document
 * order, and that order matters: reading a paragraph draws its list number from the shared
 * `WordStyles`. While walking, `page` holds the sheet now in force, which sets the room for tables
 * and is replaced where a section ends. Pictures go through one `PictureReader`, which keeps a
 * common budget and a cache of files. What can't be laid out is told to `leftOut` and doesn't stop
 * the reading.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { attributeNamed, firstNamed, packageRelations, parseSourceXml } from "../source-files/packageXml";
import { imageInfo } from "../source-files/pictureFiles";
import {
  CreateError,
  DOCX_PICTURES,
  type NoteLeftOut,
  noteNothing,
  SOURCE_PICTURE_LIMITS,
} from "../source-files/sourceFileLimits";
import { ZipPackage } from "../source-files/zipPackage";
import type { DocumentPicture, PageSize, WordBlock, WordDocument, WordParagraph, WordRun } from "./model";
import { WordNumbering } from "./numbering";
import { contentNamed, merged, officeAttribute, officeChild, officeNumber, twipsOf } from "./officeValues";
import { isDeleted, PAGE_BREAK, paragraphRuns, shownNamed, USUAL_WORD_SIZE } from "./paragraphRuns";
import { type RunProps, WordStyles } from "./styles";
import { readWordTable } from "./tables";
import { WordTheme } from "./wordTheme";

/** By level; 0 is text. */
const HEADING_SIZES = [USUAL_WORD_SIZE, 20, 16, 14, 12, 12, 11] as const;
/**
 * In points, as are the other page measures: 210 by 297 mm.
 */
const A4 = { width: 595.28, height: 841.89 };
const USUAL_MARGIN = 72;
const EMU_PER_POINT = 12_700;
/**
 * In points, which is 200 inches.
 */
const MAX_PICTURE_SIDE = 14_400;

/** Reads a Word document as it is laid out. */
export function readDocx(bytes: Uint8Array, leftOut = noteNothing): WordDocument {
  const source = ZipPackage.open(bytes);
  const path = source && partPath(source, "document");
  const main = path && source.read(path);
  if (!main) throw new CreateError("The file is not a Word document (no word/document.xml).");
  const body = firstNamed(parseSourceXml(main), "body");
  if (!body) throw new CreateError("The Word document has no body.");
  // The main part is parsed without this guard, so damage there ends the reading, while damaged
  // styles only cost the formatting.
  const part = (name: string) => optionalXml(source, partPath(source, name));
  const styles = new WordStyles(
    part("styles"),
    new WordTheme(part("theme/theme1")),
    new WordNumbering(part("numbering")),
  );
  const sections = sectionsOf(body);
  // With no section at all `sections[0]` is undefined, and A4 with margins of one inch holds.
  const first = pageSize(sections[0], { ...A4, margin: USUAL_MARGIN });
  let page = first;
  const pictures = new PictureReader(source, path);
  const blocks: WordBlock[] = [];
  for (const element of contentNamed(body, "p", "tbl")) {
    if (isDeleted(element)) continue;
    if (element.name.endsWith("tbl")) {
      // A margin counts for a quarter of the width at most, so a table has at least half of the
      // page. With a width of 400 and a margin of 150, 100 is taken off on both sides and 200 is
      // left.
      const available = page.width - 2 * Math.min(page.margin, page.width / 4);
      const table = readWordTable(element, styles, available, leftOut);
      if (table.rows.length > 0) blocks.push(table);
      // Pictures in tables aren't read, so none count as shown and the whole number is reported.
      noteMissing(element, 0, leftOut);
      continue;
    }
    const paragraph = readParagraph(element, styles);
    const { align, newPage } = paragraph.fmt;
    if (newPage) blocks.push({ kind: "page", isAlways: false });
    const drawings = [...shownNamed(element, "drawing")];
    // A drawing that gives null drops out here, so `shown.length` counts real pictures and
    // `noteMissing` can report the rest.
    const shown = drawings.flatMap((drawing) => pictures.read(drawing) ?? []);
    blocks.push(...shown.map((picture) => ({ ...picture, align })));
    noteMissing(element, shown.length, leftOut);
    // An empty paragraph still takes up a line, unless its end is hidden or it holds a drawing,
    // even one that couldn't be read.
    const hasLine = drawings.length === 0 && !styles.hidesEnd(officeChild(element, "pPr"));
    if (paragraph.runs.length > 0 || hasLine) blocks.push(...partsBetweenPages(paragraph));
    // A section says how the next one begins where that one is told, at its own end.
    const ended = sectionEndedBy(element);
    // Found by identity, so `sectionsOf` must list the same element objects that are met here.
    // After the last section there is no next one, and no page is added.
    const next = ended && sections[sections.indexOf(ended) + 1];
    if (!next) continue;
    const size = pageSize(next, page);
    // No page has two sizes.
    const isSameSheet = size.width === page.width && size.height === page.height;
    // A continuous section stays on the sheet only if the size is the same; `page` is then kept as
    // it was.
    if (isSameSheet && officeAttribute(officeChild(next, "type")) === "continuous") continue;
    blocks.push({ kind: "page", isAlways: false, size });
    page = size;
  }
  // Headers and footers are separate parts of the package, so they are looked up by name:
  // "word/header2.xml" gives "header". One without text or pictures isn't worth a note.
  for (const name of source.names) {
    const kind = /^word\/(header|footer)\d*\.xml$/.exec(name)?.[1] as "header" | "footer" | undefined;
    const root = kind && optionalXml(source, name);
    if (root && [...shownNamed(root, "t", "blip", "imagedata")].length > 0) leftOut(kind);
  }
  // The size is that of the first section; later ones travel in the `size` of their page blocks.
  return { blocks, ...first };
}

const sectionEndedBy = (paragraph: XmlElement) => officeChild(officeChild(paragraph, "pPr"), "sectPr");

/** What is told of each section, in their order; the last one stands at the end of the body. */
function sectionsOf(body: XmlElement): XmlElement[] {
  // Deleted paragraphs are left out just as in the loop of `readDocx`; otherwise a section would
  // be listed whose end the loop never meets.
  const paragraphs = [...contentNamed(body, "p")].filter((paragraph) => !isDeleted(paragraph));
  return [...paragraphs.map(sectionEndedBy), officeChild(body, "sectPr")].filter((section) => section !== null);
}

/** What a section doesn't tell of its pages is as it was `before`. */
function pageSize(section: XmlElement | undefined, before: PageSize): PageSize {
  const [size, margins] = [officeChild(section, "pgSz"), officeChild(section, "pgMar")];
  return {
    width: twipsOf(size, "w", 1) ?? before.width,
    height: twipsOf(size, "h", 1) ?? before.height,
    margin: twipsOf(margins, "left", 1) ?? before.margin,
  };
}

/** Where a part stands. Word on the web numbers them, as in "document2.xml". */
function partPath({ names }: ZipPackage, name: string): string {
  const usual = `word/${name}.xml`;
  // The digits before ".xml" are cut for the comparison, so "word/document2.xml" is found for
  // "document". If neither name is there, the usual path is returned and reading it settles the
  // matter.
  const numbered = names.find((path) => path.replace(/\d+\.xml$/, ".xml") === usual);
  return names.includes(usual) ? usual : (numbered ?? usual);
}

/** Tells what of a paragraph or table isn't laid out; of its pictures only those that aren't `shown`. */
function noteMissing(element: XmlElement, shown: number, leftOut: NoteLeftOut): void {
  const count = (...names: readonly string[]) => [...shownNamed(element, ...names)].length;
  const missing = [
    ["picture", count("blip", "imagedata") - shown],
    ["embedded object", count("chart", "relids")],
    ["footnote", count("footnotereference", "endnotereference")],
  ] as const;
  // The count of pictures has `shown` taken off: three found and two shown report one. Kinds with
  // nothing missing stay silent.
  for (const [kind, number] of missing) if (number > 0) leftOut(kind, number);
}

/** Null for a part that is missing or damaged, and that text can be read without. */
function optionalXml(source: ZipPackage, path: string): XmlElement | null {
  try {
    const bytes = source.read(path);
    return bytes && parseSourceXml(bytes);
  } catch {
    return null;
  }
}

/**
 * Goes by the style's id. "Heading2" gives 2, "Heading9" is lowered to 6, the last entry of
 * `HEADING_SIZES`, and "Heading10" doesn't match, so it is text with level 0.
 */
function headingLevel(style: string | null): number {
  if (style === "Title") return 1;
  const level = /^[hH]eading\s*(\d)$/.exec(style ?? "")?.[1];
  return Math.min(Number(level ?? 0), HEADING_SIZES.length - 1);
}

/**
 * Call it once for each paragraph, in order, because `paragraphRuns` takes the next list number as
 * a side effect.
 */
function readParagraph(element: XmlElement, styles: WordStyles): WordParagraph {
  const pPr = officeChild(element, "pPr");
  const id = officeAttribute(officeChild(pPr, "pStyle"));
  const heading = headingLevel(id);
  const fmt = styles.resolveFmt(pPr);
  // True when neither defaults, styles nor the paragraph set any spacing. Body text then starts
  // from 11 points whatever its style says. Headings take their size from the table in either
  // case, and a size set on a run still wins, as it is merged over `base`.
  const legacy = !fmt.any;
  const props = merged<RunProps>(styles.def, styles.paragraphProps(id));
  const base: RunProps = {
    ...props,
    bold: heading > 0 || props.bold,
    size: heading > 0 || legacy ? HEADING_SIZES[heading] : (fmt.size ?? USUAL_WORD_SIZE),
    font: fmt.font,
  };
  return { kind: "p", heading, fmt, legacy, runs: paragraphRuns(element, base, styles) };
}

/** A paragraph that page breaks cut in parts; around a break alone there are none. */
function partsBetweenPages(paragraph: WordParagraph): WordBlock[] {
  // Begins with one empty part, and each break opens another. "a\fb" gives a paragraph, a page and
  // a paragraph; a lone "\f" leaves two empty parts and so just the page.
  const parts: WordRun[][] = [[]];
  for (const run of paragraph.runs) {
    for (const [at, text] of run.text.split(PAGE_BREAK).entries()) {
      if (at > 0) parts.push([]);
      if (text !== "") parts.at(-1)!.push({ ...run, text });
    }
  }
  // Without a break the paragraph is returned even if it has no runs, which keeps its blank line.
  if (parts.length === 1) return [paragraph];
  return parts.flatMap((runs, at): WordBlock[] => [
    ...(at > 0 ? [{ kind: "page", isAlways: true } as const] : []),
    ...(runs.length > 0 ? [{ ...paragraph, runs }] : []),
  ]);
}

class PictureReader {
  readonly #relations: ReadonlyMap<string, string>;
  readonly #files = new Map<string, Uint8Array | null>();
  #left = DOCX_PICTURES;

  constructor(
    private readonly source: ZipPackage,
    path: string,
  ) {
    // The relations of a part stand beside it in "_rels": "word/document2.xml" has them in
    // "word/_rels/document2.xml.rels".
    this.#relations = packageRelations(source, `${path.replace("word/", "word/_rels/")}.rels`, "word");
  }

  /** Null for a drawing without a picture that can be shown. */
  read(drawing: XmlElement): DocumentPicture | null {
    // The picture in a text box has a drawing of its own.
    if (this.#left === 0 || firstNamed(drawing, "drawing")) return null;
    const [extent, blip] = [firstNamed(drawing, "extent"), firstNamed(drawing, "blip")];
    const path = blip && this.#relations.get(attributeNamed(blip, "embed") ?? "");
    const bytes = path ? this.#file(path) : null;
    const info = bytes && imageInfo(bytes);
    const [width, height] = [officeNumber(extent, "cx"), officeNumber(extent, "cy")];
    // A picture needs known bytes, a readable header, both sides of its extent and an acceptable
    // number of pixels. Failing that it is null, and the budget below isn't touched.
    if (!bytes || !info || width === null || height === null || info.w * info.h > SOURCE_PICTURE_LIMITS.pixels)
      return null;
    this.#left--;
    // 914,400 units are an inch, so they become 72 points. A side of zero is raised to 1.
    const side = (length: number) => clamp(length / EMU_PER_POINT, 1, MAX_PICTURE_SIDE);
    return { kind: "img", bytes, w: side(width), h: side(height) };
  }

  /** Read once, however often it is shown. */
  #file(path: string): Uint8Array | null {
    // Asks `has` and not `get`, so that a file that came back as null isn't read again either.
    if (!this.#files.has(path)) this.#files.set(path, this.source.read(path));
    return this.#files.get(path)!;
  }
}
