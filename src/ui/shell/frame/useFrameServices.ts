import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { installMenuCommands } from "@app/ui/menus/commands";
import { installViewInput } from "@app/ui/sheet/pointer-input";
import { useEffect, useLayoutEffect } from "react";
import { frameServices } from "./commands";
import { installFileDrop } from "./fileDrop";
import { onFrameKey } from "./frameKeys";

/** Everything that works for the whole window, for as long as the frame is there. */
export function useFrameServices(): void {
  // Before the browser shows the frame: the first drawing waits for them.
  useLayoutEffect(() => {
    const offs = [
      callEngine("Copying and pasting", (adapter) => adapter.installClipboard()),
      ...[installMenuCommands, installViewInput, ...frameServices].map((start) => start()),
      installFileDrop(),
      installKeys(),
    ];
    return () => {
      for (const off of offs.reverse()) off?.();
    };
  }, []);
  useLeaveGuard();
}

function installKeys(): () => void {
  window.addEventListener("keydown", onFrameKey);
  return () => window.removeEventListener("keydown", onFrameKey);
}

/** The browser asks before it leaves the page while any drawing is unsaved. The desktop window asks in its own way. */
function useLeaveGuard(): void {
  const isFrontUnsaved = useAppStore(({ dirty }) => dirty);
  const isTabUnsaved = useViewerStore(({ tabs }) => tabs.tabs.some(({ dirty }) => dirty));
  const isUnsaved = isFrontUnsaved || isTabUnsaved;
  useEffect(() => {
    if (!isUnsaved || window.quorvelDesktop) return;
    const ask = (event: BeforeUnloadEvent) => event.preventDefault();
    window.addEventListener("beforeunload", ask);
    return () => window.removeEventListener("beforeunload", ask);
  }, [isUnsaved]);
}
