/*
 * Walks the number tree under the catalog's `PageLabels` entry breadth first and turns its number
 * and dictionary pairs into label ranges. Limits on nodes, depth, kids and ranges bound the walk,
 * so a broken tree or one that loops back on itself still ends. The ranges are gathered in walking
 * order and sorted by their start at the end.
 */
import type { LabelRange } from "@quorvel/editing/pages/sequence/labelTexts";
import { numberingOf } from "@quorvel/editing/pages/sequence/pageLabels";
import { loadPdfAsIs, PDFArray, PDFDict, PDFName, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";

const LIMITS = { nodes: 512, ranges: 4096, depth: 8, kids: 256, queue: 2048, prefix: 64 } as const;

/** The page labels of a file, of which only some pages may be there; none when they can't be read. */
export async function readPageLabelRanges(bytes: Uint8Array): Promise<LabelRange[]> {
  try {
    const { catalog } = await loadPdfAsIs(bytes);
    const root = catalog.lookup(PDFName.of("PageLabels"));
    return root instanceof PDFDict ? rangesUnder(root).sort((a, b) => a.start - b.start) : [];
  } catch {
    return [];
  }
}

function rangesUnder(root: PDFDict): LabelRange[] {
  const ranges: LabelRange[] = [];
  const queue = [{ node: root, depth: 0 }];
  // Filled when a node is queued, not when it is read, so a kid that is listed twice, or leads
  // back to its parent, enters the queue once.
  const seen = new Set([root]);
  for (let at = 0; at < Math.min(queue.length, LIMITS.nodes) && ranges.length < LIMITS.ranges; at++) {
    const { node, depth } = queue[at];
    ranges.push(...rangesIn(node).slice(0, LIMITS.ranges - ranges.length));
    // Nodes at depths 0 to 7 are read; the kids of those at depth 7 are not.
    if (depth + 1 >= LIMITS.depth) continue;
    for (const kid of itemsOf(node, "Kids", LIMITS.kids)) {
      if (!(kid instanceof PDFDict) || seen.has(kid) || queue.length >= LIMITS.queue) continue;
      seen.add(kid);
      queue.push({ node: kid, depth: depth + 1 });
    }
  }
  return ranges;
}

function rangesIn(node: PDFDict): LabelRange[] {
  const pairs = itemsOf(node, "Nums", 2 * LIMITS.ranges);
  return pairs.flatMap((start, index): LabelRange[] => {
    const label = pairs[index + 1];
    // Numbers and labels alternate: in [0 A 2 B], index 0 pairs 0 with A and index 2 pairs 2 with
    // B. A last number without a label finds undefined and is dropped.
    if (index % 2 === 1 || !(start instanceof PDFNumber) || !(label instanceof PDFDict)) return [];
    const numbering = numberingOf(label);
    const first = Math.floor(start.asNumber());
    return first < 0 ? [] : [{ start: first, ...numbering, prefix: numbering.prefix.slice(0, LIMITS.prefix) }];
  });
}

function itemsOf(node: PDFDict, key: string, limit: number) {
  const list = node.lookup(PDFName.of(key));
  if (!(list instanceof PDFArray)) return [];
  return Array.from({ length: Math.min(list.size(), limit) }, (_, index) => list.lookup(index));
}
