import { searchText, stepSearchHit } from "@app/commands/markup-and-view/search";
import { openPdfFile } from "@app/drawings/opening/openFiles";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type AddedFile, factsOf } from "./addedFiles";
import { fileKey } from "./savedFiles";

const OPENING_MS = 30_000;

/** The tabs of the files that were opened from here: a file that was added to both searches is still opened once. */
const tabsOfFiles = new Map<string, string>();

/** Counts what was chosen: only the last one is gone to. */
let choices = 0;

/** Shows a page of a searched file, or of a drawing that was open then, and marks the text on it. */
export async function openFoundPage(source: AddedFile | Drawing, page: PageNumber, text: string): Promise<void> {
  const choice = ++choices;
  const isShown = "path" in source ? await showFile(source) : await activate(source.id);
  if (choice !== choices) return;
  if (!isShown) {
    if (!("path" in source)) showToast(`${source.name} is closed. Open it, then search again.`, "error");
    return; // the page shows why a file can't be opened
  }
  if (page > appStore.get().doc.pages.length) {
    showToast(`The drawing has no page ${page} any more. Search again.`, "error");
    return;
  }
  goTo(page);
  await searchText(text);
  if (choice !== choices) return;
  const { hits, current } = appStore.get().search;
  const index = hits.findIndex((hit) => hit.page === page);
  if (index >= 0) stepSearchHit(index - current);
  else if (hits.length > 0) goTo(page); // the search has gone to its first hit
}

async function showFile(added: AddedFile): Promise<boolean> {
  const { file } = added;
  const key = fileKey(factsOf(added));
  const known = tabsOfFiles.get(key);
  if (known && viewerStore.get().tabs.tabs.some(({ id }) => id === known)) return activate(known);
  const drawing = (await openPdfFile(file)) ? await shownDrawing(file) : null;
  if (!drawing) return false;
  tabsOfFiles.set(key, drawing.id);
  return true;
}

/** The drawing of a file once it is in front: the desktop's shell may open it later than it is asked to. Null if it doesn't come. */
function shownDrawing(file: File): Promise<Drawing | null> {
  const isOfFile = async ({ name, token }: Drawing) =>
    name === file.name && token === ((await window.quorvelDesktop?.tokenOf(file)) ?? null);
  return new Promise((resolve) => {
    const end = (drawing: Drawing | null) => {
      clearTimeout(timer);
      off();
      resolve(drawing);
    };
    const look = () => {
      const drawing = frontDrawing();
      if (!drawing) return;
      isOfFile(drawing).then(
        (isShown) => isShown && end(drawing),
        () => end(null),
      );
    };
    const timer = setTimeout(() => end(null), OPENING_MS);
    const off = onFrontChange(look);
    look();
  });
}
