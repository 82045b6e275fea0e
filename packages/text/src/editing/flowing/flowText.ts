/** Changes letters of a paragraph in their place. Whatever needn't move stays as another program has set it. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { rectFromCoords, rectsEqual, rectUnionAll, transformRect } from "@quorvel/core/geometry/rect";
import { dropMarkTexts } from "@quorvel/editing/content/objects/object-edits/editPageContent";
import { BehindFrames, outgrownFrames } from "@quorvel/editing/content/objects/object-edits/frames";
import { type Replacements, withReplacements } from "@quorvel/editing/content/objects/object-edits/objectEdit";
import { editPath } from "@quorvel/editing/content/objects/object-edits/pathEdits";
import {
  type PageState,
  readPageToLeave,
  takePageState,
  writePageState,
} from "@quorvel/editing/content/objects/page-objects/pageState";
import type { PlacedPath, PlacedText } from "@quorvel/editing/content/stream/interpreter";
import { checkContentIsWhole, editablePageResources } from "@quorvel/editing/content/stream/pageContents";
import { pageInfoAt } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { PageFonts } from "../paragraphs/pageFonts";
import { hasRightToLeftChars } from "../right-to-left/editDirection";
import { paintedPaths } from "../text-blocks/rules";
import { type BlockEdit, blockWrapWidth, type TextBlock } from "../text-blocks/textBlock";
import { rectInFrame } from "../text-blocks/textFrames";
import { standardCanShow } from "../textFaces/chooseFace";
import { parseFontName } from "../textFaces/documentFonts";
import { writableText } from "../textFaces/writableText";
import { replaceLinks } from "../textWriter/uriLinks";
import { type FlowedLine, flowLines } from "./flowLines";
import { isBlank, type LetterSource, type ParagraphLetters, paragraphLetters, shownLetters } from "./paragraphLetters";
import { type OtherFace, typedPassages } from "./typedText";
import { showLetters, showLettersFromLineStart, type WrittenLetter } from "./writeLetters";

/** A paragraph with another text. Nothing is written yet. */
export interface FlowedText {
  /**
   * The paragraph as it was before the edit; `writeFlowed` still needs its old bounds and its
   * link.
   */
  readonly block: TextBlock;
  readonly lines: number;
  readonly bounds: Rect;
  /** The standard font that took the place of the text's own; null when none had to. */
  readonly face: string | null;
  /**
   * Its sources point at operations by index, so the page has to stay as it was read until
   * `writeFlowed` has run.
   */
  readonly read: ParagraphLetters;
  /**
   * A source that is left with no letters keeps its entry here, with an empty list, so that its
   * old letters get taken off the page.
   */
  readonly letters: LettersBySource;
  readonly rules: readonly MovedRule[];
}

/** What letters may be off by and still stand where they were, as a share of their size. */
const SAME_PLACE = 1e-4;
/**
 * Unlike `SAME_PLACE` this is no share of the size: it is the slack in matching the box of a
 * decoration with that of a painted path.
 */
const SAME_RULE = 0.01;

/** Null for edits that write a text anew as a whole, as a new width or style does. */
export function flowedEdit(document: PDFDocument, block: TextBlock, edit: BlockEdit): FlowedText | null {
  const { text, width, style } = edit;
  // An empty style object counts as no change of style.
  const isOnlyText = text !== undefined && width === undefined && Object.keys(style ?? {}).length === 0;
  if (!isOnlyText || text === block.text) return null;
  const { state, leave } = readPageToLeave(document, block.page);
  leave();
  return flowText(state, block, text);
}

/** Null where the text has to be written anew as a whole. */
export function flowText(state: PageState, block: TextBlock, text: string): FlowedText | null {
  const read = hasRightToLeftChars(text) ? null : paragraphLetters(state, block);
  const indent = /^ */.exec(block.text)![0];
  // Only the trimmed text is compared further down, so a changed indent would go unnoticed there.
  // Going from two leading spaces to one therefore ends here with null.
  if (!read || text.trim() === "" || /^ */.exec(text)![0] !== indent) return null;
  const faces = new OtherFaces(state.scope.document, block);
  const hasOwnLines = blockWrapWidth(block) === null;
  // How the end of a line reads in the block's text: a paragraph that wraps has a blank there, one
  // without a wrap width has a line break.
  const lineEnd = hasOwnLines ? "\n" : " ";
  const passages = typedPassages(read.lines, text.trim(), { lineEnd, otherFace: faces.find });
  if (!passages) return null;
  const { size, align, justify, lineSpacing } = block.style;
  // Baselines fall from line to line, and the leading is their mean distance: three lines from 700
  // down to 676 give 24 / 2 = 12. A single line has no distance to measure, so size 10 with a
  // spacing of 1.2 gives 12, and a spacing below 1 counts as 1.
  const steps = read.lines.length - 1;
  const height = read.lines[0].baseline - read.lines[steps].baseline;
  const lines = flowLines(passages, {
    lines: read.lines,
    size,
    align,
    isSpread: justify === true,
    hasOwnLines,
    leading: steps > 0 ? height / steps : size * Math.max(1, lineSpacing),
  });
  const rules = movedRules(state, block, read, lines);
  if (!rules) return null;
  const letters = writtenLetters(read, lines);
  // `faces.standard` has its value only because `typedPassages` has already asked `faces.find` for
  // whatever faces it needed.
  return { block, lines: lines.length, bounds: boundsOf(read, letters), face: faces.standard, read, letters, rules };
}

/** Writes texts of one page that were laid out on it as it is. */
export function writeFlowed(document: PDFDocument, texts: readonly FlowedText[]): void {
  // The page is taken from the first text, so there must be one, and the others have to be of the
  // same page.
  if (texts.length === 0) return;
  const state = takePageState(document, texts[0].block.page);
  const { page, ops } = state;
  checkContentIsWhole(page);
  // Text and rules both put their replacements in here by the index of their operation; the
  // operations themselves are replaced in one go at the end.
  const edits: Replacements = new Map();
  const behind = new BehindFrames(ops, edits);
  // Holds one `PageFonts` at most, made when a drawing first asks for it and shared by all texts.
  // If none asks, the resources of the page aren't made editable and no faces are written.
  const made: PageFonts[] = [];
  const fonts = () => {
    if (made.length === 0) made.push(new PageFonts(document, editablePageResources(page)));
    return made[0];
  };
  const { cropBox: sheet } = pageInfoAt(page, texts[0].block.page);
  // Sources whose letters are all still in place drop out here, and their operations stay
  // untouched.
  const changes = texts.map(({ read, letters }) => ({
    read,
    changed: [...letters].filter(([source, written]) => isChanged(read, source, written)),
  }));
  const places = changes.flatMap(({ read, changed }) => {
    // A source with nothing but blanks, or with nothing left, has no box to compare with a frame.
    const seen = changed.filter(([, written]) => written.some(({ letter }) => !isBlank(letter)));
    return seen.map(([source, written]): [PlacedText, Rect] => {
      return [source.item, boundsOf(read, new Map([[source, written]]))];
    });
  });
  // Many programs cut each text off at its own box.
  const outgrown = outgrownFrames(state, new Map(places), sheet);
  const retyped = new Set<number>();
  for (const { read, changed } of changes) {
    const drawing = { ops, frame: read.frame, fonts };
    for (const [source, written] of changed) {
      const { item } = source;
      const frame = outgrown.get(item);
      if (frame || isRetyped(read, source, written)) retyped.add(item.index);
      // Where the letters outgrow their frame, the operation shows nothing in its old place, and
      // the same letters are drawn again by way of `behind`, outside that frame.
      edits.set(item.index, showLetters(source, frame ? [] : written, drawing));
      if (!frame) continue;
      const shows = showLettersFromLineStart(source, written, drawing);
      behind.draw(item, { frame, change: IDENTITY_MATRIX, shows });
    }
  }
  // It would be the old text. What only moved keeps its own: it tells the letters of a ligature.
  dropMarkTexts(state, edits, (index) => retyped.has(index));
  for (const { path, change } of texts.flatMap(({ rules }) => rules)) {
    editPath(state, path.index, { kind: "change", change }, edits);
  }
  writePageState(state, withReplacements(ops, edits));
  for (const used of made) used.writeFaces();
  // The old box is cleared before the new one gets its link. The two may overlap, and clearing
  // last could take the new link away again.
  for (const { block, bounds } of texts) {
    if (block.style.link === null) continue;
    replaceLinks(document, page, block.bounds, null);
    replaceLinks(document, page, bounds, block.style.link);
  }
}

/** Faces for what the fonts of a text lack. */
class OtherFaces {
  /** The standard font that took the place of the text's own. */
  standard: string | null = null;
  /**
   * Keyed by font and text, since one character may need different faces in different fonts.
   * Failures aren't kept and are looked up again.
   */
  readonly #found = new Map<string, NonNullable<ReturnType<OtherFace>>>();

  constructor(
    private readonly document: PDFDocument,
    private readonly block: TextBlock,
  ) {}

  /**
   * An arrow function, because `flowText` hands it on without its object. Bold and italic come
   * from the name of the replaced letters' own font, not from the style of the block, so a bold
   * word in a plain paragraph gets a bold face.
   */
  readonly find: OtherFace = (text, { baseFont }) => {
    const key = `${baseFont} ${text}`;
    const known = this.#found.get(key);
    if (known) return known;
    const { bold, italic } = parseFontName(baseFont);
    const found = writableText(this.document, { ...this.block.style, bold, italic, baseFont }, text);
    // Null makes `typedPassages` give up, and with it `flowText`, so the text is written anew as a
    // whole.
    if (found.use.kind === "standard" && !standardCanShow(found.use.face, found.text)) return null;
    if (found.substituted && found.use.kind === "standard") this.standard = found.use.face;
    this.#found.set(key, found);
    return found;
  };
}

type LettersBySource = ReadonlyMap<LetterSource, readonly WrittenLetter[]>;

/**
 * Sorts the flowed letters by the operation that draws them, in reading order. Each source that
 * draws something seen starts with an empty list, so one whose letters were all deleted isn't
 * forgotten. The rise is measured from the line the source stood on: a letter from baseline 688
 * that now stands at 700 has a rise of 12.
 */
function writtenLetters({ lines }: ParagraphLetters, flowed: readonly FlowedLine[]): LettersBySource {
  const sources = lines.flatMap((line) => shownLetters(line).map(({ source }) => source));
  const written = new Map<LetterSource, WrittenLetter[]>(sources.map((source) => [source, []]));
  for (const { letters, baseline } of flowed) {
    for (const { letter, left } of letters) {
      written.get(letter.source)?.push({ letter, left, rise: baseline - lines[letter.source.line].baseline });
    }
  }
  return written;
}

/**
 * `isRetyped` has to be asked first: once it says no, the written letters are exactly those that
 * were read, and `place` can't be null. Typed letters have none.
 */
function isChanged(read: ParagraphLetters, source: LetterSource, written: readonly WrittenLetter[]): boolean {
  const room = SAME_PLACE * source.size;
  return (
    isRetyped(read, source, written) ||
    written.some(({ letter, left, rise }) => Math.abs(left - letter.place!.left) > room || Math.abs(rise) > room)
  );
}

/** Whether a source no longer draws just its own letters. */
function isRetyped({ lines }: ParagraphLetters, source: LetterSource, written: readonly WrittenLetter[]): boolean {
  // Letters are compared as objects and in order, so a typed letter counts as new even if it has
  // the same text. The hyphen at the end of a line belongs to the source's own letters too.
  const own = shownLetters(lines[source.line]).filter((letter) => letter.source === source);
  return own.length !== written.length || written.some(({ letter }, index) => letter !== own[index]);
}

/**
 * Blanks don't widen the box. With no other letters there would be nothing to unite, so callers
 * pass at least one that is seen.
 */
function boundsOf({ frame }: ParagraphLetters, letters: LettersBySource): Rect {
  const boxes = [...letters].flatMap(([{ bottom, top }, written]) =>
    written
      .filter(({ letter }) => !isBlank(letter))
      .map(({ letter, left, rise }) => rectFromCoords(left, bottom + rise, left + letter.width, top + rise)),
  );
  return transformRect(frame.toPage, rectUnionAll(boxes));
}

interface MovedRule {
  readonly path: PlacedPath;
  /** On the page. */
  readonly change: readonly [number, number, number, number, number, number];
}

/** The lines under and through a text follow it. Null where they would have to become more, or fewer. */
function movedRules(
  { items }: PageState,
  { decorations, style: { size } }: TextBlock,
  { frame, lines }: ParagraphLetters,
  flowed: readonly FlowedLine[],
): MovedRule[] | null {
  // An empty list means that nothing has to move; null would send the whole text to be written
  // anew.
  if (decorations.length === 0) return [];
  if (flowed.length !== lines.length) return null;
  const moved: MovedRule[] = [];
  for (const path of paintedPaths(items)) {
    // Paths of the page that aren't decorations of this block stay as they are.
    if (!decorations.some((decoration) => rectsEqual(decoration, path.bounds, SAME_RULE))) continue;
    const rule = rectInFrame(frame, path.bounds);
    const middle = (rule.y1 + rule.y2) / 2;
    // A rule belongs to the line whose baseline is less than half the size away: at size 12, both
    // one 2 below and one 4 above. Without such a line the index is -1, `line` is undefined and
    // the result is null.
    const index = lines.findIndex(({ baseline }) => Math.abs(middle - baseline) < size / 2);
    const [line, now] = [lines[index], flowed[index]];
    const end = now?.letters.findLast(({ letter }) => !isBlank(letter));
    if (!line || !end) return null;
    const [left, right] = [now.letters[0].left, end.left + end.letter.width];
    // Comes before the check of the frame, so a slanted text is refused only when one of its rules
    // really has to move.
    if (Math.abs(left - line.left) < SAME_PLACE * size && Math.abs(right - line.right) < SAME_PLACE * size) continue;
    // Stretches the rule from the old extent of the line to the new one. From 100–200 to 100–250,
    // `wide` is 1.5 and `shift` is 100 - 150 = -50, so 100 stays at 100 and 200 goes to 250.
    const wide = (right - left) / (line.right - line.left);
    const [cos, sin] = [frame.toPage[0], frame.toPage[1]];
    if (!frame.isStraight) return null;
    // Along the text only; the frame is turned by quarters.
    const shift = left - line.left * wide;
    // Text along the page's x axis scales x, upright text scales y, and the thickness is kept. The
    // sign of `cos` or `sin` turns the shift around for text that runs the opposite way.
    const change = cos !== 0 ? ([wide, 0, 0, 1, shift * cos, 0] as const) : ([1, 0, 0, wide, 0, shift * sin] as const);
    moved.push({ path, change });
  }
  return moved;
}
