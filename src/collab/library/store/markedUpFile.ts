import { ownLookStillValid } from "@app/adapter/documents/readers/ownLook";
import { pageViewports } from "@app/adapter/documents/saving/pageViewports";
import { isSignedFileBytes } from "@app/adapter/documents/saving/signedOriginals";
import { saveReport } from "@app/adapter/documents/saving/writers";
import {
  idsHiddenByElements,
  isIncomplete,
  listIn,
  SCALES,
  TYPED_VALUES,
  VIEWPORTS,
} from "@app/adapter/markups/exchange/drawingElements";
import { labelRecord } from "@app/adapter/markups/exchange/labelRecord";
import { isUnsaved } from "@app/state/drawing/changes";
import type { SaveReport } from "@app/state/engine-access/operations/saving";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { parseViewport } from "@quorvel/annotations/model/quantities/viewports";
import { readReviewStatus } from "@quorvel/annotations/model/reviewData";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing/markupWriteOptions";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";
import { originOf } from "./origins";

/** Decimal places, as tools have them at first. */
const LABEL_PRECISION = 2;

interface MarkedUpOptions {
  /** The file's contents, where they were read already. */
  readonly contents?: Uint8Array;
  /** For other people: they don't get what is hidden. */
  readonly leavesOutHidden?: boolean;
}

/** The library has a drawing as it was last saved. Fails with a sentence when it is open with work that isn't. */
export function refuseUnsaved({ id, name }: Pick<LibraryItem, "id" | "name">): void {
  const isOpen = viewerStore.get().tabs.tabs.some(({ drawing }) => {
    const origin = originOf(drawing);
    return origin?.kind === "library" && origin.id === id && isUnsaved(drawing);
  });
  if (isOpen) throw new Error(`${name} is open with unsaved changes. Save it first.`);
}

/**
 * The file as it leaves the library, which keeps markups beside it: with them in it. Fails with a sentence where they can't
 * be written into it, as into a protected one.
 */
export async function markedUpFile(
  item: Pick<LibraryItem, "id" | "name">,
  { contents, leavesOutHidden = false }: MarkedUpOptions = {},
): Promise<Uint8Array> {
  refuseUnsaved(item);
  const { id, name } = item;
  const bytes = contents ?? (await library().read(id));
  const text = await library().readMarkups(id, bytes);
  if (text === null && !leavesOutHidden) return bytes;
  if (text === null) {
    const { withoutHiddenMarkups } = await import("@app/drawings/exporting/hiddenInFile");
    return withoutHiddenMarkups(bytes, name);
  }
  const report = await reportOf(text, bytes, leavesOutHidden).catch((cause) => {
    throw new Error(`The markups of ${name} can't be written into it. Open it, save it as a PDF, and use that.`, {
      cause,
    });
  });
  if (report.holdsDeleted) {
    const { askAboutRemains } = await import("@app/drawings/exporting/hiddenInFile");
    await askAboutRemains(name, "Share");
  }
  return report.bytes;
}

async function reportOf(xfdf: string, bytes: Uint8Array, leavesOutHidden: boolean): Promise<SaveReport> {
  const { markups, options } = await contentsOf(xfdf, bytes);
  const picture = { drawing: { disk: null, lock: null }, bytes, markups, options, unseen: options.hiddenByLayer };
  const report = await saveReport(picture, leavesOutHidden && "leave-out");
  if (report.breaks.length > 0) throw new Error("Its signatures would break.");
  return report;
}

async function contentsOf(xfdf: string, file: Uint8Array) {
  const { annotations: markups, other } = readXfdf(xfdf);
  const options: MarkupWriteOptions = {
    keepOwn: ownLookStillValid,
    status: ({ data }) => readReviewStatus(data[MARKUP_DATA_KEYS.status]),
    measure: (markup) => labelRecord(markup, "pdf"),
    hiddenByLayer: idsHiddenByElements(other, markups),
    // What could not be read of the file is only there. Typed values are in its fields.
    ...(isIncomplete(other)
      ? { heldIds: new Set(markups.map(({ id }) => id)) }
      : { other: other.filter((element) => element.name !== TYPED_VALUES), viewports: await viewportsIn(other, file) }),
  };
  return { markups, options };
}

/** What other programs measure by. A signed file keeps what it has: its pages may not change. */
async function viewportsIn(
  elements: readonly XmlElement[],
  file: Uint8Array,
): Promise<MarkupWriteOptions["viewports"]> {
  // An empty list of viewports is kept where a drawing has had scales: the file may still tell of them.
  const tellsAll = elements.some(({ name }) => name === VIEWPORTS);
  if ((!tellsAll && listIn(elements, SCALES).length === 0) || isSignedFileBytes(file)) return undefined;
  const { readPageInfo } = await import("@quorvel/editing/pages/sequence/pageGeometry");
  const pages = await readPageInfo(file);
  const viewports = pageViewports({
    pageScales: new Map(readPageScales(listIn(elements, SCALES), pages.length).map(({ page, scale }) => [page, scale])),
    viewports: listIn(elements, VIEWPORTS).flatMap((entry) => parseViewport(entry, pages.length) ?? []),
    pageAt: (page) => pages[page],
    precision: LABEL_PRECISION,
  });
  return tellsAll ? new Map(pages.map((_, page) => [page, viewports.get(page) ?? []])) : viewports;
}
