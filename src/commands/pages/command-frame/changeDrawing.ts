import { isSameMarkup } from "@app/drawings/drafts/draftTexts";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { columnDefsOfDrawing } from "@app/state/panel-stores/columnDefs";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isSignedFile } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { contentsWithoutLayers } from "../drawingLayers";
import { assertPagesUnlocked, bytesForEdit, wholeDrawingBytes } from "./drawingBytes";
import { type LongWork, longOp, type OpOptions, onPages, op, type PageWork } from "./op";
import { reopen } from "./reopening";

/** What a tool made of a drawing's file: the very bytes that it was given, when there was nothing to change. */
export interface ToolOutcome<Result> {
  readonly bytes: Uint8Array;
  readonly result: Result;
  /** Tells the markups that the tool has taken away, by their ids. */
  readonly takes?: (id: string) => boolean;
  /** All that there is of markups was to go, also what is only told of them. */
  readonly takesAll?: boolean;
}

/** Changes a drawing's file. The drawing may have gone behind another by now, and have new markups. */
export type ToolWork<Result> = (bytes: Uint8Array, drawing: Drawing) => Promise<ToolOutcome<Result>>;

export interface ChangeOptions<Result> extends Pick<OpOptions, "of" | "within"> {
  /** Gives the file that the tool works on, in place of the drawing's own bytes. */
  readonly read?: () => Promise<Uint8Array>;
  /** The next save writes the file anew: added to a signed one, the change would leave all that was there before. */
  readonly startsAfresh?: boolean;
  /** The tool makes the layers that are shown a part of the pages, and drops the others. */
  readonly flattensLayers?: boolean;
  /** As `flattensLayers`, of form fields: what people fill in meanwhile would be lost. */
  readonly flattensFields?: boolean;
  /** Looks at what a save writes of the changed drawing, and may correct its file and the result. It keeps the drawing in front. */
  readonly review?: (outcome: ToolOutcome<Result>) => Promise<ToolOutcome<Result>>;
}

/**
 * Runs a tool on the file of the drawing in front and shows what it made, as a step that can be undone. Null when it was
 * refused or failed, which the person is told: then the drawing is as it was.
 */
export async function changeDrawing<Result>(
  label: string,
  work: ToolWork<Result>,
  {
    read = bytesForEdit,
    startsAfresh = false,
    flattensLayers = false,
    flattensFields = false,
    review,
    of,
    within,
  }: ChangeOptions<Result> = {},
): Promise<Result | null> {
  if (sessionRefuses("saveCopy")) return null;
  const results: Result[] = [];
  const change: LongWork = async (drawing) => {
    assertPagesUnlocked(drawing); // nobody waits for a result that can't be put in
    const { forms } = drawing;
    const losesLayers = flattensLayers && appStore.get().pdfLayers.length > 0;
    const goneWithLayers = losesLayers ? engineInFront().layerHiddenMarkups() : null;
    const ownColumns = columnDefsOfDrawing();
    const before = await read();
    return async () => {
      const outcome = await work(before, drawing);
      return async (pages) => {
        const { bytes, result, takes, takesAll = false } = outcome;
        if (bytes === before) {
          results.push(result);
          return;
        }
        if (flattensFields && drawing.forms !== forms) throw new Error("a form field was filled in meanwhile");
        const markups = takes && markupsLeft(pages, takes);
        const left = markups && { markups, beside: [] };
        // They are for the markups. Whoever gets a drawing without any isn't to find what was charged for them.
        const losesMarkups = markups?.length === 0 && (takesAll || drawing.store.size > 0);
        const columns = losesMarkups ? { from: ownColumns, to: EMPTY_COLUMN_STORE } : null;
        const given = goneWithLayers ? contentsWithoutLayers(drawing, goneWithLayers, markups) : left;
        await reopen(pages, { what: label, given, columns, startsAfresh }, { bytes, file: null });
        const reviewed = (await review?.(outcome)) ?? outcome;
        if (reviewed.bytes !== bytes) engineFor(drawing).setDocumentBytes(reviewed.bytes);
        results.push(reviewed.result);
      };
    };
  };
  const atOnce = () => onPages(async (pages) => (await (await change(pages.drawing))())(pages));
  const isDone = review || within ? await op(label, atOnce, { of, within }) : await longOp(label, change, of);
  return isDone ? results[0]! : null;
}

/** The tool has taken them as they were when it began, say into the pages. */
function markupsLeft({ drawing: { store }, known }: PageWork, takes: (id: string) => boolean): readonly Annotation[] {
  const taken = new Map([...known].flatMap((markup) => (takes(markup.id) ? [[markup.id, markup] as const] : [])));
  for (const [id, markup] of taken) {
    const now = store.get(id);
    if (!now || !isSameMarkup(now, markup)) throw new Error("a markup was changed meanwhile");
  }
  return store.all().filter(({ id }) => !taken.has(id));
}

/** The file of the drawing in front, once everything that is being done to it has ended. */
export async function settledBytes(): Promise<Uint8Array> {
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork();
  if (drawing) assertInFront(drawing);
  return wholeDrawingBytes();
}

/** False without a drawing, and where nobody can tell: the tools themselves refuse signed files. */
export async function openDocumentIsSigned(): Promise<boolean> {
  try {
    return await isSignedFile(await settledBytes());
  } catch {
    return false;
  }
}
