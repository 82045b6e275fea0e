import { createHash, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { FileToken, SavedAs, SaveResult } from "@quorvel/core/bridge/index";
import {
  atomicWrite,
  displayName,
  FileTurns,
  saveErrorMessage,
  suggestedFileName,
  withExtension,
} from "./files/access";
import type { DesktopHost, DesktopWindow } from "./platform/desktopHost";

const TITLE = "Quorvel PDF";

/** Gives the page's token for a file that holds these bytes now. */
export type Register = (path: string, bytes: Uint8Array) => FileToken;

interface PageFile {
  readonly path: string;
  /** Stands for the bytes that the page knows of: another program may have changed the file since. */
  digest: string;
}

/** Saves drawings for the page, which knows their files by tokens alone. */
export function answerSaves(host: DesktopHost): Register {
  const files = new Map<unknown, PageFile>();
  const turns = new FileTurns();
  const register: Register = (path, bytes) => {
    const token = randomUUID();
    files.set(token, { path, digest: digestOf(bytes) });
    return token;
  };

  host.messages.handle("desktop:save", async (_, token, bytes): Promise<SaveResult> => {
    const file = files.get(token);
    if (!file) return { ok: false, error: "This drawing has no file to save to. Use Save As." };
    if (!(bytes instanceof Uint8Array)) return { ok: false, error: "Nothing to save." };
    const started = performance.now();
    try {
      await turns.take(file.path, () => replace(file, bytes));
      return { ok: true, ms: Math.round(performance.now() - started) };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  });

  host.messages.handle("desktop:save-as", async (_, bytes, suggestedName, _kind, near): Promise<SavedAs | null> => {
    if (!(bytes instanceof Uint8Array)) return null;
    const former = files.get(near);
    const folder = former ? dirname(former.path) : host.documents;
    const path = await chooseTarget(host, folder, typeof suggestedName === "string" ? suggestedName : "");
    if (!path) return null;
    try {
      await turns.take(path, () => atomicWrite(path, bytes));
    } catch (error) {
      const { message } = error as Error;
      await host.dialogs.showMessage({ kind: "error", title: TITLE, message, buttons: ["OK"] });
      return null;
    }
    return { token: register(path, bytes), name: displayName(path) };
  });
  return register;
}

async function replace(file: PageFile, bytes: Uint8Array): Promise<void> {
  const { path, digest } = file;
  // Opened for writing too: a file that is read-only stays as it is.
  const found = await readFile(path, { flag: "r+" }).then(digestOf, (error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return digest;
    throw new Error(saveErrorMessage(path, error));
  });
  if (found !== digest) {
    throw new Error(`${displayName(path)} changed on disk since it was opened, so it was not saved into.`);
  }
  await atomicWrite(path, bytes);
  file.digest = digestOf(bytes);
}

function digestOf(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

async function chooseTarget({ dialogs }: DesktopHost, folder: string, suggestedName: string): Promise<string | null> {
  const chosen = await dialogs.saveFile({
    title: "Save drawing as",
    path: join(folder, suggestedFileName(suggestedName, "pdf")),
    filters: [{ name: "PDF drawing", extensions: ["pdf"] }],
  });
  if (!chosen) return null;
  const path = withExtension(chosen, "pdf");
  if (path === chosen || !existsSync(path)) return path;
  // The dialog has asked about a file of another name.
  const message = `${displayName(path)} is there already. Replace it?`;
  const button = await dialogs.showMessage({ kind: "warning", title: TITLE, message, buttons: ["Replace", "Cancel"] });
  return button === 0 ? path : null;
}

/** Shows in the title what is unsaved, and asks before the window closes over it. */
export function guardUnsaved(host: DesktopHost, window: DesktopWindow): void {
  let active = "";
  let isUnsaved = false;
  let lastRequest = 0;

  host.messages.on("desktop:state", (_, state) => {
    const { active: name, dirty } = (state ?? {}) as { readonly active?: unknown; readonly dirty?: unknown };
    active = typeof name === "string" ? name.slice(0, 260) : "";
    isUnsaved = dirty === true;
    window.setTitle(active ? `${active}${isUnsaved ? " *" : ""} - ${TITLE}` : TITLE);
  });
  // What was drawn while it saved is asked about again.
  host.messages.on("desktop:save-all-done", (_, id, isSaved) => {
    if (id === lastRequest && isSaved === true) window.close();
  });
  window.onCloseRequest(async () => {
    if (!isUnsaved) return true;
    const button = await host.dialogs.showMessage({
      kind: "warning",
      title: TITLE,
      message: `Save the markups on ${active}?`,
      detail: "Markups you have not saved are lost if you close without saving.",
      buttons: ["Save", "Don't save", "Cancel"],
      defaultButton: 0,
      cancelButton: 2,
    });
    if (button === 0) window.contents.send("desktop:save-all", ++lastRequest);
    return button === 1;
  });
}
