import type { OpOptions } from "@app/commands/pages/command-frame/op";
import { isSameSheetSize } from "@app/model/sheets/sheetWays";
import { countText, namesText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { type InsertSource, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { mapOfPlan, planInsertFrom, planReplace } from "@quorvel/editing/pages/sequence/pagePlan";
import { assertPagesUnlocked } from "../command-frame/drawingBytes";
import { op, pageCount } from "../command-frame/op";
import { toIndexes } from "../command-frame/reopening";
import { bringAllPages, bringPages } from "./bringPages";
import { isPictureName, isPictureType, readSource } from "./readSources";

const MOST_STAMPS_TOLD = 3;

const BRINGS = { bringsAnnotations: true } as const;

/** Puts pages of another file before page `at`; whatever is beyond the last page stands for the end. */
export function insertFromFile(
  source: InsertSource,
  pages: readonly PageNumber[],
  at: PageNumber,
  options: Pick<OpOptions, "of"> = {},
): Promise<boolean> {
  return op(
    "Insert pages",
    async () => {
      const chosen = pages.filter((page) => Number.isInteger(page) && page >= 1 && page <= source.pageCount);
      if (chosen.length === 0) return;
      const count = pageCount();
      const what = countText(chosen.length, "page");
      const plan = planInsertFrom(count, at - 1, 0, toIndexes(chosen));
      const { note } = await bringPages(`Insert ${what}`, plan, source);
      showInserted(Math.min(Math.max(at, 1), count + 1), chosen.length);
      showToast(`Inserted ${what} from ${source.name}${note}${unlockedText([source])}`);
    },
    { ...BRINGS, ...options },
  );
}

/**
 * Puts every page of the files, in their order, before page `at`. All of them are one step to undo. What can't be read is
 * left out, and named; `leftOut` tells what the caller left out before.
 */
export async function insertFiles(
  files: readonly File[],
  at: PageNumber,
  leftOut: readonly string[] = [],
): Promise<boolean> {
  const drawing = frontDrawing();
  const sources: InsertSource[] = [];
  const problems = [...leftOut];
  if (pagePanelStore.get().busy) return false;
  pagePanelStore.set({ busy: `Reading ${files.length === 1 ? files[0]!.name : countText(files.length, "file")}` });
  try {
    // Before the command has its turn: reading a file that is open with unsaved work takes one, too.
    for (const file of files) {
      await readSource(file).then(
        (source) => sources.push(source),
        (error: unknown) => problems.push(messageOf(error)),
      );
    }
  } finally {
    pagePanelStore.set({ busy: null });
  }
  const told = problems.map((problem) => problem.replace(/\.$/, "")).join(". ");
  if (sources.length === 0 && told) {
    reportEngineFailure("Insert pages", new Error(told));
    return false;
  }
  return op(
    "Insert pages",
    async () => {
      assertPagesUnlocked();
      if (sources.length === 0) return;
      const count = pageCount();
      const first = Math.min(Math.max(at, 1), count + 1);
      let total = 0;
      const steps = [];
      for (const source of sources) {
        const pages = Array.from({ length: source.pageCount }, (_, page) => page);
        steps.push({ plan: planInsertFrom(count + total, first - 1 + total, 0, pages), source });
        total += pages.length;
      }
      const what = countText(total, "page");
      const { note } = await bringAllPages(`Insert ${what}`, steps);
      showInserted(first, total);
      const losses = sources.flatMap(({ loss }) => (loss ? [loss.replace(/\.$/, "")] : []));
      const done = [
        `Inserted ${what}${note}${unlockedText(sources)}`,
        ...losses,
        ...(told ? [`Left out: ${told}`] : []),
      ];
      showToast(done.join(". "), done.length > 1 ? "error" : "info");
    },
    { ...BRINGS, of: drawing },
  );
}

/** A file's password guards its pages no longer once they are in a drawing that has none. */
function unlockedText(sources: readonly InsertSource[]): string {
  const isOpen = sources.some(({ isUnlocked }) => isUnlocked) && !frontDrawing()?.lock;
  return isOpen ? ". This drawing has no password" : "";
}

function showInserted(first: PageNumber, count: number): void {
  goTo(first);
  pagePanelStore.set({ selected: Array.from({ length: count }, (_, index) => first + index), anchor: first });
}

/** Puts the picture on the clipboard before page `at`, as a page of its own. A paste event has it in its items. */
export async function insertFromClipboard(at: PageNumber, items?: DataTransferItemList): Promise<boolean> {
  const drawing = frontDrawing();
  const picture = await clipboardImage(items);
  if (!picture) {
    showToast("There is no picture on the clipboard.");
    return false;
  }
  try {
    return await insertFromFile(await readSource(picture), [1], at, { of: drawing });
  } catch (error) {
    showToast((error as Error).message || "The picture could not be inserted.", "error");
    return false;
  }
}

/**
 * Puts pages of another file in place of these. With `carry` the new ones take over their markups and scales: in order, or
 * each those of the page that is listed for it.
 */
export function replacePages(
  pages: readonly PageNumber[],
  source: InsertSource,
  replacements: readonly PageNumber[],
  carry: boolean | readonly (PageNumber | null)[],
): Promise<boolean> {
  return op(
    "Replace pages",
    async () => {
      const what = countText(pages.length, "page");
      const carried = typeof carry === "boolean" ? carry : carry.map((page) => (page === null ? null : page - 1));
      const plan = planReplace(pageCount(), toIndexes(pages), 0, toIndexes(replacements), carried);
      const { doc, markups, scales } = appStore.get();
      const stamps = await stampedTexts(toIndexes(pages));
      const { note, sheetWays } = await bringPages(`Replace ${what}`, plan, source);
      const { oldToNew } = mapOfPlan(plan);
      const resized = pages.filter((page) => {
        const place = oldToNew[page - 1];
        const sheet = sheetWays.get(page - 1);
        if (!carry || place === null || (sheet && !sheet.isGuess)) return false;
        return !isSameSheetSize(doc.pages[page - 1]!, appStore.get().doc.pages[place]!);
      });
      const isMarked = (marked: readonly PageNumber[]) => markups.some(({ page }) => marked.includes(page));
      const isScaled = (scaled: readonly PageNumber[]) => scaled.some((page) => scales[page]);
      const prints = pages.filter((page) => (sheetWays.get(page - 1)?.print ?? 1) !== 1);
      const isFitted = isMarked(prints) || isScaled(prints);
      const isMoved = isMarked(pages.filter((page) => sheetWays.get(page - 1)?.isMoved));
      const fitted = isFitted
        ? ". Its markups and scales were fitted to the new size of the sheet"
        : isMoved
          ? ". Its markups went along with the plan, which lies elsewhere on the new sheet"
          : "";
      // Nobody knows where on the new sheet the markups belong, nor whether the plan was made larger or smaller with it.
      const toCheck = [
        ...(isScaled(resized) ? ["the scale"] : []),
        ...(isMarked(resized) ? ["where the markups lie"] : []),
      ];
      const hint = toCheck.length > 0 ? `. Check ${namesText(toCheck)}: the size of the sheet has changed` : "";
      const lost =
        stamps.length > 0 ? `. Not on the new ${pages.length === 1 ? "page" : "pages"}: ${stamps.join(", ")}` : "";
      showToast(`Replaced ${what} from ${source.name}${note}${unlockedText([source])}${lost}${fitted}${hint}`);
    },
    BRINGS,
  );
}

/** The first Bates numbers, watermarks, headers and footers that these pages were given here. */
async function stampedTexts(pages: readonly PageIndex[]): Promise<readonly string[]> {
  const backend = engineInFront().engineHandles()?.backend;
  const texts: string[] = [];
  // Reading a busy sheet takes a while, and most sets are stamped throughout.
  for (const page of pages.slice(0, MOST_STAMPS_TOLD)) {
    if (!backend) break;
    const runs = await backend.textRuns(page, { withoutAdvances: true }).catch(() => []);
    const own = await backend.textRuns(page, { withoutAdvances: true, withoutStamps: true }).catch(() => runs);
    let next = 0;
    for (const { text } of runs) {
      if (own[next]?.text === text) next++;
      else if (text.trim()) texts.push(text.trim()); // the way between two texts is a run of blanks
    }
  }
  const isMore = Math.max(texts.length, pages.length) > MOST_STAMPS_TOLD;
  return texts.length > 0 && isMore ? [...texts.slice(0, MOST_STAMPS_TOLD), "..."] : texts;
}

/** The first picture of a paste event, or of the system's clipboard. Null without one, and where it can't be read. */
export async function clipboardImage(items?: DataTransferItemList): Promise<File | null> {
  if (items) return pastedPicture(items);
  try {
    for (const item of await navigator.clipboard.read()) {
      const type = item.types.find(isPictureType);
      if (type) return new File([await item.getType(type)], pictureName(type), { type });
    }
  } catch {
    // The person or the browser refused it.
  }
  return null;
}

function pastedPicture(items: DataTransferItemList): File | null {
  const file = Array.from(items)
    .find(({ kind, type }) => kind === "file" && isPictureType(type))
    ?.getAsFile();
  if (!file || isPictureName(file.name)) return file ?? null;
  return new File([file], pictureName(file.type), { type: file.type });
}

function pictureName(type: string): string {
  return `Pasted image.${type === "image/png" ? "png" : "jpg"}`;
}
