import type { PdfObjects } from "./reader/pdfObjects";
import type { PdfDict } from "./syntax/pdfValue";

const MAX_TREE_LEVELS = 32;

/** The resources of a page or, where it has none, of the nearest node above it in the page tree. */
export function inheritedResources(objects: Pick<PdfObjects, "dict">, page: PdfDict): PdfDict | undefined {
  let node: PdfDict | undefined = page;
  for (let level = 0; node && level < MAX_TREE_LEVELS; level++) {
    const resources = objects.dict(node.entries.get("Resources"));
    if (resources) return resources;
    node = objects.dict(node.entries.get("Parent"));
  }
  return undefined;
}
