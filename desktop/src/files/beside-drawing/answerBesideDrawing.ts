/*
 * Answers the page's requests for files near a drawing. One SideFolder holds the picked folder for
 * the side messages, so a pick has to come before reads and writes. Siblings are found from a
 * drawing's token, members of a set from the picked set file. Both ways of opening end in
 * drawings.openForPage or in the same message.
 */
import type { Shell } from "../../startup/shell";
import { chooseSharedFolder } from "../folderDialogs";
import { findSetMember, findSetMembers, readSetMember } from "./setMembers";
import { listSiblings, siblingPath } from "./siblings";
import { SideFolder } from "./sideFolder";

/** Lets the page reach a few files beside a drawing: the markups of its reviewers, its siblings, and members of a set. */
export function answerBesideDrawing(shell: Shell): void {
  const { host, page, window, drawings } = shell;
  const side = new SideFolder(() => page.send("desktop:side-changed"));
  // The dialog is handed over as a function, so that pick can refuse a bad drawing name before
  // anything is shown.
  page.answer("desktop:side-pick", (drawing) => side.pick(drawing, () => chooseSharedFolder(shell)));
  page.answer("desktop:side-list", () => side.list());
  page.answer("desktop:side-size", (name) => side.size(name));
  page.answer("desktop:side-read", (name) => side.read(name));
  page.answer("desktop:side-write", (name, text) => side.write(name, text));
  page.on("desktop:side-stop", () => side.stop());

  const refuseToOpen = () => {
    const detail = "It is no longer in the folder, or is not a plain PDF file.";
    window.showError("That drawing cannot be opened from here.", detail);
  };
  page.answer("desktop:siblings-list", (token) => {
    const drawing = drawings.registry.resolve(token);
    return drawing ? listSiblings(drawing) : [];
  });
  page.on("desktop:siblings-open", async (token, name) => {
    const drawing = drawings.registry.resolve(token);
    // An unknown token gives no path either, and so ends in refuseToOpen.
    const path = drawing && (await siblingPath(drawing, name));
    if (path) return drawings.openForPage(path);
    refuseToOpen();
  });

  page.on("desktop:set-member-open", async (setFile, relativePath) => {
    const path = await findSetMember(await host.pickedPath(setFile), relativePath);
    if (path) return drawings.openForPage(path);
    refuseToOpen();
  });
  page.answer("desktop:set-member-read", async (setFile, relativePath, probe) =>
    readSetMember(await host.pickedPath(setFile), relativePath, probe === true),
  );
  page.answer("desktop:set-member-find", async (setFile, names) =>
    findSetMembers(await host.pickedPath(setFile), names),
  );
}
