import { awaitFirstPaint } from "@app/adapter/documents/lifecycle/awaitFirstPaint";
import { pageWay } from "@app/drawings/drafts/pageWays";
import { appStore } from "@app/state/app-store/appStore";
import { withPageLabels } from "@app/state/app-store/pageLabels";
import { onDrawingChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange, onOtherDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { type KnownFacts, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { hasCustomLabels, pageLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import { blobByteReader, bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { pagesLockedNote } from "./drawingBytes";

/** The bytes or the file that the facts are of. */
let known: Uint8Array | BlobLike | null = null;
/** As they were read last: a drawing that comes back to the front has the names of its pages at once. */
const readBefore = new WeakMap<Uint8Array | BlobLike, KnownFacts>();

/** Reads anew what the pages panel shows of the drawing in front. */
async function refreshFacts(): Promise<void> {
  const drawing = frontDrawing();
  const handles = engineInFront().engineHandles();
  known = drawing && contentOf(drawing);
  pagePanelStore.set({ pagesLocked: pagesLockedNote(drawing?.lock ?? null) });
  if (!drawing || !handles) {
    pagePanelStore.set({ facts: null, factsError: null });
    return;
  }
  const { backend, viewer } = handles;
  const isCurrent = () => engineInFront().engineHandles()?.backend === backend && contentOf(drawing) === known;
  try {
    await awaitFirstPaint(viewer);
    const reader = isCurrent() ? await objectsOf(drawing, backend) : null;
    const file = await reader?.markupFile({ from: 0, to: 1 }, { catalogKeys: ["PageLabels"], leavesMarkups: true });
    const { readPageLabelRanges } = await import("@app/adapter/documents/readers/pageLabelRanges");
    const labelRanges = file ? await readPageLabelRanges(file.bytes) : [];
    if (!isCurrent()) return;
    const facts = { labels: pageLabels(backend.pageCount, labelRanges), labelRanges };
    if (known) readBefore.set(known, facts);
    showFacts(facts);
  } catch (error) {
    if (!isCurrent()) return;
    const factsError = messageOf(error);
    pagePanelStore.set({ facts: null, knowsLabels: true, factsError });
  }
}

/** What the drawing's own pages are called, if that was read when it was opened. */
function factsAtOpening(): KnownFacts | null {
  const { labels = null, pageCount = 0 } = engineInFront().engineHandles()?.backend ?? {};
  return labels && { labels: labels.length === pageCount ? labels : pageLabels(pageCount, []) };
}

function showKnownFacts(drawing: Drawing): void {
  const content = contentOf(drawing);
  const facts = (content && readBefore.get(content)) ?? factsAtOpening();
  if (facts) showFacts(facts);
}

function showFacts(facts: KnownFacts): void {
  const { labels } = facts;
  const { doc } = appStore.get();
  const hadCustomLabels = hasCustomLabels(pagePanelStore.get().facts?.labels ?? []);
  pagePanelStore.set({ facts, factsOf: frontDrawing()?.id ?? null, knowsLabels: true, factsError: null });
  if (doc.phase !== "ready" || doc.pages.length !== labels.length) return;
  if (hasCustomLabels(labels)) appStore.set({ doc: withPageLabels(doc, labels) });
  else if (hadCustomLabels) {
    const names = doc.pages.map(({ number }) => `Sheet ${number}`);
    appStore.set({ doc: withPageLabels(doc, names) });
  }
}

/** Reads single objects, since the whole file would take long. */
function objectsOf({ bytes }: Drawing, backend: PdfDocument): Promise<RangedPdfReader | null> {
  return bytes ? RangedPdfReader.open(blobByteReader(bytesAsBlob(bytes))) : backend.rangedObjects();
}

function contentOf({ bytes, file }: Drawing): Uint8Array | BlobLike | null {
  return bytes ?? file;
}

/** The selection goes along with its pages. What was asked about pages by their numbers would be about others now. */
function followPages(before: readonly string[], now: readonly string[]): void {
  const way = pageWay(before, now);
  const moved = (pages: readonly PageNumber[]) => pages.map((page) => way(page - 1) + 1).filter((page) => page > 0);
  pagePanelStore.set(({ selected, anchor, box }) => ({
    selected: moved(selected).sort((a, b) => a - b),
    anchor: anchor === null ? null : (moved([anchor])[0] ?? null),
    facts: null, // the labels would stand at other pages
    dialog: null,
    box: box?.purpose === "pin" ? box : null,
  }));
}

/** Keeps the pages panel to the drawing in front. Gives the function that ends it. */
export function watchDocument(): () => void {
  let last: Drawing | null = null;
  let pageIds: readonly string[] = [];
  const follow = (drawing: Drawing | null) => {
    if (!drawing || drawing !== frontDrawing()) return;
    if (drawing !== last) {
      pagePanelStore.set(({ version }) => ({
        ...{ version: version + 1, facts: null, knowsLabels: false, factsError: null },
      }));
    } else if (drawing.pageIds !== pageIds) followPages(pageIds, drawing.pageIds);
    pageIds = drawing.pageIds;
    if (drawing !== last || contentOf(drawing) !== known) void refreshFacts();
    last = drawing;
  };
  const offs = [
    onFrontChange(({ drawing }) => {
      follow(drawing);
      if (drawing) showKnownFacts(drawing); // also one that had only made room for a file that didn't open
    }),
    onOtherDrawing(({ changing }) => {
      const busy = changing?.label ?? null;
      pagePanelStore.set({ selected: [], anchor: null, dialog: null, box: null, busy });
    }),
    onDrawingChange(follow),
    appStore.subscribe(() => {
      if (!last || appStore.get().doc.phase !== "empty") return;
      last = null;
      known = null;
      pagePanelStore.reset();
    }),
  ];
  return () => {
    for (const off of offs) off();
  };
}
