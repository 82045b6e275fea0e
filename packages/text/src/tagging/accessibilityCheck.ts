/*
 * Checks a PDF against a fixed list of accessibility rules and gives one row for each. It first
 * gathers what several rules share: the blocks of the structure tree, or the reason there are
 * none, and counts of page content that lies outside tags. Each rule then turns these, or entries
 * of the catalog, into a verdict. Rules about blocks fail when the document isn't tagged, and a
 * count that rests on pages not fully read can't lead to a pass.
 */
import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { titleInInfo } from "./auto-tag/autoTag";
import { TagsError } from "./auto-tag/tagBlock";
import { type MarkedStretch, type PageItem, visitPageContent } from "./pageContent";
import { type ReadBlock, readStructureTree } from "./structureTree";

/** Whether a document keeps one of the rules for people who can't see it. */
export interface AccessibilityRow {
  readonly id: string;
  readonly label: string;
  /** `manual`: only a person can tell. */
  readonly status: "pass" | "fail" | "manual";
  readonly detail: string;
}

/**
 * What a check finds out; accessibilityCheck adds the id and label to make the row.
 */
type Verdict = Pick<AccessibilityRow, "status" | "detail">;

/**
 * Bounds the time spent on long documents. Pages beyond it are named in the detail of the coverage
 * rows.
 */
const MAX_PAGES = 400;
const LANGUAGE_CHARACTERS = 20;

/**
 * Both sentences are built before one is chosen, so each must be able to stand a missing value, as
 * the language does with its optional slice.
 */
const verdict = (passes: boolean, pass: string, fail: string): Verdict =>
  passes ? { status: "pass", detail: pass } : { status: "fail", detail: fail };

export function accessibilityCheck(document: PDFDocument): readonly AccessibilityRow[] {
  const { blocks, problem } = tagsOf(document);
  const content = scanContent(document);
  // An entry of blanks alone becomes empty here and counts as no language.
  const language = textEntry(document.catalog, "Lang")?.trim();
  const rows: readonly (readonly [id: string, label: string, Verdict])[] = [
    ["tagged", "Tagged PDF", verdict(blocks !== null, "The document is tagged.", problem)],
    ["title", "Title", checkTitle(document)],
    [
      "language",
      "Primary language",
      verdict(!!language, `Language: ${language?.slice(0, LANGUAGE_CHARACTERS)}`, "No document language."),
    ],
    [
      "tagged-text",
      "Tagged content covers all text",
      coverage(content, `${content.texts} text runs are not tagged.`, content.texts, "All text"),
    ],
    [
      "tagged-content",
      "No content outside tags",
      coverage(
        content,
        `${content.graphics} graphics are neither tagged nor artifacts.`,
        content.graphics,
        "All content",
      ),
    ],
    [
      "encoding",
      "Character encoding",
      verdict(
        content.unknown === 0,
        "Every character maps to Unicode.",
        `${content.unknown} text runs have characters with no Unicode value.`,
      ),
    ],
    ["figures-alt", "Figures alternate text", ofBlocks(blocks, checkFigures)],
    ["table-headers", "Tables have headers", ofBlocks(blocks, checkTables)],
    ["headings", "Appropriate nesting", ofBlocks(blocks, checkHeadings)],
    [
      "reading-order",
      "Logical reading order",
      blocks && content.hasIds
        ? { status: "manual", detail: "Check the order in Reading order." }
        : { status: "fail", detail: "No reading order: the content is not tagged." },
    ],
  ];
  return rows.map(([id, label, result]) => ({ id, label, ...result }));
}

/**
 * A missing dictionary or a missing key counts as false.
 */
function isTrue(document: PDFDocument, holder: string, key: string): boolean {
  const dict = dictEntry(document.catalog, holder);
  return dict !== null && entryOf(dict, key)?.toString() === "true";
}

interface Tags {
  /** Null for a document that isn't tagged. */
  readonly blocks: readonly ReadBlock[] | null;
  /** Why it isn't. */
  readonly problem: string;
}

function tagsOf(document: PDFDocument): Tags {
  const problem = "The document has no tags.";
  try {
    // The tree is read only if the catalog says that the document is marked. A tree without blocks
    // counts as no tags, so the checks on blocks never get an empty list.
    const blocks = isTrue(document, "MarkInfo", "Marked") ? readStructureTree(document, false) : null;
    return { blocks: blocks?.length ? blocks : null, problem };
  } catch (error) {
    // Tags that can't be read become a failed row with their own message; other errors end the
    // whole check.
    if (!(error instanceof TagsError)) throw error;
    return { blocks: null, problem: error.message };
  }
}

/**
 * Having a title isn't enough: the document must also ask for it to be shown in place of the file
 * name.
 */
function checkTitle(document: PDFDocument): Verdict {
  if (!titleInInfo(document)) return { status: "fail", detail: "The document has no title." };
  const isShown = isTrue(document, "ViewerPreferences", "DisplayDocTitle");
  return verdict(isShown, "The title is set and shown.", "The title is set but the window shows the file name.");
}

/** What the pages draw that no tag speaks of. */
interface ContentFaults {
  /**
   * Both count only what lies outside tags and artifacts, while unknown counts texts whether they
   * are tagged or not.
   */
  texts: number;
  graphics: number;
  /** Texts with characters that stand for nothing. */
  unknown: number;
  hasIds: boolean;
  /** What was not read, as a sentence; empty when all was. */
  unread: string;
}

function scanContent(document: PDFDocument): ContentFaults {
  const faults: ContentFaults = { texts: 0, graphics: 0, unknown: 0, hasIds: false, unread: "" };
  const add = (item: PageItem, stretches: readonly MarkedStretch[]) => {
    // An item names two stretches by their index, and it is enough that one of them is an artifact
    // or has an id. Blank texts and paths that can't be seen are not counted below, as they give a
    // reader nothing to miss.
    const isCovered = [item.from, item.at].some((place) => stretches[place].isArtifact || stretches[place].id !== null);
    if (item.kind === "text") {
      if (item.hasUnknown) faults.unknown++;
      if (!isCovered && item.text.trim()) faults.texts++;
    } else if (!isCovered && (item.kind !== "path" || item.isSeen)) faults.graphics++;
  };
  const pages = document.getPageCount();
  for (let page = 0; page < Math.min(pages, MAX_PAGES); page++) {
    const { stretches, isPartial } = visitPageContent(document, page, add);
    // One stretch with an id of its own on one page is enough for the whole document. Without it
    // the reading order fails even if there is a tree.
    faults.hasIds ||= stretches.some(({ ownId }) => ownId !== null);
    if (isPartial) faults.unread = " Not all pages could be read whole.";
  }
  // There is room for one note, so this one replaces a note on pages read in part.
  if (pages > MAX_PAGES) faults.unread = ` Only the first ${MAX_PAGES} pages were read.`;
  return faults;
}

/**
 * Faults that were found stand whatever was left unread. With none found, unread content makes the
 * result manual, since it may still hold some.
 */
function coverage({ unread }: ContentFaults, fault: string, count: number, all: string): Verdict {
  if (count > 0) return { status: "fail", detail: fault + unread };
  return { status: unread ? "manual" : "pass", detail: `${all} is tagged or marked as an artifact.${unread}` };
}

function ofBlocks(blocks: readonly ReadBlock[] | null, check: (blocks: readonly ReadBlock[]) => Verdict): Verdict {
  return blocks ? check(blocks) : { status: "fail", detail: "Not tagged." };
}

/**
 * Alternate text of blanks alone counts as missing. A document without figures passes.
 */
function checkFigures(blocks: readonly ReadBlock[]): Verdict {
  const figures = blocks.filter(({ type }) => type === "Figure");
  const missing = figures.filter(({ alt }) => !alt?.trim()).length;
  const all = figures.length;
  return verdict(missing === 0, `${all} figures, all with alt text.`, `${missing} of ${all} figures have no alt text.`);
}

function checkTables(blocks: readonly ReadBlock[]): Verdict {
  const tables = blocks.filter(({ type }) => type === "Table");
  // One header cell anywhere in the table will do. A table without rows has none and so counts as
  // missing.
  const missing = tables.filter(({ rows = [] }) => !rows.flat().some(({ header }) => header)).length;
  const all = tables.length;
  return verdict(
    missing === 0,
    `${all} tables, all with header cells.`,
    `${missing} of ${all} tables have no header cells.`,
  );
}

/**
 * Counts steps down of more than one level; going back up by several is fine. H1, H3, H2, H3 gives
 * one skip, at the first H3. Because the level starts at 0, a document that opens with H2 has a
 * skip too.
 */
function checkHeadings(blocks: readonly ReadBlock[]): Verdict {
  let skips = 0;
  let last = 0;
  for (const { type } of blocks) {
    // Gives 1 to 3 for these headings and 0 for other types, which leave the last level as it was.
    const level = ["H1", "H2", "H3"].indexOf(type) + 1;
    if (level === 0) continue;
    if (level > last + 1) skips++;
    last = level;
  }
  const skipping = skips === 1 ? "1 heading skips" : `${skips} headings skip`;
  return verdict(skips === 0, "Headings are nested in order.", `${skipping} a level.`);
}
