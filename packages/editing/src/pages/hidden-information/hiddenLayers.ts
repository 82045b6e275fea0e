import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { rewriteContent, withContent } from "../content/rewriting/rewriteContent";
import { forEachDictionary } from "../content/streams/dictionaryWalk";
import { arrayEntry } from "../frame/dictionaryEntries";
import { unlistGroups } from "../layers/groupLists";
import { removeAnnotations, removeThumbnails } from "./annotations";
import { drawnObject, undrawnObjects } from "./drawnObjects";
import { cutHiddenLayers } from "./layerCutter";
import { LayerStates } from "./layerStates";
import { removeStructureTexts } from "./structureTexts";

export interface RemovedLayers {
  /** How many hidden layers are gone. */
  readonly removed: number;
  /** Places whose hidden content could not be cut. Their layers stay in the file, still hidden. */
  readonly unread: number;
}

/**
 * Removes the layers that are hidden when the document opens, with everything that only they show. What must be severed and
 * collected afterwards is added to `dead`. Content may be hidden although no layer is, when it is made to show in place of
 * one: it goes only with `always`.
 */
export function removeHiddenLayers(document: PDFDocument, dead: Set<PDFRef>, always = false): RemovedLayers {
  const states = new LayerStates(document);
  if (states.hidden.size === 0 && !always) return { removed: 0, unread: 0 };
  const { candidates, kept, unread } = cutContent(document, states);
  removeAnnotations(document, (annotation) => isMarkupHidden(states, annotation), dead);
  emptyObjects(document, states, undrawnObjects(document, candidates));
  removeThumbnails(document);
  const removed = new Set([...states.hidden].filter((group) => !kept.has(group)));
  releaseMemberships(document, states, removed);
  removeGroups(document, removed);
  for (const group of removed) dead.add(group);
  return { removed: removed.size, unread };
}

/** Answers are hidden with the markup that they answer, whichever layer they are on. */
function isMarkupHidden(states: LayerStates, markup: PDFDict): boolean {
  const seen = new Set<PDFDict>();
  let next: PDFDict | null = markup;
  while (next && !seen.has(next)) {
    if (states.isHidden(next.get(PDFName.of("OC")))) return true;
    seen.add(next);
    next = nameEntry(next, "RT") === "Group" ? null : dictEntry(next, "IRT");
  }
  return false;
}

/** `kept` are the layers of which some content had to stay. */
function cutContent(document: PDFDocument, states: LayerStates) {
  const candidates = new Set<PDFRef>();
  const kept = new Set<PDFRef>();
  let unread = 0;
  const keepLayersOf = (resources: PDFDict | null) => {
    const marks = (resources && dictEntry(resources, "Properties")?.values()) ?? [];
    for (const layer of resources ? marks.flatMap((mark) => states.hiddenIn(mark)) : states.hidden) kept.add(layer);
    unread++;
  };
  const mayHide = (resources: PDFDict | null) => {
    const marks = (resources && dictEntry(resources, "Properties")?.values()) ?? [];
    return !resources || marks.some((mark) => states.isHidden(mark) || states.hiddenIn(mark).length > 0);
  };
  const isHidden = (mark: PDFObject | undefined) => states.isHidden(mark);
  const content = rewriteContent(document, (text, { resources }) => {
    if (!text.includes("/OC")) return null;
    const cut = cutHiddenLayers(text, resources, isHidden, (operation) => {
      const drawn = drawnObject(operation, resources);
      if (drawn) candidates.add(drawn);
    });
    if (!cut.isWhole) keepLayersOf(resources);
    return cut.text;
  });
  for (const { part } of content.unread) if (mayHide(part.resources)) keepLayersOf(part.resources);
  removeStructureTexts(document, content.changed);
  return { candidates, kept, unread };
}

/** The objects stay, so that whatever names them still finds one, but they draw nothing. */
function emptyObjects(document: PDFDocument, states: LayerStates, undrawn: ReadonlySet<PDFRef>): void {
  const { context } = document;
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    const dict = object instanceof PDFStream ? object.dict : object;
    if (!(dict instanceof PDFDict)) continue;
    const isOnHiddenLayer = object instanceof PDFStream && states.isHidden(dict.get(PDFName.of("OC")));
    if (!isOnHiddenLayer && !undrawn.has(ref)) continue;
    if (dict.has(PDFName.of("ShadingType"))) context.assign(ref, emptyShading(document));
    else if (object instanceof PDFStream) context.assign(ref, emptyStream(document, object));
    else if (dict.get(PDFName.of("Shading")) instanceof PDFDict)
      dict.set(PDFName.of("Shading"), emptyShading(document));
  }
}

function emptyShading({ context }: PDFDocument): PDFDict {
  return context.obj({
    ShadingType: 2,
    ColorSpace: "DeviceGray",
    Coords: [0, 0, 1, 0],
    Function: { FunctionType: 2, Domain: [0, 1], N: 1 },
  });
}

/** What may tell of a form or a pattern that is gone. */
const TELLING_KEYS = ["OC", "Resources", "Metadata", "PieceInfo", "Name"].map((key) => PDFName.of(key));

function emptyStream(document: PDFDocument, stream: PDFStream): PDFStream {
  if (nameEntry(stream.dict, "Subtype") === "Image") {
    return document.context.stream(Uint8Array.of(0x80), {
      Type: "XObject",
      Subtype: "Image",
      Width: 1,
      Height: 1,
      ImageMask: true,
      BitsPerComponent: 1,
    });
  }
  const empty = withContent(document, stream, new Uint8Array());
  for (const key of TELLING_KEYS) empty.dict.delete(key);
  empty.dict.set(PDFName.of("Resources"), document.context.obj({}));
  return empty;
}

/** Content that is shown although one of its layers goes must be shown without it, too. */
function releaseMemberships(document: PDFDocument, states: LayerStates, removed: ReadonlySet<PDFRef>): void {
  forEachDictionary(document, (dict) => {
    if (nameEntry(dict, "Type") !== "OCMD" || !states.hiddenIn(dict).some((group) => removed.has(group))) return;
    if (states.isHidden(dict)) return;
    const groups = arrayEntry(dict, "OCGs");
    const policy = nameEntry(dict, "P") ?? "AnyOn";
    if (groups && policy === "AnyOn" && !dict.has(PDFName.of("VE"))) {
      const left = groups.asArray().filter((group) => !(group instanceof PDFRef && removed.has(group)));
      dict.set(PDFName.of("OCGs"), document.context.obj(left));
    } else for (const key of ["OCGs", "VE", "P"]) dict.delete(PDFName.of(key));
  });
}

function removeGroups(document: PDFDocument, removed: ReadonlySet<PDFRef>): void {
  const properties = dictEntry(document.catalog, "OCProperties");
  if (!properties || removed.size === 0) return;
  unlistGroups(document, properties, removed);
  if (!arrayEntry(properties, "OCGs")?.size()) document.catalog.delete(PDFName.of("OCProperties"));
}
