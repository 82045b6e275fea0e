import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFInvalidObject,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry } from "../../../pages/frame/resolvedValues";
import { contentEntries } from "../../../pages/output/pageDrawing";
import { pageResources } from "../../stream/pageContents";
import { CLEANUP_LIMITS } from "./cleanUpLimits";

const RESOURCE_CATEGORIES = ["Font", "ExtGState", "Pattern", "Shading", "ColorSpace", "Properties"];
const PAGE_TREE_TYPES: readonly string[] = ["/Page", "/Pages", "/Catalog"];
const [PARENT, RESOURCES] = [PDFName.of("Parent"), PDFName.of("Resources")];

/** The objects that a page draws with: those that may be of no use any more once its content has changed. */
export function pageObjectRefs(document: PDFDocument, page: PDFPageLeaf): PDFRef[] {
  const walk = new ObjectWalk(document);
  for (const ref of contentRefs(page)) walk.add(ref);
  walk.addResources(pageResources(page), 0);
  return [...walk.refs];
}

/** The list of a page's content streams, where it is an object of its own, and the streams. */
export function contentRefs(page: PDFPageLeaf): PDFRef[] {
  const stored = [page.get(PDFName.of("Contents")), ...contentEntries(page)];
  return [...new Set(stored.filter((entry) => entry instanceof PDFRef))];
}

class ObjectWalk {
  readonly refs = new Set<PDFRef>();
  #steps = 0;

  constructor(private readonly document: PDFDocument) {}

  /** False for one that is known already, or one too many. */
  add(value: PDFObject | undefined): boolean {
    if (!(value instanceof PDFRef) || this.refs.has(value) || this.refs.size >= CLEANUP_LIMITS.maxRefs) return false;
    this.refs.add(value);
    return true;
  }

  addResources(resources: PDFDict | undefined, depth: number): void {
    if (!resources || depth > CLEANUP_LIMITS.maxDepth) return;
    const stored = resources.get(PDFName.of("XObject"));
    this.add(stored);
    const objects = this.document.context.lookup(stored);
    for (const entry of objects instanceof PDFDict ? objects.values() : []) {
      const stream = this.document.context.lookup(entry);
      if (!(stream instanceof PDFStream) || !this.add(entry)) continue;
      for (const [key, value] of stream.dict.entries()) if (key !== RESOURCES && key !== PARENT) this.#walk(value);
      const own = lookupEntry(stream.dict, "Resources");
      if (own instanceof PDFDict) this.addResources(own, depth + 1);
    }
    for (const category of RESOURCE_CATEGORIES) this.#walk(resources.get(PDFName.of(category)));
  }

  #walk(from: PDFObject | undefined): void {
    const pending = [from];
    while (pending.length > 0 && this.#steps++ < CLEANUP_LIMITS.walkSteps) {
      const value = pending.pop();
      if (value instanceof PDFRef) {
        if (this.add(value)) pending.push(this.document.context.lookup(value));
      } else if (value instanceof PDFArray) for (const item of value.asArray()) pending.push(item);
      else {
        const dict = value instanceof PDFStream ? value.dict : value;
        if (!(dict instanceof PDFDict) || PAGE_TREE_TYPES.includes(String(lookupEntry(dict, "Type")))) continue;
        for (const [key, entry] of dict.entries()) if (key !== PARENT) pending.push(entry);
      }
    }
  }
}

export interface DeletionOptions {
  /** One walk on behalf of many pages, which may take longer. */
  readonly shared?: boolean;
}

/** Deletes those of the objects that the document no longer uses, and gives their number. */
export function deleteUnreachableObjects(
  document: PDFDocument,
  candidates: readonly PDFRef[],
  mustReach: PDFRef | readonly PDFRef[],
  { shared = false }: DeletionOptions = {},
): number {
  const { context } = document;
  if (candidates.length === 0 || (!shared && context.largestObjectNumber > CLEANUP_LIMITS.maxObjectNumber)) return 0;
  const reached = reachedRefs(document, shared ? CLEANUP_LIMITS.sharedReachSteps : CLEANUP_LIMITS.reachSteps);
  const pages = mustReach instanceof PDFRef ? [mustReach] : mustReach;
  if (!reached || pages.some((page) => !reached.has(page))) return 0;
  return [...new Set(candidates)].filter((ref) => !reached.has(ref) && context.delete(ref)).length;
}

/** Null when there is too much to see, or something that can't be read and may refer to anything. */
function reachedRefs({ context }: PDFDocument, maxSteps: number): Set<PDFRef> | null {
  const { Root, Info, Encrypt } = context.trailerInfo;
  const reached = new Set<PDFRef>();
  const pending: PDFObject[] = [Root, Info, Encrypt].filter((root) => root !== undefined);
  let steps = 0;
  for (let value = pending.pop(); value; value = pending.pop()) {
    if (++steps > maxSteps || value instanceof PDFInvalidObject) return null;
    if (value instanceof PDFRef) {
      if (reached.has(value)) continue;
      reached.add(value);
      const object = context.lookup(value);
      if (object) pending.push(object);
    } else if (value instanceof PDFArray) for (const item of value.asArray()) pending.push(item);
    else if (value instanceof PDFDict) for (const item of value.values()) pending.push(item);
    else if (value instanceof PDFStream) for (const item of value.dict.values()) pending.push(item);
  }
  return reached;
}
