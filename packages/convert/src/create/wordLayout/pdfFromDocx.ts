/*
 * Turns the bytes of a Word document into those of a PDF. The faces are built from all text of the
 * blocks first, because words are measured with them. The blocks are then drawn in order into one
 * flow, whose `y` falls as content is placed. Pages are finished next, then the faces, and the
 * document is saved last.
 */
import { savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { buildFaceSet, type CreatedFileOptions, type FaceSet } from "../faces/faceSet";
import { DocumentPictures, newDocument } from "../source-files/newDocument";
import { noteNothing } from "../source-files/sourceFileLimits";
import type { DocumentPicture, WordBlock, WordParagraph, WordTable } from "../word-reading/model";
import { readDocx } from "../word-reading/readDocx";
import { PageFlow } from "./flow";
import { TableLayout } from "./tableLayout";
import { breakLines, brokenWord, lineMetrics, splitWords } from "./wordLines";

/** Lays a Word document out on pages. */
export async function pdfFromDocx(bytes: Uint8Array, options: CreatedFileOptions = {}): Promise<Uint8Array> {
  const { leftOut = noteNothing } = options;
  const { blocks, ...page } = readDocx(bytes, leftOut);
  const document = await newDocument();
  const faces = await buildFaceSet(document, textsOf(blocks), options);
  const flow = new PageFlow(document, page);
  await new WordLayout(flow, faces, new DocumentPictures(document, leftOut)).draw(blocks);
  flow.finish();
  faces.finish();
  return savePdfAsIs(document);
}

function* textsOf(blocks: readonly WordBlock[]): Generator<string> {
  for (const block of blocks) {
    if (block.kind === "p") for (const { text } of block.runs) yield text;
    if (block.kind !== "table") continue;
    for (const { paras } of block.rows.flat()) for (const { runs } of paras) for (const { text } of runs) yield text;
  }
}

const PICTURE_GAP = 4;
const HEADING_GAP = 6;

class WordLayout {
  /** The paragraph just drawn, and the page on which it ended. */
  #last: { readonly fmt: WordParagraph["fmt"]; readonly page: PageFlow["page"] } | null = null;
  /**
   * Layouts made early to find the place of a floating table, kept so that its lines aren't broken
   * again when it is drawn.
   */
  readonly #tables = new Map<WordTable, TableLayout>();
  /** The pages on which text already gives way to tables. */
  readonly #placed = new Map<WordTable, PageFlow["page"]>();

  constructor(
    private readonly flow: PageFlow,
    private readonly faces: FaceSet,
    private readonly pictures: DocumentPictures,
  ) {}

  async draw(blocks: readonly WordBlock[]): Promise<void> {
    for (const [at, block] of blocks.entries()) {
      if (block.kind === "p") {
        this.#paragraph(block, blocks[at + 1]);
        this.#last = { fmt: block.fmt, page: this.flow.page };
        continue;
      }
      this.#last = null;
      if (block.kind === "page") this.flow.newPage(block.isAlways, block.size);
      else if (block.kind === "table") this.#table(block);
      else await this.#picture(block);
    }
  }

  async #picture({ bytes, w, h, align }: DocumentPicture): Promise<void> {
    const { flow } = this;
    const image = await this.pictures.embed(bytes);
    if (!image) return;
    // Shrinks a picture to the space between the margins but never enlarges it: with a room of
    // 450, one of 900 by 300 gets a scale of 0.5.
    const scale = Math.min(1, flow.room / w, (flow.height - 2 * flow.margin) / h);
    flow.makeRoom(h * scale + PICTURE_GAP);
    flow.y -= h * scale;
    const free = (flow.room - w * scale) * { left: 0, center: 0.5, right: 1 }[align ?? "left"];
    flow.page.picture(image, flow.margin + free, flow.y, w * scale, h * scale);
    flow.y -= PICTURE_GAP;
  }

  #paragraph({ fmt, runs, heading, legacy }: WordParagraph, next: WordBlock | undefined): void {
    const { flow } = this;
    if (legacy && heading > 0) flow.y -= HEADING_GAP;
    const last = this.#last;
    const joins = fmt.contextual && last?.fmt.contextual && last.page === flow.page && last.fmt.style === fmt.style;
    // The last paragraph has already taken its space after. Joining gives that back and leaves out
    // the space before, so 8 after and 12 before make a gap of 0 rather than 20.
    flow.y += joins ? last.fmt.after : -fmt.before;
    const words = splitWords(runs, this.faces).flatMap((word) => brokenWord(word, flow.room));
    const lines = breakLines(words, flow.room).filter((line) => line.length > 0);
    // An empty paragraph still takes the height of one line.
    if (lines.length === 0) lines.push([]);
    if (fmt.keepNext) this.#keepWithNext(lines, fmt, next);
    // A table placed by the page or margin may stand beside this paragraph, so its zone must exist
    // before the words are drawn. One placed by the text has no position until the flow reaches
    // it.
    if (next?.kind === "table" && next.float && next.float.yRel !== "text") this.#giveWay(next);
    if (flow.hasZones && words.length > 0) flow.around(words, fmt);
    else for (const line of lines) flow.line(line, fmt);
    flow.y -= fmt.after;
  }

  #keepWithNext(lines: ReturnType<typeof breakLines>, fmt: WordParagraph["fmt"], next: WordBlock | undefined): void {
    const { flow } = this;
    // Adds the first line of the next paragraph: three lines of 14, 6 after, 4 before and a line
    // of 14 make 66.
    let height = lines.reduce((sum, line) => sum + lineMetrics(line, fmt).height, fmt.after);
    if (next?.kind === "p") {
      const [first] = breakLines(splitWords(next.runs, this.faces), flow.room);
      height += next.fmt.before + lineMetrics(first!, next.fmt).height;
    }
    // What no page can hold stays here, since a new page wouldn't keep it together either.
    if (height <= flow.height - 2 * flow.margin) flow.makeRoom(height);
  }

  #layoutOf(table: WordTable): TableLayout {
    const known = this.#tables.get(table);
    if (known) return known;
    const layout = new TableLayout(table, this.flow, this.faces);
    this.#tables.set(table, layout);
    return layout;
  }

  /** Keeps the place of a table clear on this page, if it will be there. */
  #giveWay(table: WordTable): void {
    const { flow } = this;
    if (!table.float || this.#placed.get(table) === flow.page) return;
    const zone = this.#layoutOf(table).zone(table.float);
    // A zone wholly in the bottom margin or above the page has no text to push aside.
    if (zone.top <= flow.margin || zone.bottom >= flow.height) return;
    flow.addZone(zone);
    this.#placed.set(table, flow.page);
  }

  #table(table: WordTable): void {
    const layout = this.#layoutOf(table);
    const { page } = this.flow;
    // Taken before drawing, which can move the flow to another page. A table that ends on another
    // page leaves no zone, and one that text already gives way to isn't added twice.
    const zone = table.float && layout.zone(table.float);
    layout.draw();
    if (zone && this.flow.page === page && this.#placed.get(table) !== page) this.flow.addZone(zone);
    this.#tables.delete(table);
  }
}
