/*
 * Answers the page's requests to read and write drawings, and holds a window open over unsaved
 * markups. The page sends tokens, which a map shared by the handlers turns into a path and the
 * last known state of the content. Saves and appends compare the disk with that state within the
 * file's turn, before they write. Parts are served by one shared range reader, which is closed for
 * a path when its file grows. The window guard stands apart and relies on what the page reports
 * about itself.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { AppendResult, FileToken, SavedAs, SaveResult } from "@quorvel/core/bridge/index";
import {
  atomicWriteReleasing,
  displayName,
  FileTurns,
  saveErrorMessage,
  suggestedFileName,
  withExtension,
} from "./files/access";
import { appendUpdate } from "./files/appendUpdate";
import { type FileState, isKept, isUnchanged, stampOf, stateOf } from "./files/fileState";
import { RangeReader, shareDelay } from "./files/rangeRead";
import type { DesktopHost, DesktopWindow } from "./platform/desktopHost";

const TITLE = "Quorvel PDF";
const NO_FILE = { ok: false, error: "This drawing has no file to save to. Use Save As." } as const;

/** Gives the page's token for a file. */
export type Register = (path: string, state: FileState) => FileToken;

interface PageFile {
  readonly path: string;
  /**
   * Describes the content that was registered or last saved whole. An append leaves it alone, so
   * afterwards the file still holds what is known but no longer equals it.
   */
  state: FileState;
  /** The one that it had when it was last looked into. */
  stamp?: string;
}

/** Saves drawings for the page, which knows their files by tokens alone. */
export function answerSaves(host: DesktopHost): Register {
  // Keys are looked up exactly as the page sent them, and a value of any other type simply finds
  // nothing. Entries are not removed, so a token stays valid as long as these handlers do.
  const files = new Map<unknown, PageFile>();
  const turns = new FileTurns();
  const ranges = new RangeReader({
    delay: host.packaged ? undefined : shareDelay(process.env.QUORVEL_PDF_TEST_SHARE),
  });
  // Registering a path twice gives two tokens with separate states. A save through one does not
  // update the other, which then finds the file changed.
  const register: Register = (path, state) => {
    const token = randomUUID();
    files.set(token, { path, state });
    return token;
  };

  const release = (path: string) => ranges.close(path);
  host.events.on("will-quit", () => ranges.closeAll());

  host.messages.handle("desktop:read-range", async (_, token, start, length) => {
    const file = files.get(token);
    // Parts of two files would make no drawing. One that was only added to still holds the page's.
    return file && (await holdsKnown(file)) ? ranges.read(file.path, start, length) : null;
  });

  host.messages.handle("desktop:save", async (_, token, bytes): Promise<SaveResult> => {
    const file = files.get(token);
    if (!file) return NO_FILE;
    if (!(bytes instanceof Uint8Array)) return { ok: false, error: "Nothing to save." };
    // The clock starts before the turn is taken, so the time reported includes waiting for other
    // work on the file.
    const started = performance.now();
    try {
      // The comparison belongs inside the turn: a second save must see the state that the first
      // one stored, or it would take that save for somebody else's change.
      await turns.take(file.path, () => replace(file, bytes, release));
      return { ok: true, ms: Math.round(performance.now() - started) };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  });

  host.messages.handle("desktop:append-update", async (_, token, size, update): Promise<AppendResult> => {
    const file = files.get(token);
    if (!file) return NO_FILE;
    // Check and append share one turn, so no other save from here can come between them. A
    // mismatch tells the page that its update does not fit the file.
    return turns.take(file.path, async () => {
      if (!(await holdsKnown(file))) return { ok: false, error: changedMessage(file.path), mismatch: true };
      const result = await appendUpdate(file.path, size, update);
      await ranges.close(file.path); // it knows the old size
      return result;
    });
  });

  host.messages.handle("desktop:save-as", async (_, bytes, suggestedName, _kind, near): Promise<SavedAs | null> => {
    // Checked before the dialog, so nobody is asked for a place when there is nothing to write.
    if (!(bytes instanceof Uint8Array)) return null;
    const former = files.get(near);
    const folder = former ? dirname(former.path) : host.documents;
    const path = await chooseTarget(host, folder, typeof suggestedName === "string" ? suggestedName : "");
    if (!path) return null;
    try {
      // No known state is compared here, because the person has just chosen this target.
      await turns.take(path, () => atomicWriteReleasing(path, bytes, release));
    } catch (error) {
      const { message } = error as Error;
      await host.dialogs.showMessage({ kind: "error", title: TITLE, message, buttons: ["OK"] });
      return null;
    }
    // The state comes from the bytes written, not from reading the file again. A former token
    // keeps pointing to the former file.
    return { token: register(path, stateOf(bytes)), name: displayName(path) };
  });
  return register;
}

/**
 * Compares, writes, then remembers, and expects to run within the file's turn. Failures are thrown
 * with a text for the person, which the save handler returns as its error.
 */
async function replace(file: PageFile, bytes: Uint8Array, release: (path: string) => unknown): Promise<void> {
  const { path } = file;
  const isSame = await isUnchanged(path, file.state).catch((error: NodeJS.ErrnoException) => {
    // A file that is gone has no foreign changes to lose, so it is written anew.
    if (error.code === "ENOENT") return true;
    throw new Error(saveErrorMessage(path, error));
  });
  if (!isSame) throw new Error(changedMessage(path));
  await atomicWriteReleasing(path, bytes, release);
  // Set only after the write has succeeded. After a failure the next try is still compared with
  // the content known before.
  file.state = stateOf(bytes);
}

/** Whether a file still holds all that the page knows of it. */
async function holdsKnown(file: PageFile): Promise<boolean> {
  try {
    const stamp = await stampOf(file.path);
    // An equal stamp spares the comparison of content. A different one is no proof of change, so
    // the content decides, and the new stamp is stored for the next call. It was taken before the
    // comparison, so a later change shows up again.
    if (stamp !== file.stamp && !(await isKept(file.path, file.state))) return false;
    file.stamp = stamp;
    return true;
  } catch {
    return false; // it was moved or deleted
  }
}

function changedMessage(path: string): string {
  return `${displayName(path)} changed on disk since it was opened, so it was not saved into.`;
}

async function chooseTarget({ dialogs }: DesktopHost, folder: string, suggestedName: string): Promise<string | null> {
  const chosen = await dialogs.saveFile({
    title: "Save drawing as",
    path: join(folder, suggestedFileName(suggestedName, "pdf")),
    filters: [{ name: "PDF drawing", extensions: ["pdf"] }],
  });
  if (!chosen) return null;
  const path = withExtension(chosen, "pdf");
  // If "plan.pdf" was chosen, the dialog knew the final name. If "plan" was chosen, it becomes
  // "plan.pdf", which needs a question of its own when it exists.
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
  // Numbers the save requests, so that a late answer to an older one cannot close the window.
  let lastRequest = 0;

  host.messages.on("desktop:state", (_, state) => {
    const { active: name, dirty } = (state ?? {}) as { readonly active?: unknown; readonly dirty?: unknown };
    active = typeof name === "string" ? name.slice(0, 260) : "";
    isUnsaved = dirty === true;
    window.setTitle(active ? `${active}${isUnsaved ? " *" : ""} - ${TITLE}` : TITLE);
  });
  // What was drawn while it saved is asked about again.
  host.messages.on("desktop:save-all-done", (_, id, isSaved) => {
    // Closing goes through the close request below once more, which lets it pass only if the page
    // has reported a clean state by then.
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
    // Save also returns false: the window stays until the page reports that everything is saved.
    if (button === 0) window.contents.send("desktop:save-all", ++lastRequest);
    return button === 1;
  });
}
