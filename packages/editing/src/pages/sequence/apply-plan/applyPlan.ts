import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { isMarkupAnnotation, pageAnnotations } from "@quorvel/annotations/pdf/reading/markupEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformRect } from "@quorvel/core/geometry/rect";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFPageLeaf,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { boxEntry } from "../../content/pictures/appearancePlacement";
import { collectGarbage, type Heir, severReferences } from "../../frame/collectGarbage";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { annotationsOf, blankPage, pageNode, setPages, settleInheritedAttributes } from "../../frame/pageTree";
import { clearSignatures } from "../../frame/signatures";
import { removeTextsOf } from "../../hidden-information/structureTexts";
import { dropLayersOf } from "../../layers/droppedLayers";
import { carryView, destinationName, listWithView, storedView } from "../../navigation/destinations/destination";
import { NameClaims } from "../../navigation/destinations/nameClaims";
import { settleNumberedPages } from "../../navigation/destinations/numberedPages";
import {
  type NamedDestination,
  type RemoteLinkTarget,
  remapPageLinks,
  removeDeadLinks,
  retargetRemoteLinks,
} from "../../navigation/destinations/remapLinks";
import { bringOutline } from "../../navigation/outlines/bringing";
import { appendOutline } from "../../navigation/outlines/writing";
import { readLabelRanges, remapLabelRanges, writeLabelRanges } from "../pageLabels";
import { mapOfPlan, type PageMap, type PagePlan, planSubset } from "../pagePlan";
import { pruneEmptyFields } from "./copiedFields";
import { type ImportedFile, importPages, titleOfSource } from "./importedPages";
import { JoinedForm } from "./joinedForm";

/** What became of the names and bookmarks of the files that pages came from. */
export interface PlanReport {
  namesAdded: number;
  /** Of those added: the ones that are called something else here. */
  namesRenamed: number;
  outlineAdded: number;
  outlineDropped: number;
}

/** Where pages of a file stand in the document that others of them are put into, by their places in that file. */
export type PagesThere = ReadonlyMap<number, number>;

/** By old pages: where their places are on the new ones that carry on for them. */
export type CarryingWays = ReadonlyMap<number, { readonly way: Matrix }>;

export interface PlanOptions {
  /** File names: links between these files become links within the document. */
  readonly documentName?: string;
  /** Null for one that was joined of several files: it has a bookmark for each of them already. */
  readonly sourceNames?: readonly (string | null)[];
  /** For sources that are copies of the document: links lead to its own pages where they don't come along. */
  readonly there?: readonly (PagesThere | undefined)[];
  readonly ways?: CarryingWays;
}

export interface AppliedPlan {
  readonly bytes: Uint8Array;
  readonly map: PageMap;
  readonly links: PlanReport;
}

export async function applyPlan(
  bytes: Uint8Array,
  plan: PagePlan,
  sources: readonly Uint8Array[] = [],
  options: PlanOptions = {},
): Promise<AppliedPlan> {
  const document = await loadPdf(bytes);
  const links: PlanReport = { namesAdded: 0, namesRenamed: 0, outlineAdded: 0, outlineDropped: 0 };
  const map = await applyPlanToDoc(document, plan, sources, { ...options, report: links });
  return { bytes: await savePdf(document), map, links };
}

/** A new file of these pages, in this order and as often as they are given. The signatures of the old one don't hold for it. */
export async function extractFilePages(bytes: Uint8Array, pages: readonly number[]): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  const plan = planSubset(document.getPageCount(), pages);
  clearSignatures(document);
  await applyPlanToDoc(document, plan, []);
  return savePdf(document);
}

/** Changes a loaded document. After an error it is of no use any more. */
export async function applyPlanToDoc(
  document: PDFDocument,
  plan: PagePlan,
  sources: readonly Uint8Array[],
  options: PlanOptions & { readonly report?: PlanReport } = {},
): Promise<PageMap> {
  const pageCount = document.getPageCount();
  if (pageCount !== plan.oldCount) {
    const sentence = `The plan was made for ${plan.oldCount} pages but the document has ${pageCount}.`;
    throw new PagesError("range", sentence);
  }
  if (plan.slots.length === 0) throw new PagesError("no-pages", "A document needs at least one page.");
  settleNumberedPages(document);
  const labels = readLabelRanges(document);
  const oldPages = document.getPages().map(({ ref }) => ref);
  const form = new JoinedForm(document);
  const files = await importPages(document, plan, sources, options.sourceNames ?? [], form);
  const kept = new Set(plan.slots.flatMap((slot) => (slot.kind === "keep" ? [slot.index] : [])));
  // Revised sheets bring their own layers, mostly of the same names, so those of the old ones go.
  const replaced = files.size > 0 ? oldPages.filter((_, index) => !kept.has(index)) : [];
  const replacedNodes = replaced.map((page) => pageNode(document, page));
  replacedNodes.forEach(settleInheritedAttributes);
  setPages(document, pagesOf(document, plan, oldPages, files));

  if (files.size > 0) joinLinks(document, oldPages, kept, files, options);
  carryMarkups(document, plan, oldPages, { kept, ways: options.ways });
  const map = mapOfPlan(plan);
  dropPages(document, oldPages, map, { kept, ways: options.ways });
  dropLayersOf(document, replacedNodes);
  // The names of fields that went are free by now.
  await form.write();
  bringOutlines(document, plan, files, options);
  const brought = plan.slots.map((slot) => {
    return slot.kind === "import" ? (files.get(slot.source)?.labels[slot.index] ?? null) : null;
  });
  if (labels.length > 0 || brought.some(Boolean)) {
    writeLabelRanges(document, remapLabelRanges(labels, map, brought));
  }
  collectGarbage(document);
  return map;
}

function pagesOf(
  document: PDFDocument,
  { slots }: PagePlan,
  oldPages: readonly PDFRef[],
  files: ReadonlyMap<number, ImportedFile>,
): PDFRef[] {
  const used = new Set<PDFRef>();
  return slots.map((slot) => {
    if (slot.kind === "blank") return blankPage(document, slot).ref;
    const page = slot.kind === "keep" ? oldPages[slot.index] : files.get(slot.source)?.pages.get(slot.index);
    if (!page) throw new PagesError("range", `Page ${slot.index + 1} is not in this document.`);
    if (used.has(page)) return duplicatePage(document, page);
    used.add(page);
    return page;
  });
}

/** A page that shows the same. An annotation belongs to one page alone, and so do the tags of its content. */
function duplicatePage(document: PDFDocument, page: PDFRef): PDFRef {
  const { context } = document;
  const copy = PDFPageLeaf.fromMapWithContext(pageNode(document, page).asMap(), context);
  for (const key of ["Annots", "StructParents"]) copy.delete(PDFName.of(key));
  return context.register(copy);
}

/** The last part of a path without its extension, for telling whether two names mean the same file. */
export function fileBaseKey(name: string): string {
  const file = name.split(/[/\\]/).at(-1) ?? "";
  return file.replace(/\.pdf$/i, "").toLowerCase();
}

/** Leads the links of the new pages, and those between the files that are one now, to their pages here. */
function joinLinks(
  document: PDFDocument,
  oldPages: readonly PDFRef[],
  kept: ReadonlySet<number>,
  files: ReadonlyMap<number, ImportedFile>,
  { documentName = "", sourceNames = [], there = [], report }: PlanOptions & { readonly report?: PlanReport },
): void {
  const nodes = (refs: Iterable<PDFRef>) => Array.from(refs, (ref) => pageNode(document, ref));
  const claims = new NameClaims(document);
  const ownKey = fileBaseKey(documentName);
  const toOwnPage: RemoteLinkTarget = (file, destination) => {
    const place = ownKey !== "" && fileBaseKey(file) === ownKey ? remotePlace(destination) : null;
    return place && kept.has(place.page) ? listWithView(document, oldPages[place.page], place.view) : undefined;
  };
  const listFor = ({ pages }: ImportedFile, place: NamedDestination | null | undefined) => {
    const page = place ? pages.get(place.page) : undefined;
    return place && page ? listWithView(document, page, place.view) : undefined;
  };
  const ownPage = (place: number | undefined) => (place !== undefined && kept.has(place) ? oldPages[place] : undefined);
  for (const file of files.values()) {
    remapPageLinks(document, nodes(file.pages.values()), {
      pageRef: (page) => file.pages.get(page) ?? ownPage(there[file.source]?.get(page)),
      named: (name) => file.names.get(name),
      keepName: (name, asName) => {
        const list = listFor(file, file.names.get(name));
        return list && claims.claim(file.source, name, asName, list);
      },
      remote: toOwnPage,
    });
  }

  const byKey = new Map<string, ImportedFile>();
  for (const file of files.values()) {
    const key = fileBaseKey(sourceNames[file.source] ?? "");
    if (key !== "" && !byKey.has(key)) byKey.set(key, file);
  }
  const toImportedPage: RemoteLinkTarget = (path, destination) => {
    const file = byKey.get(fileBaseKey(path));
    const name = file && destinationName(destination);
    if (!file || !name) return file && listFor(file, remotePlace(destination));
    const list = listFor(file, file.names.get(name.name));
    return list && (claims.claim(file.source, name.name, false, list) ?? list);
  };
  if (byKey.size > 0) {
    for (const node of nodes([...kept].map((page) => oldPages[page]))) retargetRemoteLinks(node, toImportedPage);
  }
  claims.write();
  if (!report) return;
  report.namesAdded += claims.added;
  report.namesRenamed += claims.renamed;
}

/** Links to other files give their page as a number; those without a destination lead to the first one. */
function remotePlace(destination: PDFObject | undefined): NamedDestination | null {
  if (!destination) return { page: 0, view: [] };
  const page = destination instanceof PDFArray && destination.size() > 0 ? destination.lookup(0) : undefined;
  return page instanceof PDFNumber ? { page: page.asNumber(), view: storedView(destination as PDFArray) } : null;
}

/** What people have put on a replaced page lies on the one that carries on in its place. */
function carryMarkups(
  document: PDFDocument,
  { slots }: PagePlan,
  oldPages: readonly PDFRef[],
  { kept, ways }: { readonly kept: ReadonlySet<number>; readonly ways?: CarryingWays },
): void {
  const { context } = document;
  const pages = document.getPages();
  for (const [place, slot] of slots.entries()) {
    if (slot.kind !== "import" || slot.carries === undefined || kept.has(slot.carries)) continue;
    const { node, ref } = pages[place];
    const carried = pageAnnotations(pageNode(document, oldPages[slot.carries])).filter((stored) => {
      const annotation = context.lookup(stored);
      return annotation instanceof PDFDict && isOfPeople(annotation);
    });
    if (carried.length === 0) continue;
    const { way } = ways?.get(slot.carries) ?? {};
    for (const stored of carried) {
      const annotation = context.lookup(stored) as PDFDict;
      annotation.set(PDFName.of("P"), ref);
      // Markups are written to their new places with the next save. Pinned files aren't among them.
      const rect = way && nameEntry(annotation, "Subtype") === "FileAttachment" && boxEntry(annotation, "Rect");
      if (!rect) continue;
      const { x1, y1, x2, y2 } = transformRect(way, rect);
      annotation.set(PDFName.of("Rect"), context.obj([x1, y1, x2, y2]));
    }
    node.set(PDFName.of("Annots"), context.obj([...pageAnnotations(node), ...carried]));
  }
}

function isOfPeople(annotation: PDFDict): boolean {
  return isMarkupAnnotation(annotation) || ["Popup", "FileAttachment"].includes(nameEntry(annotation, "Subtype") ?? "");
}

/** Cuts the old pages that no longer stand in the document out of all that leads to them, or leads it to what took their place. */
function dropPages(
  document: PDFDocument,
  oldPages: readonly PDFRef[],
  { oldToNew }: PageMap,
  { kept, ways }: { readonly kept: ReadonlySet<number>; readonly ways?: CarryingWays },
): void {
  const dropped = oldPages.filter((_, index) => !kept.has(index));
  if (dropped.length === 0) return;
  const listed = (page: PDFRef) => annotationsOf(pageNode(document, page));
  const living = new Set(document.getPages().flatMap(({ node }) => annotationsOf(node)));
  const annotations = dropped.flatMap(listed).filter((annotation) => !living.has(annotation));
  const pages = document.getPages();
  const heirs = new Map<PDFRef, Heir>();
  for (const [index, page] of oldPages.entries()) {
    const place = oldToNew[index];
    if (place === null || kept.has(index)) continue;
    const { way } = ways?.get(index) ?? {};
    heirs.set(page, { page: pages[place].ref, ...(way && { carryView: (list) => carryView(list, way) }) });
  }
  const dead = new Set([...dropped, ...annotations]);
  removeTextsOf(document, dead);
  severReferences(document, dead, heirs);
  removeDeadLinks(document);
  pruneEmptyFields(document);
}

function bringOutlines(
  document: PDFDocument,
  { slots }: PagePlan,
  files: ReadonlyMap<number, ImportedFile>,
  { sourceNames = [], report }: PlanOptions & { readonly report?: PlanReport },
): void {
  for (const { source, outline } of files.values()) {
    if (outline.length === 0) continue;
    const places = new Map<number, number>();
    for (const [place, slot] of slots.entries()) {
      if (slot.kind === "import" && slot.source === source && !places.has(slot.index)) places.set(slot.index, place);
    }
    const [first = 0] = places.values();
    const { [source]: name } = sourceNames;
    const title = name === null ? null : titleOfSource(name, source);
    const brought = bringOutline(outline, (page) => places.get(page), title, first);
    appendOutline(document, brought.items);
    if (!report) continue;
    report.outlineAdded += brought.added;
    report.outlineDropped += brought.dropped;
  }
}
