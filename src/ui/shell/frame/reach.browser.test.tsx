/*
 * Runs the enabled commands one after the other on an open drawing and measures the views that
 * they bring up for parts that cannot be reached. A view is known by its name and measured when it
 * first appears, in several window sizes and interface scales. After each command the page is
 * brought back to the plain viewer, because the next one starts from there. The findings go into a
 * text file and are not asserted.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { appStore } from "@app/state/app-store/appStore";
import { setInterfaceScale } from "@app/state/interface-options/interfaceOptions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { allCommands } from "@app/ui/menus/testCommands";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { test } from "vitest";
import { page, server, userEvent } from "vitest/browser";
import { unreachable } from "./unreachable";
import { showFrame } from "./testFrame";

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
const VIEWS = "dialog[open], .pop, .panel, .card, [role=dialog]";
const views = () => {
  const shown = [...document.querySelectorAll<HTMLElement>(VIEWS)].filter((view) => view.checkVisibility());
  const dialogs = shown.filter((view) => view.matches("dialog"));
  // An open dialog hides the rest from the survey: only the last one in document order counts, and
  // panels or cards beside it wait until it is closed.
  return dialogs.length > 0 ? shown.filter((view) => view === dialogs.at(-1)) : shown;
};
const nameOf = (view: Element) =>
  view.getAttribute("aria-label") ?? view.querySelector("h2")?.textContent ?? view.className;

test("explore", { timeout: 900_000 }, async () => {
  const end = await showFrame();
  await openBytes(testDrawing(["Door 7", "", "Roof"]), "A drawing with a rather long name for its file, revision C.pdf");
  await wait(1500);
  const seen = new Set<string>();
  const faults: string[] = [];
  // The pattern is tied to the start of a label but not to its end, so "Save" passes over longer
  // labels that begin with it, too.
  const skip = /^(Open|Open as a set|Open set file|Load markups|Print|Exit|Full screen|Save|Create PDF|Download|Export m|Markups summary|Work together|Close drawing|Open the sample)/;
  const start = performance.now();
  for (const command of allCommands()) {
    if (command.disabled || skip.test(command.label) || command.kind === "setting") continue;
    const before = new Set(views().map(nameOf));
    try { command.run(); } catch (error) { faults.push(`${command.label} throws ${error}`); }
    // Waits at most 8 times 40 ms, so 320 ms, for a name that was not there before the command. A
    // command that shows nothing costs just that.
    for (let i = 0; i < 8 && !views().some((view) => !before.has(nameOf(view))); i++) await wait(40);
    const fresh = views().filter((view) => !seen.has(nameOf(view)));
    if (fresh.length > 0) {
      await wait(500);
      for (const [width, height] of [[1440, 900], [1024, 768], [768, 1024]] as const) {
        for (const scale of [100, 150] as const) {
          await page.viewport(width, height);
          setInterfaceScale(scale);
          await wait(150);
          for (const view of views()) {
            if (seen.has(nameOf(view))) continue;
            for (const fault of unreachable(view)) faults.push(`${nameOf(view)} @${width}x${scale}: ${fault}`);
          }
        }
      }
      // Names are added only after all six layouts, three sizes by two scales. Added earlier, they
      // would make the loop above skip the view in the remaining layouts.
      for (const view of views()) seen.add(nameOf(view));
      await page.viewport(1300, 900);
      setInterfaceScale(100);
      await wait(50);
    }
    // One Escape may close only the topmost view, so up to three are sent.
    for (let i = 0; i < 3 && document.querySelector("dialog[open], .pop"); i++) await userEvent.keyboard("{Escape}");
    const stuck = document.querySelector<HTMLDialogElement>("dialog[open]");
    if (stuck) {
      faults.push(`Escape leaves "${nameOf(stuck)}" open`);
      stuck.querySelector<HTMLElement>("[aria-label=Close]")?.click();
      await wait(100);
    }
    // A mode that the command switched on would otherwise still be on for the next one.
    viewerStore.set({ dialog: null, readMode: false, presentation: false, help: false });
    if (appStore.get().doc.phase !== "ready") { faults.push(`${command.label} lost the drawing`); await openBytes(testDrawing(["Door"]), "b.pdf"); await wait(500); }
  }
  await server.commands.writeFile("dist/reach.txt", [`${Math.round((performance.now() - start) / 1000)} s`, [...seen].join(" | "), ...faults].join("\n"));
  await end();
});
