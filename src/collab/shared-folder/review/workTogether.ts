import { showToast } from "@app/state/app-store/toasts";
import { hasAuthorName, requireAuthorName } from "@app/state/authorName";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { reviewHooks } from "@app/state/reviewFolder";
import { messageOf } from "@quorvel/core/messageOf";
import { keepAsShared } from "../formerReviews";
import { FolderReview } from "./FolderReview";
import { browserFolder, type SharedFolder } from "./folders";

interface FolderWindow {
  readonly showDirectoryPicker?: (options: { readonly mode: "readwrite" }) => Promise<FileSystemDirectoryHandle>;
  /** Set by a page that has the folder already. */
  readonly __quorvelSideFolder?: SharedFolder;
}

const NAME_FIRST = "Give your name first. The others see it on your markups.";

let review: FolderReview | null = null;
let isStarting = false;

reviewHooks.isShared = (drawing) => review?.drawing === drawing;
reviewHooks.folder = () => (review && review.drawing === frontDrawing() ? review.folder : null);

/** Shares the markups of the drawing in front with everybody who does the same in its folder. */
export async function workTogether(): Promise<void> {
  const drawing = frontDrawing();
  if (isStarting && !hasAuthorName()) showToast(NAME_FIRST); // the question for it may be out of sight
  if (!drawing || isStarting) return;
  isStarting = true;
  try {
    const running = review;
    if (running?.drawing === drawing) {
      await running.pass();
      // The pass can end the review, and says why.
      if (review === running) running.tell("Everyone's markups are read again.");
      return;
    }
    await start(drawing);
  } catch (error) {
    showToast(`Work together failed: ${messageOf(error)}`, "error");
  } finally {
    isStarting = false;
  }
}

async function start(drawing: Drawing): Promise<void> {
  if (!hasAuthorName()) showToast(NAME_FIRST);
  await requireAuthorName();
  await review?.shareRest();
  const picked = await pickFolder(drawing.name);
  if (!picked) return;
  const { folder, shell } = picked;
  if (!(await folder.list()).includes(drawing.name)) {
    showToast(`Pick the folder that holds ${drawing.name}.`, "error");
    return;
  }
  // The shell has one such folder at a time: by now it is the new one.
  const before = review;
  review = null;
  before?.stop();
  const started = new FolderReview(drawing, folder, () => {
    if (review !== started) return;
    review = null;
    shell?.stop();
  });
  review = started;
  shell?.onChanged(() => started.passQuietly());
  try {
    await started.pass();
  } catch (error) {
    started.stop();
    throw error;
  }
  keepAsShared(drawing);
  if (!shell) started.watch();
  const { unreadOwn } = started;
  if (unreadOwn === null) started.tell("Working together: your markups go to your own file next to the drawing.");
  else started.tell(`You see the others' markups. Yours are not shared until ${unreadOwn} can be read.`, "error");
}

type ShellFolder = NonNullable<typeof window.quorvelDesktop>["sideFolder"];

/** Null when there is none; the person knows why. */
async function pickFolder(name: string): Promise<{ folder: SharedFolder; shell: ShellFolder | null } | null> {
  const page = globalThis as FolderWindow;
  if (page.__quorvelSideFolder) return { folder: page.__quorvelSideFolder, shell: null };
  const shell = globalThis.window?.quorvelDesktop?.sideFolder;
  if (shell) {
    const isPicked = await shell.pick(name);
    if (isPicked === false) showToast(`Pick the folder that holds ${name}.`, "error");
    return isPicked ? { folder: shell, shell } : null;
  }
  if (!page.showDirectoryPicker) {
    showToast("This browser cannot open a shared folder. Use Chrome or Edge.", "error");
    return null;
  }
  const folder = await page.showDirectoryPicker({ mode: "readwrite" }).catch(() => null); // the person chose none
  return folder && { folder: browserFolder(folder), shell: null };
}
