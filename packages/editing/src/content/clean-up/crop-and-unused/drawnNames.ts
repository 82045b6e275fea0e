import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFPageLeaf,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resolvedItems, resourceKey } from "../../../pages/frame/resolvedValues";
import { type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { editablePageResources, pageContentBytes, pageResources } from "../../stream/pageContents";
import { CLEANUP_LIMITS } from "./cleanUpLimits";

/** The names of pictures and forms that content draws. */
export function drawnNames(ops: readonly ContentOp[]): string[] {
  return ops.flatMap(({ op, args }) => (op === "Do" && isNameOperand(args[0]) ? [args[0].name] : []));
}

/** Takes those of the names out of a page's resources that nothing draws any more, and gives their number. */
export function pruneXObjectNames(
  document: PDFDocument,
  page: PDFPageLeaf,
  candidates: readonly string[],
  ops: readonly ContentOp[] = parseContentStream(pageContentBytes(page)),
): number {
  const objects = lookupEntry(pageResources(page), "XObject");
  if (!(objects instanceof PDFDict) || candidates.length === 0) return 0;
  const drawn = reachedNames(objects, drawnNames(ops));
  const users = otherUsers(document, page);
  if (!drawn || !users) return 0;
  const unused = [...new Set(candidates)].filter((name) => {
    const object = objects.lookup(resourceKey(name));
    return object instanceof PDFStream && !drawn.has(name) && !users.some((user) => uses(user, objects, name, object));
  });
  if (unused.length === 0) return 0;
  const own = lookupEntry(editablePageResources(page), "XObject") as PDFDict;
  for (const name of unused) own.delete(resourceKey(name));
  return unused.length;
}

/** The same for a form that nothing else draws, whose resources others may use. */
export function pruneNamesOfForm(form: PDFStream): void {
  const resources = lookupEntry(form.dict, "Resources");
  const objects = resources instanceof PDFDict ? lookupEntry(resources, "XObject") : undefined;
  if (!(resources instanceof PDFDict) || !(objects instanceof PDFDict)) return;
  const names = namesDrawnBy(form);
  const drawn = names && reachedNames(objects, names);
  if (!drawn) return;
  const kept = new Set([...drawn].map(resourceKey));
  const own = objects.clone();
  for (const key of objects.keys()) if (!kept.has(key)) own.delete(key);
  const ownResources = resources.clone();
  ownResources.set(PDFName.of("XObject"), own);
  form.dict.set(PDFName.of("Resources"), ownResources);
}

/** The names with those that they lead to through forms without resources of their own. Null when there are too many. */
function reachedNames(objects: PDFDict, names: readonly string[]): Set<string> | null {
  const reached = new Set<string>();
  const opened = new Set<PDFStream>();
  let level = names;
  for (let depth = 0; level.length > 0; depth++) {
    const next: string[] = [];
    for (const name of level) {
      if (reached.has(name)) continue;
      reached.add(name);
      const form = objects.lookup(resourceKey(name));
      if (!(form instanceof PDFStream) || !sharesResources(form) || opened.has(form)) continue;
      opened.add(form);
      const drawn = depth < CLEANUP_LIMITS.maxDepth && opened.size <= CLEANUP_LIMITS.maxForms && namesDrawnBy(form);
      if (!drawn) return null;
      next.push(...drawn);
    }
    level = next;
  }
  return reached;
}

function sharesResources({ dict }: PDFStream): boolean {
  return lookupEntry(dict, "Subtype") === PDFName.of("Form") && !(lookupEntry(dict, "Resources") instanceof PDFDict);
}

/** Null for content that is too large, or that can't be read. */
function namesDrawnBy(stream: PDFStream): string[] | null {
  const bytes = readStreamBytes(stream, CLEANUP_LIMITS.maxFormBytes);
  return bytes && drawnNames(parseContentStream(bytes));
}

/** What else may draw with a page's resources: how its annotations look, and its patterns. Null for too many. */
function otherUsers(document: PDFDocument, page: PDFPageLeaf): PDFStream[] | null {
  const annotations = resolvedItems(document, page.get(PDFName.of("Annots")));
  if (annotations.length > CLEANUP_LIMITS.maxUsers) return null;
  const looks = annotations.flatMap((annotation) =>
    annotation instanceof PDFDict ? appearanceStreams(annotation) : [],
  );
  const patterns = lookupEntry(pageResources(page), "Pattern");
  const users = [...looks, ...(patterns instanceof PDFDict ? streamsIn(patterns) : [])];
  return users.length > CLEANUP_LIMITS.maxUsers ? null : users;
}

/** The streams that an annotation may be drawn with, in all its states. */
function appearanceStreams(annotation: PDFDict): PDFStream[] {
  const looks = lookupEntry(annotation, "AP");
  if (!(looks instanceof PDFDict)) return [];
  return ["N", "D", "R"].flatMap((key) => {
    const look = lookupEntry(looks, key);
    if (look instanceof PDFStream) return [look];
    return look instanceof PDFDict ? streamsIn(look) : [];
  });
}

function streamsIn(dict: PDFDict): PDFStream[] {
  return dict.keys().flatMap((key) => {
    const value = dict.lookup(key);
    return value instanceof PDFStream ? [value] : [];
  });
}

function uses(user: PDFStream, objects: PDFDict, name: string, object: PDFStream): boolean {
  if (user === object) return true;
  const own = lookupEntry(user.dict, "Resources");
  if (own instanceof PDFDict) {
    const named = lookupEntry(own, "XObject");
    return named instanceof PDFDict && streamsIn(named).includes(object);
  }
  const drawn = namesDrawnBy(user);
  const reached = drawn && reachedNames(objects, drawn);
  return !reached || reached.has(name);
}

/** Whether the looks of a page's annotations may draw with the resources of the page. */
export function annotationsShareResources(document: PDFDocument, page: PDFPageLeaf): boolean {
  const stored = page.lookup(PDFName.of("Annots"));
  if (stored === undefined) return false;
  if (!(stored instanceof PDFArray) || stored.size() > CLEANUP_LIMITS.maxUsers) return true;
  const annotations = resolvedItems(document, stored).filter((annotation) => annotation instanceof PDFDict);
  return annotations
    .flatMap(appearanceStreams)
    .some(({ dict }) => !(lookupEntry(dict, "Resources") instanceof PDFDict));
}
