import { randomUUID } from "node:crypto";
import { basename, join } from "node:path";
import type { FileToken, SavedAs, SaveResult } from "@quorvel/core/bridge/index";
import { atomicWrite } from "./files/access/atomicWrite";
import type { DesktopHost, DesktopWindow } from "./platform/desktopHost";

/** Saves drawings for the page, which knows their files by tokens alone. Gives the function that makes a token. */
export function answerSaves(host: DesktopHost): (path: string) => FileToken {
  const paths = new Map<unknown, string>();
  const register = (path: string): FileToken => {
    const token = randomUUID();
    paths.set(token, path);
    return token;
  };

  host.messages.handle("desktop:save", async (_, token, bytes): Promise<SaveResult> => {
    const path = paths.get(token);
    if (!path) return { ok: false, error: "This drawing has no file to save to. Use Save As." };
    if (!(bytes instanceof Uint8Array)) return { ok: false, error: "Nothing to save." };
    const started = performance.now();
    try {
      await atomicWrite(path, bytes);
      return { ok: true, ms: Math.round(performance.now() - started) };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  });

  host.messages.handle("desktop:save-as", async (_, bytes, suggestedName): Promise<SavedAs | null> => {
    if (!(bytes instanceof Uint8Array)) return null;
    const path = await host.dialogs.saveFile({
      title: "Save drawing as",
      path: join(host.documents, basename(String(suggestedName))),
      filters: [{ name: "PDF drawing", extensions: ["pdf"] }],
    });
    if (!path) return null;
    try {
      await atomicWrite(path, bytes);
    } catch (error) {
      const { message } = error as Error;
      await host.dialogs.showMessage({ kind: "error", title: "Quorvel PDF", message, buttons: ["OK"] });
      return null;
    }
    return { token: register(path), name: basename(path) };
  });
  return register;
}

/** Asks before the window closes over changes that aren't saved. */
export function guardUnsaved(host: DesktopHost, window: DesktopWindow): void {
  let unsaved = "";
  host.messages.on("desktop:state", (_, state) => {
    const { active, dirty } = (state ?? {}) as { readonly active?: unknown; readonly dirty?: unknown };
    unsaved = dirty === true ? String(active) : "";
  });
  window.onCloseRequest(async () => {
    if (!unsaved) return true;
    const button = await host.dialogs.showMessage({
      kind: "warning",
      title: "Quorvel PDF",
      message: `${unsaved} has changes that are not saved.`,
      buttons: ["Close without saving", "Cancel"],
      defaultButton: 1,
      cancelButton: 1,
    });
    return button === 0;
  });
}
