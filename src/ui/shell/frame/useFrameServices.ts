import { noteSheetPlace } from "@app/adapter/documents/lifecycle/firstSheet";
import { openPdfFiles } from "@app/drawings/opening/openFiles";
import { isPdfFile } from "@app/model/pdfFiles";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { installMenuCommands } from "@app/ui/menus/commands/runCommand";
import { useLayoutEffect } from "react";
import { installViewInput } from "../../sheet/pointer-input/installViewInput";
import { onFrameKey } from "./frameKeys";
import { frameServices } from "./frameServices";

/** Everything that works for the whole window, for as long as the frame is there. It follows no store: all views would follow, too. */
export function useFrameServices(): void {
  // Before the browser shows the frame: the first drawing waits for them.
  useLayoutEffect(() => {
    const offs = [
      callEngine("Copying and pasting", (adapter) => adapter.installClipboard()),
      ...[installMenuCommands, installViewInput, ...frameServices].map((start) => start()),
      installFileDrop(),
      installKeys(),
      installLeaveGuard(),
      noteSheetPlaceOnLeaving(),
    ];
    return () => {
      for (const off of offs.reverse()) off?.();
    };
  }, []);
}

function installKeys(): () => void {
  window.addEventListener("keydown", onFrameKey);
  return () => window.removeEventListener("keydown", onFrameKey);
}

const finishHalfDrawn = () => callEngine("Finishing the shape", (adapter) => adapter.finishHalfDrawn());

/**
 * The browser asks before it leaves the page while any drawing is unsaved, or other work would be lost. The desktop
 * window asks in its own way.
 */
function installLeaveGuard(): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    const { tabs } = viewerStore.get().tabs;
    const isUnsaved = appStore.get().dirty || tabs.some(({ dirty }) => dirty);
    const isUnfinished = unfinishedWorkStore.get().sentences.length > 0;
    if ((isUnsaved || isUnfinished) && !window.quorvelDesktop) event.preventDefault();
  };
  window.addEventListener("beforeunload", finishHalfDrawn, true); // before anybody asks
  window.addEventListener("beforeunload", ask);
  return () => {
    window.removeEventListener("beforeunload", finishHalfDrawn, true);
    window.removeEventListener("beforeunload", ask);
  };
}

/** The next start has the same tools above its first sheet, in as many lines, but neither tabs nor panels. */
function noteSheetPlaceOnLeaving(): () => void {
  const note = () => {
    const tools = document.querySelector(".tools-row")?.getBoundingClientRect();
    const sheets = document.querySelector(".stage .viewport")?.getBoundingClientRect();
    if (!tools?.height || !sheets?.height) return;
    noteSheetPlace({ left: 0, top: tools.bottom, right: innerWidth, bottom: sheets.bottom });
  };
  window.addEventListener("pagehide", note);
  return () => window.removeEventListener("pagehide", note);
}

/** Lets people drop PDFs anywhere on the window. What somebody else has taken is left alone. */
function installFileDrop(): () => void {
  const onDragOver = (event: DragEvent) => {
    if (!event.defaultPrevented && event.dataTransfer?.types.includes("Files")) event.preventDefault();
  };
  const onDrop = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault(); // or the browser would leave the page for the file
    const files = [...event.dataTransfer.files];
    const pdfs = files.filter(isPdfFile);
    if (pdfs.length > 0) void openPdfFiles(pdfs);
    else if (files.length > 0) showToast("Only PDFs can be dropped here. Pictures can be copied and pasted.", "error");
  };
  window.addEventListener("dragover", onDragOver);
  window.addEventListener("drop", onDrop);
  return () => {
    window.removeEventListener("dragover", onDragOver);
    window.removeEventListener("drop", onDrop);
  };
}
