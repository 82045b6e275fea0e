import { PDFDict, type PDFDocument, PDFName, type PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resourceKey } from "../../../pages/frame/resolvedValues";
import type { PlacedForm } from "../../stream/interpreter";
import { type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { serializeContent } from "../../stream/operations/serializeContent";
import type { ContentLayer } from "../page-objects/pageState";
import { MAX_STREAM_BYTES } from "../path-listing/formLayers";
import type { EditTree } from "./editTree";

const RESOURCES = PDFName.of("Resources");
const XOBJECTS = PDFName.of("XObject");
/** How the bytes of the old stream were stored. */
const STORAGE_KEYS: readonly PDFName[] = ["Filter", "DecodeParms", "Length"].map((key) => PDFName.of(key));

const MAX_FORMS_READ = 50;
const MAX_PATTERNS = 200;

/** A new stream like the old one, but with other content. The old one may be drawn elsewhere too. */
export function writeEditedStream(old: PDFStream, ops: readonly ContentOp[], resources: PDFDict | null): PDFRef {
  const { context } = old.dict;
  const edited = context.flateStream(serializeContent(ops));
  for (const [key, value] of old.dict.entries()) if (!STORAGE_KEYS.includes(key)) edited.dict.set(key, value);
  if (resources) edited.dict.set(RESOURCES, resources);
  return context.register(edited);
}

/** Resources that can be changed without reaching anything that shares the old ones. */
export function copyResources({ context }: PDFDocument, resources: PDFDict | undefined): PDFDict {
  const copy = resources?.clone() ?? context.obj({});
  for (const category of copy.keys()) {
    const entries = copy.lookup(category);
    if (entries instanceof PDFDict) copy.set(category, entries.clone());
  }
  return copy;
}

/** Takes the names of deleted forms out of resources that belong to the edited content alone. */
export function dropFormNames(resources: PDFDict, names: readonly string[]): void {
  const xobjects = resources.lookup(XOBJECTS);
  if (!(xobjects instanceof PDFDict)) return;
  for (const name of names) xobjects.delete(resourceKey(name));
}

/** The names of forms that were deleted or edited, and that nothing can draw any more. None wherever that isn't certain. */
export function droppableFormNames(
  { items }: ContentLayer,
  { forms: deleted, inForms: edited }: EditTree,
  ops: readonly ContentOp[],
  resources: PDFDict,
): string[] {
  if (deleted.size + edited.size === 0) return [];
  const forms = items.filter((item) => item.kind === "form");
  const borrowing = forms.filter(({ index, stream }) => !deleted.has(index) && !hasResources(stream));
  if (borrowing.length > MAX_FORMS_READ || borrowing.some(mayDrawObjects) || patternsMayBorrow(resources)) return [];
  const drawn = new Set<string>();
  for (const { op, args } of ops) {
    if (op !== "Do") continue;
    if (!isNameOperand(args[0])) return [];
    drawn.add(args[0].name);
  }
  const names = forms.filter(({ index }) => deleted.has(index) || edited.has(index)).map(({ name }) => name);
  return [...new Set(names)].filter((name) => !drawn.has(name));
}

function hasResources({ dict }: PDFStream): boolean {
  return lookupEntry(dict, "Resources") instanceof PDFDict;
}

function mayDrawObjects({ stream }: PlacedForm): boolean {
  const bytes = readStreamBytes(stream, MAX_STREAM_BYTES);
  return !bytes || parseContentStream(bytes).some(({ op }) => op === "Do");
}

/** Whether a pattern may draw with the names of the content that it is painted in. */
function patternsMayBorrow(resources: PDFDict): boolean {
  const patterns = lookupEntry(resources, "Pattern");
  if (!(patterns instanceof PDFDict)) return false;
  const names = patterns.keys();
  if (names.length > MAX_PATTERNS) return true;
  return names.some((name) => {
    const pattern = patterns.lookup(name);
    return pattern instanceof PDFStream ? !hasResources(pattern) : !(pattern instanceof PDFDict);
  });
}
