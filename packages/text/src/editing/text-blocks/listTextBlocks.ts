/*
 * Turns the text objects of a page into editable paragraphs and puts them in drawing order with
 * its pictures. Texts with a vertical record are tried as vertical blocks first; the rest are
 * joined with their marks, split by frame, and gathered into lines and then paragraphs, from which
 * textBlock derives style and look. Facts read once for the page are shared by all its paragraphs.
 * Operation numbers, taken from the object ids, tie objects to their content items, records and
 * transparency, so all of these must come from the same reading of the page.
 */
import { BLACK } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rectsEqual, rectUnionAll } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { listPageObjects, openPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import type { PictureObject, TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { itemAt } from "@quorvel/editing/content/objects/page-objects/pageState";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { type ContentItem, FIRST_CLIPPING_MODE, type PlacedText } from "@quorvel/editing/content/stream/interpreter";
import { pageByIndex, pageResources } from "@quorvel/editing/content/stream/pageContents";
import { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { isPartOfScan } from "../../scan/word-edits/scanPictures";
import { blockDirection, hasRightToLeftChars } from "../right-to-left/editDirection";
import { fontsOfPages, parseFontName } from "../textFaces/documentFonts";
import { linkOver, listUriLinks } from "../textWriter/uriLinks";
import type { VerticalRecord } from "../vertical-text/verticalRecord";
import { withMarks } from "./arabicMarks";
import { alignmentOf, areOwnLines, blockFamilyOf, figuresAtRightEdge, isJustified } from "./blockStyle";
import { joinedLines } from "./compounds";
import { InkReader } from "./inks";
import { letterOutlineOf, seenColour, spacingOf, stretchOf } from "./letterLook";
import { type MarkedPlace, markedPlaces } from "./markedPlaces";
import { withListLevels } from "./nestedLists";
import { DecorationFinder, type LineDecorations, pageRules, paintedPaths } from "./rules";
import type { TextBlock } from "./textBlock";
import { type Frame, frameDegrees, framedRuns, rectInFrame } from "./textFrames";
import { lineText, longestRun, type TextBlockLine, textLines } from "./textLines";
import { textParagraphs } from "./textParagraphs";
import { transparentPlaces } from "./transparentPlaces";
import { verticalBlock } from "./verticalBlocks";

/** The paragraphs and pictures of a page, in the order in which they are drawn. */
export function listTextBlocks(document: PDFDocument, index: PageIndex): (TextBlock | PictureObject)[] {
  const opened = openPageObjects(document, index);
  const { objects, items, ops } = opened;
  opened.leave();
  const records = markedPlaces(ops);
  const itemOf = (text: TextObject) => itemAt(items, "text", operationOf(text));
  // Clipping texts go before any grouping, so they can't become part of a paragraph.
  const texts = objects.filter((object) => object.kind === "text" && !clips(itemOf(object))) as TextObject[];
  const pictures = objects
    .filter((object) => object.kind === "image")
    .filter((picture) => !isPartOfScan(itemAt(items, "image", operationOf(picture))?.name));
  // What didn't become a vertical block comes back in `others`, so it is still listed as
  // horizontal text.
  const { blocks: vertical, others } = verticalBlocks(texts, records);
  const page = pageByIndex(document, index);
  const inks = new InkReader(new ResourceScope(document, pageResources(page)));
  const transparent = transparentPlaces(ops, pageResources(page));
  const links = listUriLinks(document, page);
  const families = new Set(fontsOfPages(document, [page]).map(({ family }) => family));
  const blocks = [...vertical, ...horizontalBlocks(others, { items, records, families, inks, transparent })].map(
    (block) => {
      // Links are matched by the bounds of the whole block, which are known only now; until here a
      // horizontal block has null.
      return { ...block, style: { ...block.style, link: linkOver(links, block.bounds) } };
    },
  );
  // Vertical and horizontal blocks were built apart, so sorting is what brings back the drawing
  // order.
  return [...withListLevels(blocks), ...pictures].sort((a, b) => placeOf(a) - placeOf(b));
}

function placeOf(object: TextBlock | PictureObject): number {
  // A block stands where its first run is drawn, even if later runs are drawn after other objects.
  return operationOf("runs" in object ? object.runs[0] : object);
}

/** Such text is no text to edit: what is drawn after it shows only inside its letters. */
function clips(item: PlacedText | null): boolean {
  return item !== null && item.state.render >= FIRST_CLIPPING_MODE;
}

function operationOf({ id }: TextObject | PictureObject): number {
  // An object's id is one character and then its operation number, so "p12" gives 12. A block's id
  // has a "b" before that and doesn't fit here.
  return Number(id.slice(1));
}

function verticalBlocks(texts: readonly TextObject[], records: ReadonlyMap<number, MarkedPlace>) {
  // Keyed by the record object itself: two texts share a group only if they hold the same record,
  // not an equal one.
  const groups = new Map<VerticalRecord, TextObject[]>();
  for (const text of texts) {
    const record = records.get(operationOf(text))?.vertical;
    if (record) groups.set(record, [...(groups.get(record) ?? []), text]);
  }
  const blocks: TextBlock[] = [];
  const taken = new Set<TextObject>();
  for (const [record, runs] of groups) {
    // The record is there for certain, since only texts that have one were put in a group.
    const block = verticalBlock(runs, record, records.get(operationOf(runs[0]))!.layers);
    // Texts of a refused group aren't marked as taken, which leaves them to the horizontal blocks.
    if (!block) continue;
    blocks.push({ ...block, id: `b${runs[0].id}` });
    for (const run of runs) taken.add(run);
  }
  return { blocks, others: texts.filter((text) => !taken.has(text)) };
}

interface PageFacts {
  readonly items: readonly ContentItem[];
  /**
   * This map and `transparent` are keyed by operation number.
   */
  readonly records: ReadonlyMap<number, MarkedPlace>;
  /** The families of the page's own fonts. */
  readonly families: ReadonlySet<string>;
  /**
   * One reader serves the page, so each colour space is converted once by name.
   */
  readonly inks: InkReader;
  readonly transparent: ReadonlyMap<number, readonly string[]>;
}

function horizontalBlocks(texts: readonly TextObject[], facts: PageFacts): TextBlock[] {
  const runs = withMarks(texts, (text) => {
    const item = itemAt(facts.items, "text", operationOf(text))!;
    // For letters that are only outlined, the ink is that of their lines, as a fill colour would
    // not be seen.
    return { glyphs: item.glyphs, ink: facts.inks.inkOf(seenColour(item)) };
  });
  const paths = paintedPaths(facts.items);
  const rules = pageRules(paths);
  return framedRuns(runs).flatMap(({ frame, runs }) => {
    const lines = textLines(runs);
    const largest = lines.reduce((size, line) => Math.max(size, line.size), 0);
    const decorations = new DecorationFinder(paths, frame, largest);
    // Rules count only in a straight frame; turned text is parted into paragraphs without them.
    const ruled = frame.isStraight ? rules.map((rule) => rectInFrame(frame, rule)) : [];
    const paragraphs = textParagraphs(lines, frame, ruled);
    // Only paragraphs of one line can be figures of a column: a longer one has edges of its own to
    // tell its alignment.
    const rightFigures = figuresAtRightEdge(
      paragraphs.flatMap((paragraph) => (paragraph.length === 1 ? paragraph : [])),
    );
    return paragraphs.map((paragraph) => {
      // A single line would otherwise be "left", and a sum in a column would lose its right edge
      // when edited.
      const align = rightFigures.has(paragraph[0]) ? "right" : alignmentOf(paragraph);
      return textBlock(paragraph, align, frame, decorations.of(paragraph), facts);
    });
  });
}

/**
 * Swaps the edges for right-to-left text: a line from 10 to 50 becomes one from -50 to -10. The
 * test for justified lines, which lets the last line end short on the right, then works for lines
 * that end on the left.
 */
const mirrored = (line: TextBlockLine) => ({ ...line, left: -line.inkRight, inkRight: -line.left });

/** As a share of the size. */
const FIRST_INDENT = 0.3;

function textBlock(
  lines: readonly TextBlockLine[],
  usualAlign: TextStyle["align"],
  frame: Frame,
  { underline, strike, rects }: LineDecorations,
  { items, records, families, inks, transparent }: PageFacts,
): TextBlock {
  const [first] = lines;
  const runs = lines.flatMap((line) => line.runs.flatMap(({ objects }) => objects));
  // The longest of the lines' main runs speaks for the whole paragraph: its font, ink, layers and
  // states are used, while the size is that of the first line.
  const { run: main, ink } = longestRun(lines.map((line) => line.main));
  const size = roundTo(first.size, 2);
  const left = Math.min(...lines.map((line) => line.left));
  const texts = lines.map((line) => lineText(line).trim());
  // The first alignment stored with any of the runs wins over the one told from the edges.
  const stored = runs.map((run) => records.get(operationOf(run))?.align).find((align) => align);
  // The mean step between baselines: 100, 88 and 76 give 12. It is rounded to twentieths of the
  // size later, so a step of 12.3 at size 10 gives a line spacing of 1.25. A single line has no
  // step and gets 1.2.
  const step = lines.length > 1 ? (first.baseline - lines[lines.length - 1].baseline) / (lines.length - 1) : 1.2 * size;
  const align = stored ?? usualAlign;
  const { bold, italic } = parseFontName(main.baseFont);
  // Measured from the leftmost line, which also gives the block's origin; it is kept only for
  // left-aligned text and above 0.3 of the size.
  const indent = first.left - left;
  const states = transparent.get(operationOf(main));
  const placed = (text: TextObject) => itemAt(items, "text", operationOf(text))!;
  // Lines that run from right to left end at the left edge.
  const isReversed = blockDirection({ text: texts.join(" ") }) === "rtl";
  // Lines of their own keep their breaks in `text`; others are joined into one flow.
  const hasOwnLines = !hasRightToLeftChars(texts.join()) && areOwnLines(lines, align, frame);
  // Left-to-right text must be left-aligned to count as justified; reversed text is tested
  // whatever its alignment.
  const isSpread = isReversed ? isJustified(lines.map(mirrored)) : align === "left" && isJustified(lines);
  const stretch = stretchOf(placed(main), main.pageSize);
  // Justified text passes no runs, so blanks widened to fill the lines aren't taken for word
  // spacing. Letter spacing is still read from the main run.
  const spacing = spacingOf(placed(main), isSpread ? [] : runs.map(placed));
  const outline = letterOutlineOf(placed(main), main.pageSize, inks);
  return {
    kind: "text",
    id: `b${runs[0].id}`,
    page: main.page,
    runs,
    lines: texts,
    // On a scan each word of the text stands for one of the picture.
    text: first.invisible ? texts.join(" ") : hasOwnLines ? texts.join("\n") : joinedLines(texts),
    bounds: rectUnionAll(runs.map(({ bounds }) => bounds)),
    origin: transformPoint(frame.toPage, { x: left, y: first.baseline }),
    angle: frameDegrees(frame),
    ...(align === "left" && indent > FIRST_INDENT * size && { indent }),
    width: Math.max(size, ...lines.map((line) => line.inkRight - left)),
    style: {
      family: blockFamilyOf(main, families),
      size,
      colour: ink.colour ?? BLACK,
      bold,
      italic,
      underline,
      strike,
      align,
      lineSpacing: roundTo(Math.round(step / size / 0.05) * 0.05, 2),
      link: null,
      ...(isSpread && { justify: true as const }),
    },
    decorations: rects,
    look: {
      ink: ink.operators,
      layers: records.get(operationOf(main))?.layers ?? [],
      baseFont: main.baseFont,
      ...(states && { states }),
      ...(stretch && { stretch }),
      ...(spacing && { spacing }),
      ...(outline && { outline }),
    },
    ...(stored && { alignStored: stored }),
  };
}

const SAME_BOUNDS = 0.05;

/** A text as it stands on the page after that was changed; null when it is gone. */
export function findTextObject(document: PDFDocument, index: PageIndex, run: TextObject): TextObject | null {
  // An id holds an operation number, which a change to the page can shift, so the text and its
  // place are compared instead. If several objects match, the first one listed is taken.
  const isSame = (bounds: Rect) => rectsEqual(bounds, run.bounds, SAME_BOUNDS);
  const found = listPageObjects(document, index).find((object) => {
    return object.kind === "text" && object.text === run.text && isSame(object.bounds);
  });
  return found?.kind === "text" ? found : null;
}
