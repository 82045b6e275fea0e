import { noteSheetPlace } from "@app/adapter/documents/lifecycle/firstSheet";
import { appStore } from "@app/state/app-store";
import { callEngine } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";
import { installMenuCommands } from "@app/ui/menus/commands";
import { installViewInput } from "@app/ui/sheet/pointer-input";
import { useLayoutEffect } from "react";
import { frameServices } from "./commands";
import { installFileDrop } from "./fileDrop";
import { onFrameKey } from "./frameKeys";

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

/** The browser asks before it leaves the page while any drawing is unsaved. The desktop window asks in its own way. */
function installLeaveGuard(): () => void {
  const ask = (event: BeforeUnloadEvent) => {
    const { tabs } = viewerStore.get().tabs;
    const isUnsaved = appStore.get().dirty || tabs.some(({ dirty }) => dirty);
    if (isUnsaved && !window.quorvelDesktop) event.preventDefault();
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
