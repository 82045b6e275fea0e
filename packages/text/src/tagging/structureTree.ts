/*
 * Turns the structure tree of a document into a flat list of blocks, and writes such a list back
 * as a new tree once blocks have been reordered, retyped or made decoration. Reading first walks
 * the stored elements into nodes, then opens grouping elements so that their kids stand in the
 * list themselves, and last interprets the pages to find the text and bounds under each content
 * id. A change names a block by its place in that list, which is built anew before the change is
 * applied. The places therefore hold only while the tree stays as it was when the caller read it.
 */
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectUnion } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pageParts } from "@quorvel/editing/pages/content/rewriting/contentParts";
import { applyCuts } from "@quorvel/editing/pages/content/rewriting/cuts";
import { rewritePage } from "@quorvel/editing/pages/content/rewriting/rewriteContent";
import { textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import {
  type BlockType,
  type ContentRef,
  cleanTagText,
  isContentId,
  type TagBlock,
  TagsError,
} from "./auto-tag/tagBlock";
import { writeStructureTree } from "./auto-tag/writeStructureTree";
import {
  joinedTexts,
  type MarkedStretch,
  type PageItem,
  type ReadingLimits,
  readPageContent,
  type TaggableText,
  visitPageContent,
} from "./pageContent";

/** An element of a structure tree with the content that is its own. */
interface StructureNode {
  readonly type: string;
  readonly dict: PDFDict;
  readonly kids: readonly StructureNode[];
  readonly refs: readonly ContentRef[];
}

/** A block as it is read, with what it shows. */
export interface ReadBlock extends TagBlock {
  /** Of its first piece of content. */
  readonly page: PageIndex;
  /** The beginning of its text. */
  readonly text: string;
  /**
   * In the space of `page`; content of the block on other pages adds nothing to it.
   */
  readonly box: Rect | null;
}

export interface TagChange {
  /** The block's place in the list as it was read. */
  readonly index: number;
  readonly type: BlockType | "Artifact";
  /** For figures. */
  readonly alt?: string;
}

/**
 * Going past this limit or the depth limit throws, while the limits on roles, pages and text only
 * leave out the rest.
 */
const MAX_VISITS = 50_000;
/**
 * The root counts as 0 and its kids as 1, so an element at 65 is too deep.
 */
const MAX_DEPTH = 64;
const MAX_ROLES = 500;
const MAX_TEXT_PAGES = 400;
const MAX_BLOCK_TEXT = 120;
/**
 * Tested before a piece is added, not after: with 199 characters collected, the next piece is
 * still taken whole.
 */
const MAX_CONTENT_TEXT = 200;

/** Elements that only hold others together. */
const GROUPING_TAGS = new Set(["Document", "Part", "Sect", "Div", "Art", "NonStruct", "StructTreeRoot", ""]);
const TABLE_PARTS = new Set(["THead", "TBody", "TFoot"]);
const MAX_TABLE_DEPTH = 3;
/**
 * Block types have three heading levels, so deeper ones fold into H3. What is missing here becomes
 * a paragraph in `blockOf`, apart from lists and tables, which are told before.
 */
const BLOCK_TYPES: ReadonlyMap<string, BlockType> = new Map([
  ...["H", "Title", "H1"].map((tag) => [tag, "H1"] as const),
  ["H2", "H2"],
  ...["H3", "H4", "H5", "H6"].map((tag) => [tag, "H3"] as const),
  ["Figure", "Figure"],
]);

/** The tags of a document as a list in reading order; null for a document that has none. */
export function readStructureTree(document: PDFDocument, withText = true): readonly ReadBlock[] | null {
  const root = readStructureNodes(document);
  if (!root) return null;
  const roles = rolesOf(root.dict);
  const blocks: TagBlock[] = [];
  const walk = (nodes: readonly StructureNode[], depth: number) => {
    for (const node of nodes) {
      if (depth < MAX_DEPTH && GROUPING_TAGS.has(roles(node))) walk(node.kids, depth + 1);
      else blocks.push(blockOf(node, roles));
    }
  };
  walk(root.kids, 0);
  // Without text the set stays empty and no page is interpreted, which is the slow part. The order
  // of the blocks is the same either way.
  const pages = new Set(withText ? blocks.flatMap(({ refs }) => refs.map(({ page }) => page)) : []);
  const contents = markedContentText(document, pages);
  return blocks.map((block) => shownBlock(block, contents));
}

/** The whole tree; null where there is none, or nothing that could be read as one. */
function readStructureNodes(document: PDFDocument): StructureNode | null {
  const { catalog, context } = document;
  if (!dictEntry(catalog, "StructTreeRoot")) return null;
  // Pages are found by the identity of their reference, so `Pg` has to be read unresolved below.
  const pages = new Map(document.getPages().map(({ ref }, index) => [ref, index]));
  const seen = new Set<PDFRef>();
  let visits = 0;

  const visit = (
    stored: PDFObject | undefined,
    depth: number,
    outer: PageIndex | null,
  ): StructureNode | ContentRef | null => {
    if (++visits > MAX_VISITS) throw new TagsError("The structure tree is too large to read.");
    if (stored instanceof PDFRef) {
      // An element reached a second time is dropped. This ends cycles, and keeps content from
      // being listed twice where two parents share a kid.
      if (seen.has(stored)) return null;
      seen.add(stored);
    }
    const value = context.lookup(stored);
    // A bare number is a content id on the page of the nearest element that names one.
    if (value instanceof PDFNumber) return contentRef(outer, value.asNumber());
    if (!(value instanceof PDFDict)) return null;
    // An element without a page, or with one that isn't among the document's pages, takes the page
    // of its parent.
    const own = value.get(PDFName.of("Pg"));
    const page = (own instanceof PDFRef ? pages.get(own) : undefined) ?? outer;
    const type = nameEntry(value, "Type");
    // Refers to a whole object, such as an annotation, and so has no content id to collect.
    if (type === "OBJR") return null;
    if (type === "MCR") return contentRef(page, numberEntry(value, "MCID"), value.get(PDFName.of("Stm")));
    if (depth > MAX_DEPTH) throw new TagsError("The structure tree is nested too deeply to read.");
    const kids: StructureNode[] = [];
    const refs: ContentRef[] = [];
    // Content ids and elements go to separate lists, each in stored order: the kids 0, element, 1
    // give refs 0 and 1 and one kid.
    for (const stored of storedKids(value)) {
      const kid = visit(stored, depth + 1, page);
      if (kid && "mcid" in kid) refs.push(kid);
      else if (kid) kids.push(kid);
    }
    return { type: nameEntry(value, "S") ?? "", dict: value, kids, refs };
  };
  const root = visit(catalog.get(PDFName.of("StructTreeRoot")), 0, null);
  return root && "kids" in root ? root : null;
}

function contentRef(page: PageIndex | null, mcid: number | null, form?: PDFObject): ContentRef | null {
  // Without a page an id says nothing, since ids are only unique within one content stream.
  if (page === null || !isContentId(mcid)) return null;
  return form instanceof PDFRef ? { page, mcid, form } : { page, mcid };
}

/** The kids of an element as they are stored: a list, a single one, or none. */
export function storedKids(element: PDFDict): readonly PDFObject[] {
  const kids = entryOf(element, "K");
  if (kids instanceof PDFArray) return kids.asArray();
  // Handed out as stored, so that a reference stays one and `visit` can recognise an element it
  // has seen.
  return kids ? [element.get(PDFName.of("K"))!] : [];
}

type RoleOf = (node: StructureNode) => string;

/** What a document's own types stand for. */
function rolesOf(root: PDFDict): RoleOf {
  const roles = new Map<string, string>();
  const map = dictEntry(root, "RoleMap");
  for (const key of map?.keys().slice(0, MAX_ROLES) ?? []) {
    const role = map!.lookup(key);
    if (role instanceof PDFName) roles.set(key.decodeText(), role.decodeText());
  }
  // A type without an entry in the map stands for itself.
  return ({ type }) => roles.get(type) ?? type;
}

/**
 * Own content comes first, then that of the kids, depth first. The same ref objects are passed on,
 * not copies, which the table case in `blockOf` relies on.
 */
function allRefs({ refs, kids }: StructureNode): ContentRef[] {
  return [...refs, ...kids.flatMap(allRefs)];
}

function blockOf(node: StructureNode, roles: RoleOf): TagBlock {
  const refs = allRefs(node);
  const role = roles(node);
  if (role === "L") {
    // Kids without a single LI among them say nothing about where items begin, so the whole list
    // becomes one item.
    const hasItems = node.kids.some((kid) => roles(kid) === "LI");
    // A caption or a list within the list is an item, too: without one its content would lose its tag.
    const items = [node.refs, ...node.kids.map(allRefs)].filter((item) => item.length > 0);
    return { type: "L", refs, items: hasItems ? items : [refs] };
  }
  if (role === "Table") {
    const rows = tableRows(node, roles, 0).map(({ kids }) =>
      kids.map((cell) => ({ header: roles(cell) === "TH", refs: allRefs(cell) })),
    );
    // Compares refs by identity, which works because cells and `refs` are both gathered from the
    // same nodes.
    const inRows = new Set(rows.flat().flatMap((cell) => cell.refs));
    // Whatever lies in no cell goes into a row of its own at the top: with refs 1 to 5 and cells
    // holding 2 to 5, the first row is one cell with 1.
    const others = refs.filter((ref) => !inRows.has(ref));
    // Such as a caption.
    return { type: "Table", refs, rows: others.length > 0 ? [[{ header: false, refs: others }], ...rows] : rows };
  }
  const type = BLOCK_TYPES.get(role) ?? "P";
  const alt = textEntry(node.dict, "Alt");
  return { type, refs, ...(alt && { alt: cleanTagText(alt) }) };
}

/**
 * Looks through nested table parts, but not into other elements. Content of rows that are not
 * reached still ends up in the extra row of `blockOf`.
 */
function tableRows({ kids }: StructureNode, roles: RoleOf, depth: number): StructureNode[] {
  return kids.flatMap((kid) => {
    if (roles(kid) === "TR") return [kid];
    return TABLE_PARTS.has(roles(kid)) && depth < MAX_TABLE_DEPTH ? tableRows(kid, roles, depth + 1) : [];
  });
}

interface MarkedContent {
  readonly text: string;
  readonly box: Rect | null;
  /** The name of the layer that shows it, among the properties of the page. */
  readonly layer: string | null;
}

type PageTexts = ReadonlyMap<PageIndex, ReadonlyMap<number, MarkedContent>>;

/** What stands on some pages under each id. */
function markedContentText(document: PDFDocument, pages: Iterable<PageIndex>): PageTexts {
  // Sorted before the cut, so the earliest pages win. Blocks on later ones get an empty text and
  // no box.
  const wanted = [...new Set(pages)].sort((a, b) => a - b).slice(0, MAX_TEXT_PAGES);
  return new Map(wanted.map((page) => [page, markedContentOf(document, page).contents]));
}

/** What stands on a page under each id, as far as the limits let it be read. */
export function markedContentOf(document: PDFDocument, page: PageIndex, limits?: ReadingLimits) {
  const contents = new Map<number, MarkedContent>();
  const lastTexts = new Map<number, TaggableText>();
  const add = (item: PageItem, stretches: readonly MarkedStretch[]) => {
    // A path may be begun inside a sequence and painted after it has closed; it then counts for
    // the id where it began. Items arrive right after their operation, before the end of a text
    // object is known, so `to` is of no use here.
    const { id, layer } = stretches[item.at].id === null ? stretches[item.from] : stretches[item.at];
    // What only clips may be as large as the page.
    if (id === null || (item.kind === "path" && !item.isSeen)) return;
    const { text, box } = contents.get(id) ?? { text: "", box: null };
    const isMore = item.kind === "text" && text.length < MAX_CONTENT_TEXT;
    contents.set(id, {
      text: isMore ? joinedTexts(text, lastTexts.get(id) ?? null, item) : text,
      box: united(box, item.box),
      layer,
    });
    // Kept for each id, because pieces of different ids can alternate on a page and a gap is only
    // meaningful between pieces of the same one.
    if (item.kind === "text") lastTexts.set(id, item);
  };
  const { isPartial } = visitPageContent(document, page, add, limits);
  return { contents, isPartial };
}

/** Round both, or the one that there is. */
export const united = (a: Rect | null, b: Rect | null) => (a && b ? rectUnion(a, b) : (a ?? b));

function shownBlock(block: TagBlock, contents: PageTexts): ReadBlock {
  const page = block.refs[0]?.page ?? 0;
  let text = "";
  let box: Rect | null = null;
  for (const ref of block.refs) {
    // Ids within a form are numbered apart from those of the page, so looking one up here could
    // show the text of something else.
    const content = ref.form ? undefined : contents.get(ref.page)?.get(ref.mcid);
    if (!content) continue;
    const more = content.text.trim();
    if (more && text.length < MAX_BLOCK_TEXT) text = `${text} ${more}`.trimStart();
    // Boxes of different pages share no coordinates and can't be united.
    if (ref.page === page) box = united(box, content.box);
  }
  return { ...block, page, text: text.slice(0, MAX_BLOCK_TEXT), box };
}

/** Gives blocks another order and other types. Blocks that no change names come last. Answers the new list. */
export function retagElements(document: PDFDocument, changes: readonly TagChange[]): readonly TagBlock[] {
  const blocks = readStructureTree(document, false);
  if (!blocks) throw new TagsError("The file is not tagged. Use Auto tag first.");
  const seen = new Set<number>();
  const kept: TagBlock[] = [];
  const artifacts: ContentRef[] = [];
  for (const { index, type, alt } of changes) {
    const block = blocks[index];
    // The first change for a block wins; later ones for it, and places outside the list, are
    // passed over.
    if (!block || seen.has(index)) continue;
    seen.add(index);
    if (type === "Artifact") {
      artifacts.push(...block.refs);
      continue;
    }
    const converted = convertBlock(block, type);
    // A given text replaces the one that the block had; without one, `convertBlock` keeps the old
    // text for figures.
    kept.push(type === "Figure" && alt !== undefined ? { ...converted, alt: cleanTagText(alt) } : converted);
  }
  kept.push(...blocks.filter((_, index) => !seen.has(index)));
  // Has to come before the new tree is written: it throws when a page can't be read whole, and the
  // old tree then still stands.
  markAsArtifacts(document, artifacts);
  writeStructureTree(document, kept);
  return kept;
}

function convertBlock(block: TagBlock, type: BlockType): TagBlock {
  if (type === block.type) return block;
  const { refs, items, rows, alt } = block;
  // Content without items gets one for each ref; as a table, three refs become one row of three
  // cells.
  if (type === "L") return { type, refs, items: items ?? refs.map((ref) => [ref]) };
  if (type === "Table") return { type, refs, rows: rows ?? [refs.map((ref) => ({ header: false, refs: [ref] }))] };
  return type === "Figure" && alt ? { type, refs, alt } : { type, refs };
}

/** Turns content into decoration, which no reader reads out. */
function markAsArtifacts(document: PDFDocument, refs: readonly ContentRef[]): void {
  const parts = pageParts(document);
  // The ids of forms would match unrelated sequences in the content of the page.
  const onPages = refs.filter(({ form }) => !form);
  for (const page of new Set(onPages.map((ref) => ref.page))) {
    const ids = new Set(onPages.filter((ref) => ref.page === page).map(({ mcid }) => mcid));
    const { stretches, isPartial } = readPageContent(document, page);
    // Takes `ownId`, not `id`: nested sequences and the stretches behind them inherit `id`, but
    // only the opening operation itself is to be replaced.
    const openings = stretches.filter(({ ownId }) => ownId !== null && ids.has(ownId));
    // Stretches count through all streams joined by line feeds, while the callback gets one text
    // at a time. If the first text has 100 characters, the second begins at 101, and an opening at
    // 110 lies at 9 within it.
    let offset = 0;
    const result = rewritePage(document, parts[page], (text) => {
      const [first, end] = [offset, offset + text.length];
      offset = end + 1; // the line feed that joins it to the next
      const inText = openings.filter(({ start }) => start >= first && start < end);
      // Replaces the whole opening operation, and its id with it. The EMC that closes the sequence
      // stays, so the nesting is unchanged.
      return applyCuts(
        text,
        inText.map((opening) => ({
          start: opening.start - first,
          end: opening.end - first,
          text: "/Artifact <</Type /Layout>> BDC",
        })),
      );
    });
    if (isPartial || typeof result === "string") {
      throw new TagsError(`The drawing on page ${page + 1} could not be read whole, so nothing was changed.`);
    }
  }
}
