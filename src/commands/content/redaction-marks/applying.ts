import { keptFileId } from "@app/drawings/drafts/draftKeys";
import { draftStorage } from "@app/drawings/drafts/draftStorage";
import { isSameMarkup } from "@app/drawings/drafts/draftTexts";
import { copyIdFor } from "@app/drawings/drafts/keptFiles";
import { forgetChangedPages } from "@app/drawings/save-state/changedPages";
import { keepRedactionMarks } from "@app/drawings/save-state/draftPlaces";
import { showChanged } from "@app/drawings/undo-timeline/showChanged";
import { clearTimeline } from "@app/drawings/undo-timeline/timeline";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor, engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { scannedPageHooks } from "@app/state/engine-access/hooks/commandHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { type AreaMarkup, markupsUnderAreas } from "@app/widgets/view-aids/markupsUnderAreas";
import type { Annotation, RedactMarkup } from "@quorvel/annotations/model/markupRecord";
import { stampAnnotationIds } from "@quorvel/annotations/pdf/reading/idStamps";
import { markupEntries } from "@quorvel/annotations/pdf/reading/markupEntries";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { inflateRect, rectContainsRect, rectFromCoords } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type {
  RedactionArea,
  RedactionCounts,
} from "@quorvel/editing/content/redaction/page-redaction/redactionRecords";
import { redactPages } from "@quorvel/editing/content/redaction/page-redaction/redactPages";
import { coverOfScannedWords } from "@quorvel/editing/content/redaction/scannedWords";
import { collectGarbage } from "@quorvel/editing/pages/frame/collectGarbage";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { emptySignatureFields } from "@quorvel/editing/pages/frame/signatures";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { onPages } from "../../pages/command-frame/op";
import {
  assertContentUnlocked,
  dropContentHandle,
  fetchNeededCMaps,
  jpegCodec,
  openContentHandle,
} from "../contentHandle";
import { readTextBeforeApply } from "../redaction-check/checkRedaction";
import type { CheckArea } from "../redaction-check/redactionFindings";
import { bytesToCheck, runRedactionCheck } from "../redaction-check/runRedactionCheck";
import { isOverText, isRedactionMark, redactionAreaOf, redactionMarks } from "./marks";
import { pageEditStore, runBusy } from "./pageEditStore";

/** What to take out: places of pages, and the marks that told of them. */
interface Redaction {
  readonly areas: ReadonlyMap<PageIndex, readonly RedactionArea[]>;
  readonly marks: readonly AreaMarkup[];
  /** Those of the marks that the person sees, and may change meanwhile. */
  readonly seen: readonly RedactMarkup[];
}

/** Takes what lies under the marks, or under all, out of the drawing for good, and checks the file that a save would write. */
export async function applyRedactionMarks(ids: readonly string[] | null): Promise<void> {
  pageEditStore.set({ confirm: null });
  const drawing = frontDrawing();
  if (!drawing) return;
  const check = await runBusy("Redaction", async () => {
    const marks = redactionMarks().filter(({ id }) => !ids || ids.includes(id));
    if (marks.length === 0) return null;
    const areas = new Map<PageIndex, RedactionArea[]>();
    const marked = await markedAreas(marks);
    for (const { page, area } of marked) areas.set(page, [...(areas.get(page) ?? []), ...withCroppedRest(page, area)]);
    const checkAreas = marked.flatMap(checkAreasOf);
    const redacted = await readTextBeforeApply(await contentNow(), checkAreas);
    const { counts, removed } = await redactDrawing({ areas, marks, seen: marks });
    tellOf(marks.length, counts, removed.size - marks.length);
    const picturesElsewhere = counts.reduce((sum, count) => sum + count.picturesElsewhere, 0);
    return { pageIds: drawing.pageIds, areas: checkAreas, ...redacted, picturesElsewhere };
  });
  if (check) void runRedactionCheck(bytesToCheck, { ...check, drawing }, drawing.name);
}

/** The drawing with the markups and the answers that it has by now, but for the marks. Null when it can't be written. */
export async function contentNow(): Promise<Uint8Array | BlobLike | null> {
  const taken = await engineInFront().takeSavePicture();
  const markups = taken.markups.filter((markup) => !isRedactionMark(markup));
  if (markups.length === 0) return taken.bytes;
  const picture = { ...taken, markups };
  try {
    return (await currentAdapter().savedSource({ picture })) ?? (await currentAdapter().savePlainPdf({ picture }));
  } catch (error) {
    console.warn("The markups could not be read for the redaction check:", error);
    return null;
  }
}

interface MarkedArea {
  readonly page: PageIndex;
  readonly area: RedactionArea;
}

/** What applying the marks does. Those of words cover them in a scan, too. */
async function markedAreas(marks: readonly RedactMarkup[]): Promise<MarkedArea[]> {
  const pages = new Set(marks.filter(isOverText).map(({ page }) => page));
  const document = pages.size > 0 ? await openContentHandle() : null;
  const covers = new Map(document && Array.from(pages, (page) => [page, coverOfScannedWords(document, page)]));
  return marks.map((mark) => {
    const area = redactionAreaOf(mark);
    const cover = isOverText(mark) ? covers.get(mark.page) : undefined;
    return { page: mark.page, area: cover ? { ...area, rects: area.rects.map(cover) } : area };
  });
}

/** What is cropped away goes with the rest of a page. */
function withCroppedRest(page: PageIndex, area: RedactionArea): RedactionArea[] {
  const sheet = engineInFront().engineHandles()?.backend.geometry(page).cropBox;
  const isWholePage = sheet && area.rects.some((rect) => rectContainsRect(inflateRect(rect, EDGE), sheet));
  return isWholePage ? [area, { rects: [EVERYWHERE], fill: null }] : [area];
}

const EDGE = 0.5;
const EVERYWHERE: Rect = { x1: -1e6, y1: -1e6, x2: 1e6, y2: 1e6 };

/** Redacts areas again, where something was left, and writes the file anew, also without any. False when it was not done. */
export async function reapplyRedactionAreas(areas: readonly CheckArea[], within?: Turn): Promise<boolean> {
  const isDone = await runBusy(
    "Redaction",
    async () => {
      const pages = new Map<PageIndex, RedactionArea[]>();
      for (const { page, look = { fill: null }, x1, y1, x2, y2 } of areas) {
        pages.set(page, [...(pages.get(page) ?? []), { ...look, rects: [{ x1, y1, x2, y2 }] }]);
      }
      await redactDrawing({
        areas: pages,
        marks: areas.map((area) => ({ ...area, id: "", quads: [quadFromRect(area)] })),
        seen: [],
      });
      return true;
    },
    { within },
  );
  return isDone === true;
}

function checkAreasOf({ page, area }: MarkedArea): CheckArea[] {
  const { rects, ...look } = area;
  const { overlayText } = look;
  return rects.map(({ x1, y1, x2, y2 }: Rect) => ({
    ...rectFromCoords(x1, y1, x2, y2),
    ...{ page, look },
    ...(overlayText && { overlay: overlayText }),
  }));
}

/** The person sees how far it is in between. */
const SLICE_MS = 100;

interface RedactedFile {
  readonly bytes: Uint8Array;
  readonly counts: readonly RedactionCounts[];
  /** The ids of markups that went with it. */
  readonly removed: ReadonlySet<string>;
}

/** Puts the redacted file in place of the drawing's, and leaves nothing that could bring back what was there. */
async function redactDrawing(redaction: Redaction): Promise<RedactedFile> {
  return onPages(async ({ drawing, turn, known }) => {
    assertContentUnlocked();
    const { forms } = drawing;
    const picture = await engineFor(drawing).takeSavePicture();
    dropContentHandle(); // a large drawing has no room for two loaded copies
    const redacted = await redactedFile(picture, redaction);
    const { bytes, removed } = redacted;
    assertUnchanged(redaction.seen);

    const markups = picture.markups.filter(({ id }) => !removed.has(id));
    const contents = { markups, looks: new Map(), beside: [] };
    const { page } = appStore.get();
    const to = { bytes, file: null, pageIds: drawing.pageIds, page, contents };
    const replaces = new Set<Annotation>([...known, ...picture.markups]);
    const isTypedInFile = drawing.forms === forms;
    if (isTypedInFile) drawing.forms = null; // what was typed is in the file, as far as it was not redacted
    try {
      await showChanged(drawing, { to, replaces, keepsBeside: true, hidesFormerPages: true }, turn);
    } catch (error) {
      if (isTypedInFile) drawing.forms = forms;
      throw error;
    }
    dropContentHandle();
    const isApplied = ({ id }: Annotation) => removed.has(id);
    scannedPageHooks.forgetPages?.(Array.from(redaction.areas.keys(), (index) => drawing.pageIds[index]!));
    keepRedactionMarks(drawing, picture.markups.filter(isRedactionMark).filter(isApplied), removed);
    await forgetFormerStates(drawing, removed);
    pagePanelStore.set(({ version }) => ({ version: version + 1 }));
    return redacted;
  });
}

/**
 * The drawing with its markups as they are now, without what lies under the areas. Which markups go is certain only once the
 * pages are redacted. None of them may be left in what the file says of its markups, so then it is made once more.
 */
async function redactedFile(picture: SavePicture, { areas, marks, seen }: Redaction): Promise<RedactedFile> {
  const pause = pauseEvery(SLICE_MS);
  const onPage = async (done: number, total: number) => {
    pagePanelStore.set({ progress: { done, total } });
    await pause();
    assertUnchanged(seen);
  };
  let removed = markupsUnderAreas(picture.markups, marks);
  for (;;) {
    const markups = picture.markups.filter(({ id }) => !removed.has(id));
    const options = { ...picture.options, leftOut: true, leavesBeside: false };
    const written = await currentAdapter().savePlainPdf({ picture: { ...picture, markups, options } });
    const document = await loadPdf((await stampAnnotationIds(written)) ?? written);
    await fetchNeededCMaps(document).catch(() => {}); // letters are found by their places, too
    const before = new Set(markupEntries(document).map(({ id }) => id));
    const counts = await redactPages(document, areas, { codec: jpegCodec, removeAnnotations: true, onPage });
    const after = new Set(markupEntries(document).map(({ id }) => id));

    const glyphs = new Map(counts.map(({ page, removedGlyphQuads }) => [page, removedGlyphQuads]));
    const gone = [...before].filter((id) => !after.has(id));
    const all = withReplies(
      picture.markups,
      new Set([...markupsUnderAreas(markups, marks, glyphs), ...removed, ...gone]),
    );
    const isFinal = markups.every(({ id }) => !all.has(id));
    removed = all;
    if (!isFinal) continue;
    // They would vouch for a file that no longer exists, and a signed file is only ever added to.
    emptySignatureFields(document);
    collectGarbage(document);
    return { bytes: await savePdf(document), counts, removed };
  }
}

/** What is redacted is gone for good, so a mark that was taken back or moved meanwhile ends it before anything has changed. */
function assertUnchanged(marks: readonly RedactMarkup[]): void {
  const store = storeInFront();
  const isUnchanged = (mark: RedactMarkup) => {
    const now = store?.get(mark.id);
    return now !== undefined && isSameMarkup(now, mark);
  };
  if (!marks.every(isUnchanged)) throw new Error("marks were changed meanwhile, so nothing was redacted");
}

function withReplies(markups: readonly Annotation[], removed: ReadonlySet<string>): Set<string> {
  const all = new Set(removed);
  const follow = () => markups.filter(({ id, inReplyTo }) => !all.has(id) && inReplyTo !== null && all.has(inReplyTo));
  for (let replies = follow(); replies.length > 0; replies = follow()) for (const { id } of replies) all.add(id);
  return all;
}

/** What a person drew meanwhile stays; all that still holds what was redacted goes. */
async function forgetFormerStates(drawing: Drawing, removed: ReadonlySet<string>): Promise<void> {
  const { store, looks, disk, drafts } = drawing;
  const left = [...removed].filter((id) => store.has(id)); // changed while the file was being made
  if (left.length > 0) store.remove(left, { origin: "import" });
  for (const id of removed) looks.delete(id);
  drawing.disk = null; // the next save writes the file anew
  clearTimeline(drawing);
  noteChange(drawing); // the next draft takes the place of those that still have the markups
  try {
    await forgetChangedPages(drawing);
    // The browser may keep a copy of the file as it was opened.
    const durable = await draftStorage().durable;
    const copies = disk ? [keptFileId(disk.bytes), ...drafts.map(({ key }) => copyIdFor(disk.bytes, key))] : [];
    for (const id of copies) await durable.deleteFile(id);
  } catch (error) {
    console.warn("A copy of the drawing as it was could not be deleted:", error);
    showToast("This browser may still keep a copy of the drawing as it was before the redaction.", "error");
  }
}

function tellOf(areas: number, counts: readonly RedactionCounts[], markups: number): void {
  const sum = (numberOf: (count: RedactionCounts) => number) => counts.reduce((all, count) => all + numberOf(count), 0);
  const characters = sum(({ glyphsRemoved }) => glyphsRemoved);
  const items = sum(({ pathsRemoved }) => pathsRemoved);
  const images = sum((count) => count.imagesRemoved + count.inlineImagesRemoved);
  const [cut, cleared] = [sum(({ pathsCut }) => pathsCut), sum(({ imagesCleared }) => imagesCleared)];
  const [fields, files] = [sum(({ fieldsRemoved }) => fieldsRemoved), sum(({ filesRemoved }) => filesRemoved)];
  const inPart = [cut > 0 && countText(cut, "drawing item"), cleared > 0 && countText(cleared, "image")].filter(
    Boolean,
  );
  const told = [
    `${countText(characters, "character")}, ${countText(items, "drawing item")} and ${countText(images, "image")} removed`,
    inPart.length > 0 && `parts of ${inPart.join(" and ")} removed`,
    markups > 0 && `${countText(markups, "markup")} deleted`,
    fields > 0 && `${countText(fields, "form field")} deleted`,
    files > 0 && `${countText(files, "attached file")} deleted`,
  ];
  showToast(`Redacted ${countText(areas, "area")}: ${told.filter(Boolean).join(", ")}.`);
}
