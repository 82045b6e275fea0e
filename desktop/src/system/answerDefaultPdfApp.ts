import type { Shell } from "../startup/shell";
import { type DefaultPdfSystem, isDefaultPdfApp, makeDefaultPdfApp, NOTHING_CHANGED } from "./defaultPdfApp";
import { runSystemTool } from "./systemTools";

const CHANGE_PAUSE_MS = 2000;

/** Tells the page whether PDF files open in this application, and changes that after the person's click. */
export function answerDefaultPdfApp({ host, page, window }: Shell): void {
  const system: DefaultPdfSystem = {
    platform: host.platform,
    isPortable: process.env.PORTABLE_EXECUTABLE_FILE !== undefined,
    run: (tool, args) => runSystemTool(tool, args, host.packaged),
    enterDesktop: () => host.enterDesktop(),
    open: (url) => host.openExternal(url),
  };
  let lastChange = Number.NEGATIVE_INFINITY;
  page.answer("desktop:default-pdf-status", () => isDefaultPdfApp(system));
  page.answer("desktop:default-pdf-make", () => {
    // Without the keyboard in the window there was no click.
    const now = performance.now();
    if (!window.current?.isFocused || now - lastChange < CHANGE_PAUSE_MS) return NOTHING_CHANGED;
    lastChange = now;
    return makeDefaultPdfApp(system);
  });
}
