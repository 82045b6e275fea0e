import { openPdfFile } from "@app/drawings/opening/openFiles";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { findTabOf } from "@app/drawings/tabs/pickedFile";
import { appStore } from "@app/state/app-store/appStore";
import { recallFile } from "@app/state/app-store/drawingNames";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import { sharedReviewFolder } from "@app/state/reviewFolder";
import type { FileLink } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { FileToken } from "@quorvel/core/bridge/files";
import { isSameName } from "@quorvel/core/isSameName";
import { pickFiles } from "./pickFiles";

/** Links from one drawing to a page of another file. The one that waits to be followed is `fileLink` of viewerStore. */

const OPENING_MS = 30_000;
const MAX_NAME_SHOWN = 80;
const MAX_SHARED_BYTES = 512 * 2 ** 20;

/** Opens the file that the link names, if it is at hand; else the person is asked to pick it. */
export async function followFileLink(): Promise<void> {
  const link = viewerStore.get().fileLink;
  if (!link) return;
  if (await followBeside(link)) return;
  const name = nameOf(link);
  const file = recallFile(name) ?? (await fileInReviewFolder(name));
  if (file) await openLinked(link, file);
  else if (viewerStore.get().fileLink === link) viewerStore.set({ fileLink: { ...link, missing: true } });
}

/** Where the shell finds the file beside the drawing, that is meant, and none of its name from elsewhere. */
export async function followBeside(link: FileLink): Promise<boolean> {
  if (!(await openBeside(nameOf(link), frontDrawing()?.token))) return false;
  await goToLinkedPage(link);
  return true;
}

/** Lets the person pick the file that wasn't found. */
export function pickLinkedFile(): void {
  const link = viewerStore.get().fileLink;
  if (!link) return;
  pickFiles({ accept: ".pdf,application/pdf" }, ([file]) => {
    if (isSameName(file!.name, nameOf(link))) void openLinked(link, file!);
    else showToast(`That is ${shortened(file!.name)}. The link goes to ${shortened(nameOf(link))}.`, "error");
  });
}

async function openLinked(link: FileLink, file: File): Promise<void> {
  viewerStore.set({ fileLink: null });
  const tab = await findTabOf(file).catch(() => null); // opening it tells what is wrong
  if (await (tab ? activate(tab.id) : openPdfFile(file))) await goToLinkedPage(link);
}

/** The folder that the drawing in front is shared in can hold the file, too. */
async function fileInReviewFolder(name: string): Promise<File | null> {
  const bytes = await sharedReviewFolder()
    ?.readBytes?.(name, MAX_SHARED_BYTES)
    .catch(() => null);
  return bytes ? new File([bytes as Uint8Array<ArrayBuffer>], name, { type: "application/pdf" }) : null;
}

/** Asks the desktop's shell for a file in the folder of the drawing that links to it. */
async function openBeside(name: string, token: FileToken | null | undefined): Promise<boolean> {
  const siblings = window.quorvelDesktop?.siblings;
  if (!siblings || !token) return false;
  const names = await siblings.list(token).catch(() => []);
  const found = names.find((candidate) => isSameName(candidate, name));
  if (found === undefined) return false;
  viewerStore.set({ fileLink: null });
  siblings.open(token, found);
  return true;
}

/** The shell may open the drawing later than it is asked to. */
async function goToLinkedPage(link: FileLink): Promise<void> {
  if (!(await isShown(nameOf(link)))) return; // the page shows why, or the person has gone on
  if (link.page < appStore.get().doc.pages.length) goTo(link.page + 1);
  else showToast(`${shortened(link.file)} has no page ${link.page + 1}.`, "error");
}

function isShown(name: string): Promise<boolean> {
  const isInFront = () => isSameName(frontDrawing()?.name ?? "", name);
  if (isInFront()) return Promise.resolve(true);
  return new Promise((resolve) => {
    const end = (isThere: boolean) => {
      clearTimeout(timer);
      off();
      resolve(isThere);
    };
    const timer = setTimeout(() => end(false), OPENING_MS);
    const off = onFrontChange(() => isInFront() && end(true));
  });
}

function nameOf({ file }: FileLink): string {
  return file.slice(file.lastIndexOf("/") + 1);
}

function shortened(name: string): string {
  return name.slice(0, MAX_NAME_SHOWN);
}
