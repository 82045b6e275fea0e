/*
 * Drives the main window through a test shell: `host.send` plays the page, queued answers play the
 * person at the dialogs, and the window shows the outcome. What a dialog asks comes from the state
 * the page last reported, so reports go before the close they are meant for. Saving is a round
 * trip in which the page answers with the number of the save, and the window closes only if
 * nothing is unsaved by then. The last tests cover the kept window position and the limits on
 * reported state.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { startTestShell } from "../startup/testShell";

test("unsaved markups keep the window open until they are saved or given up", async () => {
  const { host, window, received } = await startTestShell();
  const report = (...unsaved: string[]) =>
    host.send("desktop:state", [{ active: "plan.pdf", dirty: unsaved.length > 0, unsaved }]);
  const asked = () => host.dialogs.shown.length;
  report("plan.pdf");
  expect([window.title, window.edited]).toEqual(["plan.pdf * - Quorvel PDF", true]);
  await window.close(); // Escape
  expect(window.isOpen).toBe(true);
  const detail = "Markups you have not saved are lost if you close without saving.";
  expect(host.dialogs.shown).toMatchObject([{ message: "Save the markups on plan.pdf?", detail }]);

  // Answer 0 has the page save first, so the window is still open when `close` returns and the
  // outcome depends on the reply.
  host.dialogs.answers.push(0);
  await window.close();
  expect(received("desktop:save-all")).toBe(1);
  // The number names the save and the flag says whether it worked. Save 1 failed, so its late
  // success must not close the window.
  host.send("desktop:save-all-done", [1, false]);
  host.send("desktop:save-all-done", [1, true]); // it was answered already
  host.dialogs.answers.push(0);
  await window.close();
  // Save 2 succeeds, but two drawings are unsaved by then, so the window asks again. That is the
  // fourth question, after the Escape, the failed save and this one.
  report("plan.pdf", "site.pdf"); // drawn on while it saved
  host.send("desktop:save-all-done", [2, true]);
  await vi.waitUntil(() => asked() === 4);
  expect(host.dialogs.shown.at(-1)).toMatchObject({
    message: "Save the markups on 2 drawings?",
    detail: `plan.pdf\nsite.pdf\n\n${detail}`,
  });
  expect(window.isOpen).toBe(true);

  host.dialogs.answers.push(0);
  await window.close();
  host.events.emit("second-instance", { argv: [], workingFolder: "/", taken: () => {} }); // its drawings need the window
  // Nothing is unsaved and save 3 succeeds, so the second instance alone is what keeps the window
  // open.
  report();
  host.send("desktop:save-all-done", [3, true]);
  // Gives a wrong close the time to happen, since the reply is handled without anything to await.
  await wait(20);
  expect(window.isOpen).toBe(true);

  report("plan.pdf");
  host.dialogs.answers.push(0);
  await window.close();
  report();
  host.send("desktop:save-all-done", [4, true]);
  await vi.waitUntil(() => !window.isOpen);
  // Four questions up to save 2, then one each for saves 3 and 4: a save that leaves nothing
  // unsaved closes without another.
  expect(asked()).toBe(6);
});

test("work on files keeps the window open until it is done or given up", async () => {
  const { host, window } = await startTestShell();
  const report = (unfinished: string[], unsaved: string[] = []) =>
    host.send("desktop:state", [{ active: "", dirty: false, unsaved, unfinished }]);
  report(["OCR is not finished."], ["plan.pdf"]);
  // The questions come in turn: 1 gives up the markups, then 0 keeps the window open for the
  // unfinished work.
  host.dialogs.answers.push(1, 0);
  await window.close();
  expect(host.dialogs.shown).toMatchObject([
    { message: "Save the markups on plan.pdf?" },
    { message: "OCR is not finished. Close all the same?" },
  ]);
  expect(window.isOpen).toBe(true);
  // Without unsaved drawings only the second question is left, which makes three in all.
  report(["OCR is not finished."]);
  host.dialogs.answers.push(1);
  await window.close();
  expect([window.isOpen, host.dialogs.shown.length]).toEqual([false, 3]);
});

test("a window that closes asks its page first whether somebody is typing there", async () => {
  const { host, window, page } = await startTestShell();
  host.send("desktop:ready", []);
  host.send("desktop:state", [{ active: "plan.pdf", dirty: false, unsaved: [] }]);
  // Not awaited yet, because the page has to send its new state while the window is still closing.
  const closing = window.close();
  await vi.waitFor(() => expect(page.received.at(-1)?.[0]).toBe("desktop:report"));
  host.send("desktop:state", [{ active: "plan.pdf", dirty: true, unsaved: ["plan.pdf"] }]);
  await closing;
  // The state before the close had nothing unsaved, so the one question must come from the state
  // sent during it. No answer is queued, and the window stays.
  expect([window.isOpen, host.dialogs.shown.length]).toEqual([true, 1]);
});

test("the window opens next time where it was", async () => {
  const { host, window } = await startTestShell();
  window.bounds = { x: 10, y: 20, width: 900, height: 600 };
  window.windowState = "maximized";
  await window.close();
  // Read right after the close, so the file has to be written by the time `close` is done.
  const kept = JSON.parse(await readFile(join(host.userData, "window-state.json"), "utf8"));
  expect(kept).toEqual({ bounds: window.bounds, maximized: true });
});

test("the title takes only so much of what the page reports", async () => {
  const { host, shell, window } = await startTestShell();
  // The name is cut from 300 to 260 characters and the list from 61 entries to 50. "yes" is not
  // `true`, so the title gets no star.
  host.send("desktop:state", [{ active: "n".repeat(300), dirty: "yes", unsaved: [...Array(60).fill("a.pdf"), 7] }]);
  expect(window.title).toBe(`${"n".repeat(260)} - Quorvel PDF`);
  expect(shell.window.state.unsaved).toHaveLength(50);
  // A state that is no object counts as empty, and the earlier name is dropped rather than kept.
  host.send("desktop:state", ["plan.pdf"]);
  expect([window.title, window.edited]).toEqual(["Quorvel PDF", false]);
});
