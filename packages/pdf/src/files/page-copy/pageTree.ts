import { isDictValue, isRefValue, type PdfDict, type PdfRef, type PdfValue } from "../../objects/syntax/pdfValue";
import { PAGE_COPY_LIMITS } from "./pageCopyLimits";
import { type PageCopySource, resolveValue } from "./pageCopySource";

const INHERITED_KEYS = ["MediaBox", "CropBox", "Resources", "Rotate"];

export interface PageLeaf {
  readonly num: number;
  readonly gen: number;
  readonly dict: PdfDict;
  /** What the nodes above give the page, the nearest before the others; its own entries aren't in here. */
  readonly inherited: ReadonlyMap<string, PdfValue>;
}

export interface PageTree {
  /** In document order. */
  readonly leaves: PageLeaf[];
  /** The number of every node, pages included. */
  readonly tree: Set<number>;
}

/** Lists the pages below the root node. Throws for a tree that is too large or has a node that is none. */
export async function pageTreeLeaves(source: PageCopySource, root: PdfRef): Promise<PageTree> {
  const { maxPages, maxDepth } = PAGE_COPY_LIMITS;
  const leaves: PageLeaf[] = [];
  const tree = new Set<number>();

  const visit = async ({ num, gen }: PdfRef, inherited: ReadonlyMap<string, PdfValue>, level: number) => {
    if (tree.has(num)) return;
    tree.add(num);
    if (tree.size > 2 * maxPages || level > maxDepth) throw new Error("page tree over its bounds");
    const node = await source.get(num);
    if (!isDictValue(node?.value) || node.stream) throw new Error("not a page node");
    const dict = node.value;
    const kids = await resolveValue(source, dict.entries.get("Kids"));
    if (!Array.isArray(kids)) {
      leaves.push({ num, gen, dict, inherited });
      if (leaves.length > maxPages) throw new Error("page tree over its bounds");
      return;
    }
    const own = INHERITED_KEYS.flatMap((key): [string, PdfValue][] => {
      const value = dict.entries.get(key);
      return value === undefined ? [] : [[key, value]];
    });
    const passedOn = new Map([...inherited, ...own]);
    for (const kid of kids) if (isRefValue(kid)) await visit(kid, passedOn, level + 1);
  };
  await visit(root, new Map(), 1);
  return { leaves, tree };
}
