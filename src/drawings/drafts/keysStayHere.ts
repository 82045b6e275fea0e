/** The browser's window comes within this time after a failed write. */
const WINDOW_COMES_MS = 3000;

let isExpected = false;

/**
 * To be called when there was no room for a draft. The browser tells of a full disk, too, once a day and in a window of its own
 * that gets the keys from then on: whoever types into the drawing would type into nothing. So the shell takes them back.
 */
export function keepKeysHere(): void {
  const shell = globalThis.window?.quorvelDesktop;
  if (!shell || isExpected) return;
  isExpected = true;
  const takeBack = () => shell.shell("bringToFront");
  if (!document.hasFocus())
    takeBack(); // it came before the answer to the write
  else window.addEventListener("blur", takeBack, { once: true, signal: AbortSignal.timeout(WINDOW_COMES_MS) });
}
