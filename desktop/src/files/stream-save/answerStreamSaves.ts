/*
 * Answers the page's messages for saves that arrive in parts. Begin asks for a target and hands
 * out an id, append adds to that save, and end moves the result into place and then notes its use
 * or opens it. Failures to begin or end are shown in the window and answered with null, while a
 * failed append only answers false.
 */
import type { Shell } from "../../startup/shell";
import { displayName } from "../access/paths";
import { StreamSaves } from "./streamSaves";

/** Lets the page save a big file part by part. It knows the save by an id, and never its path. */
export function answerStreamSaves({ host, page, window, drawings }: Shell): void {
  // Only the final move waits for the target's turn. The parts go to a temporary file, so a long
  // save doesn't hold up others that use the target.
  const saves = new StreamSaves((target, move) =>
    drawings.turns.take(target, async () => {
      await drawings.makeWay(target);
      return move();
    }),
  );

  page.answer("desktop:stream-save-begin", async (suggestedName, near, isOpen) => {
    const target = await drawings.chooseTarget({
      title: isOpen === true ? "Save drawing as" : "Save the combined file as",
      suggestedName: typeof suggestedName === "string" ? suggestedName : "Combined",
      kind: "pdf",
      near,
      isOpen: isOpen === true,
    });
    if (!target) return null;
    try {
      return { id: await saves.begin(target), name: displayName(target) };
    } catch (error) {
      window.showError((error as Error).message);
      return null;
    }
  });
  page.answer("desktop:stream-save-append", (id, part) =>
    saves.append(id, part).then(
      () => true,
      () => false, // the page tells the person
    ),
  );
  page.answer("desktop:stream-save-end", async (id, isOpen) => {
    // Asked before the end, which forgets the save at once; the error message below still needs
    // the target.
    const target = saves.targetOf(id);
    if (!target) return null;
    try {
      // This path can differ from the target, since a new file gets another name when its own was
      // taken meanwhile.
      const path = await saves.end(id);
      if (isOpen === true) drawings.noteUse(path);
      else await drawings.openForPage(path);
      return await drawings.savedAs(path);
    } catch (error) {
      window.showError((error as Error).message, target);
      return null;
    }
  });
  page.answer("desktop:stream-save-abort", (id) => saves.abort(id));

  // A page that is gone ends none of its saves.
  host.events.on("contents-created", ({ events }) => {
    events.on("new-document", () => void saves.abortAll());
    events.on("crashed", () => void saves.abortAll());
  });
  // Aborting waits for writes and closes, so here the temporary files are removed synchronously,
  // within the handler.
  host.events.on("will-quit", () => saves.removeAllNow());
}
