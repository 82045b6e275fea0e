import { ownLookStillValid } from "@app/adapter/checks-and-waits/ownLook";
import { saveReport } from "@app/adapter/documents/saving/writers";
import { isIncomplete, TYPED_VALUES, toldLayers } from "@app/adapter/markups/exchange/drawingElements";
import { idsOnHiddenLayers } from "@app/adapter/markups/exchange/layerStates";
import { isUnsaved } from "@app/state/drawing/changes";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { readReviewStatus } from "@quorvel/annotations/model/reviewData";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing/markupWriteOptions";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";
import { originOf } from "./origins";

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
  if (text === null) return bytes;
  try {
    const { markups, options } = contentsOf(text);
    const picture = { drawing: { disk: null, lock: null }, bytes, markups, options, unseen: options.hiddenByLayer };
    const report = await saveReport(picture, leavesOutHidden && "leave-out");
    if (report.breaks.length > 0) throw new Error("Its signatures would break.");
    return report.bytes;
  } catch (cause) {
    throw new Error(`The markups of ${name} can't be written into it. Open it, save it as a PDF, and use that.`, {
      cause,
    });
  }
}

function contentsOf(xfdf: string) {
  const { annotations: markups, other } = readXfdf(xfdf);
  const options: MarkupWriteOptions = {
    keepOwn: ownLookStillValid,
    status: ({ data }) => readReviewStatus(data[MARKUP_DATA_KEYS.status]),
    hiddenByLayer: idsOnHiddenLayers(toldLayers(other) ?? [], markups),
    // What could not be read of the file is only there. Typed values are in its fields.
    ...(isIncomplete(other)
      ? { heldIds: new Set(markups.map(({ id }) => id)) }
      : { other: other.filter((element) => element.name !== TYPED_VALUES) }),
  };
  return { markups, options };
}
