/*
 * Reads drawings from disk and sends them to the page, whichever way they were asked for: at the
 * start, by dialog, by a picked path or by a second start of the application. All of these go
 * through one function, which remembers the last drawing that could be read and shows an error for
 * one that couldn't. Nothing is sent until the page has said that it is ready.
 */
import type { OpenedFile } from "@quorvel/core/bridge/index";
import { displayName, isAcceptablePickedPath, pdfPathsFromArgv, readPdf, statPdf } from "./files/access";
import { stateOf, stateOnDisk } from "./files/fileState";
import { shouldOpenRanged } from "./files/rangeRead";
import type { Register } from "./firstSaves";
import type { DesktopHost, PageContents } from "./platform/desktopHost";

async function readDrawing(path: string, register: Register): Promise<OpenedFile> {
  const name = displayName(path);
  try {
    const size = await statPdf(path);
    if (shouldOpenRanged(size)) {
      // A drawing opened by ranges goes out with no bytes, only its size, and its state is taken
      // from the disk.
      return { token: register(path, await stateOnDisk(path, size)), name, bytes: new Uint8Array(), ranged: { size } };
    }
    const bytes = await readPdf(path);
    // Here the state comes from the very bytes that the page gets.
    return { token: register(path, stateOf(bytes)), name, bytes };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === "ENOENT") throw new Error(`${name} could not be found. It may have been moved or deleted.`);
    throw new Error(`${name} could not be opened.`, { cause: message });
  }
}

/** Opens the first drawing, and in its place what the person picks, drops or starts the application with once more. */
export function answerOpens(host: DesktopHost, register: Register, first: string): void {
  let latest = first;
  let page: PageContents | null = null;
  const showError = (message: string, detail: string) =>
    void host.dialogs.showMessage({ kind: "error", title: "Quorvel PDF", message, detail, buttons: ["OK"] });

  async function open(path: string | undefined): Promise<void> {
    if (path === undefined) return;
    try {
      const drawing = await readDrawing(path, register);
      // Set only after a successful read, so a page that loads again gets the last good drawing.
      // If no page is ready yet, this is also what it will open first.
      latest = path;
      page?.send("desktop:open", drawing);
    } catch (error) {
      const { message, cause } = error as Error;
      // A missing file has no cause, so its path is shown as the detail; other failures show the
      // system's message.
      showError(message, typeof cause === "string" ? cause : path);
    }
  }

  host.messages.on("desktop:ready", ({ contents }) => {
    page = contents;
    return open(latest);
  });
  host.messages.on("desktop:open-dialog", async () => {
    const filters = [{ name: "PDF drawings", extensions: ["pdf"] }];
    // An empty answer leaves the path undefined, and open then does nothing.
    const [path] = await host.dialogs.openFiles({ title: "Open drawing", filters });
    await open(path);
  });
  host.messages.on("desktop:open-picked", (_, path) => {
    if (isAcceptablePickedPath(path, host.platform)) return open(path);
    const detail = "Only PDF files on this computer or a network share can be opened.";
    showError("That file cannot be opened here.", detail);
  });
  host.events.on("second-instance", ({ argv, workingFolder }) =>
    open(pdfPathsFromArgv(argv.slice(1), workingFolder)[0]),
  );
}
