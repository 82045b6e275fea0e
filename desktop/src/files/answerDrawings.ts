/*
 * Connects the page's messages about drawings to the shell's drawings, host and window. The page
 * names a file by something it picked, by a token or by a key of the recent list, and a path is
 * found for it here or in drawings. Picked paths must pass isAcceptablePickedPath before they are
 * opened or noted. Messages taken with page.on get no reply, while those taken with page.answer
 * give the page a result.
 */
import type { Shell } from "../startup/shell";
import { isAcceptablePickedPath } from "./access/paths";
import { findSetMember } from "./beside-drawing/setMembers";

/** Answers what the page asks of drawings and their files. */
export function answerDrawings({ host, page, window, drawings }: Shell): void {
  const { recent } = drawings;
  host.pickFilesIn(() => drawings.folderOfShown());
  page.on("desktop:open-dialog", () => void drawings.chooseAndOpen());
  page.on("desktop:open-picked", async (file) => {
    const path = await host.pickedPath(file);
    // The check takes any value, so a pick without a path also ends in the message below.
    if (isAcceptablePickedPath(path, host.platform)) return drawings.openForPage(path);
    const detail = "Only PDF files on this computer or a network share can be opened.";
    window.showError("That file cannot be opened here.", detail);
  });
  page.answer("desktop:token-of", async (file, setMember) => {
    const picked = await host.pickedPath(file);
    // With null the picked file itself is meant; otherwise it is a set, and its member goes
    // through the same check.
    const path = setMember === null ? picked : await findSetMember(picked, setMember);
    return isAcceptablePickedPath(path, host.platform) ? drawings.notePicked(path) : null;
  });
  page.answer("desktop:has-file", (token) => drawings.hasFile(token));
  page.answer("desktop:has-changed", (token, seen) => drawings.hasChanged(token, seen));
  page.answer("desktop:recent", () => recent.list());
  page.on("desktop:open-recent", (key) => {
    const path = recent.pathOf(key);
    if (path) void drawings.openForPage(path);
  });
  recent.events.on("changed", () => {
    // A page that isn't ready is sent nothing, but it can ask for the list under the same name.
    if (page.isReady) page.send("desktop:recent", recent.list());
  });
  page.on("desktop:keep-sheet", (token, seen, look) => {
    const path = drawings.registry.resolve(token);
    if (!path) return;
    // In turn, so that no save comes between the look at the file and the keeping.
    drawings.turns.read(path, () => drawings.keptSheets.keep(path, seen, look)).catch(() => {}); // the next start draws it
  });
  page.answer("desktop:read-range", (...range) => drawings.readRange(...range));
  page.answer("desktop:save", (...save) => drawings.save(...save));
  page.answer("desktop:append-update", (...update) => drawings.append(...update));
  page.answer("desktop:save-as", (...save) => drawings.saveAs(...save));
  host.finishFirst(() => drawings.turns.settled());
  host.events.on("will-quit", () => void drawings.ranges.closeAll());
}
