/*
 * Ends the application or its page in different ways and reads from `open-drawings.json` what the
 * next start would open. Tabs are written as short marks such as "a*! b": `shellWith` turns them
 * into the report that a page sends, and `noted` turns the file back into them. Calling
 * `openLostDrawings` on a running shell plays the next start.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { startTestShell, type TestShell } from "../startup/testShell";
import { writeJsonSync } from "../window/preferences/jsonFiles";
import { openLostDrawings } from "./lostDrawings";

type Names = readonly string[];

/** A shell whose page has these drawings open, and says which one is in front (*), unsaved (!) or not looked at yet (?). */
async function shellWith(names: Names) {
  const app = await startTestShell();
  const pathOf = (name: string) => join(app.folder, `${name}.pdf`);
  const report = (tabs: string) => {
    const tokens = (mark: string) =>
      tabs
        .split(" ")
        .filter((tab) => tab.includes(mark))
        .map((tab) => app.shell.drawings.registry.register(pathOf(tab[0]!)));
    // Each tab includes the empty mark, so this takes all of them in their order. Pages count from
    // 1: in "a b c", b is on page 2.
    const open = tokens("").map((token, place) => ({ token, page: place + 1 }));
    const files = { open, active: tokens("*"), unsaved: tokens("!"), unread: tokens("?") };
    app.host.send("desktop:state", [{ active: "", dirty: false, unsaved: files.unsaved, files }]);
  };
  for (const name of names) await writeFile(pathOf(name), "%PDF-1.7\nstartxref\n9\n%%EOF\n");
  app.host.send("desktop:ready", []);
  await app.shell.drawings.open(...names.map(pathOf));
  return { ...app, pathOf, report };
}

/** What the next start opens: "a*! b" */
function noted({ host, folder }: TestShell): string {
  // The marks come out in a fixed order, first * and then !, whatever order a report had them in.
  const drawings: { path: string; isInFront: boolean; isUnsaved: boolean }[] = JSON.parse(
    readFileSync(join(host.userData, "open-drawings.json"), "utf8"),
  );
  const name = (path: string) => path.slice(folder.length + 1, -".pdf".length);
  return drawings
    .map(({ path, isInFront, isUnsaved }) => name(path) + (isInFront ? "*" : "") + (isUnsaved ? "!" : ""))
    .join(" ");
}

const opened = ({ page }: TestShell) =>
  page.received.flatMap(([channel, file]) => (channel === "desktop:open" ? [file as { name: string }] : []));

test("all drawings that were open when the application died come back: first the one in front, the others behind it", async () => {
  const app = await shellWith(["a", "b", "c"]);
  app.report("a! b* c");
  expect(noted(app)).toBe("a! b* c");

  const before = opened(app).length;
  openLostDrawings(app.shell); // as the next start does
  await expect.poll(() => opened(app).length).toBe(before + 3);
  const token = app.shell.drawings.registry.register(app.pathOf("b"));
  // b was in front, so it is sent first. a stood to its left and is told to go before b's token; c
  // was the last tab, so there is none for it to go before.
  expect(opened(app).slice(before)).toMatchObject([
    { name: "b.pdf", comesBack: { page: 2, behind: null } },
    { name: "a.pdf", comesBack: { page: 1, behind: { before: token } } },
    { name: "c.pdf", comesBack: { page: 3, behind: { before: null } } },
  ]);
});

test("what could not be noted on a full disk is noted once there is room again", async () => {
  const app = await shellWith(["a", "b"]);
  const file = join(app.host.userData, "open-drawings.json");
  rmSync(file, { force: true });
  // A folder under the file's name makes the write fail, whatever rights the test runs with.
  mkdirSync(file); // nothing can take its place
  const told = vi.spyOn(console, "error").mockImplementation(() => {});
  app.report("a! b*");
  expect(told).toHaveBeenCalledOnce();
  rmSync(file, { recursive: true });
  // The same report is enough: a list is remembered as written only after the write succeeded, so
  // this one isn't skipped as a repetition.
  app.report("a! b*");
  expect(noted(app)).toBe("a! b*");
  told.mockRestore();
});

test("a drawing that ends the application at once is opened again by itself only as long as it has unsaved markups", async () => {
  // Only `setTimeout` is replaced, so that the ten seconds can be skipped while work on files goes
  // on as usual. It has to happen before the note sets its timer.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const app = await shellWith(["a", "b", "c", "d"]);
  app.report("a! b* c d");
  await app.page.reload();
  openLostDrawings(app.shell);
  expect(noted(app)).toBe("a! c d"); // b is the first to open
  app.report("a! b* c");
  // a, b and c are open and d is next in line, so any of them could be what ends the application.
  // Only a stays, for its unsaved markups.
  expect(noted(app)).toBe("a!");
  vi.advanceTimersByTime(10_000);
  // Once the time has passed all are taken for sound, and d is noted though it is still waiting.
  expect(noted(app)).toBe("a! b* c d");
  vi.useRealTimers();
});

test("whoever closes the window finds nothing open at the next start, but for drafts that they never saw", async () => {
  const app = await shellWith(["a", "b"]);
  app.report("a! b*");
  await app.page.reload();
  app.host.send("desktop:ready", []);
  app.report("a? b*");
  // The page reports a as unread, not as unsaved. It was unsaved when the former page went and
  // nobody has looked at its draft since, so it keeps its mark.
  expect(noted(app)).toBe("a! b*");
  await app.window.close();
  expect(noted(app)).toBe("a!");
  // Reports that arrive while the window is closing are ignored, or they would bring b back into
  // the note.
  app.report("a b*"); // the page goes
  expect(noted(app)).toBe("a!");
});

test("drawings are there again after an update, when the person logs out, and when the browser died", async () => {
  const other = await shellWith(["a", "b"]);
  other.report("a* b!");
  // The note is rewritten on "closing" alone. A window that goes without it leaves the last report
  // in the file.
  other.window.events.emit("closed");
  expect(noted(other)).toBe("a* b!");

  const app = await shellWith(["a", "b"]);
  app.report("a* b!");
  const parting = app.host.partingWork();
  expect(app.received("desktop:keep-all")).toBe(1);
  // The answer carries the number 1 that the page was asked with.
  app.host.send("desktop:save-all-done", [1, true]);
  await parting;
  expect(noted(app)).toBe("a* b!");
  app.report("a* b");
  // Nothing is unsaved here, so a plain closing would leave the note empty. During a restart for
  // an update it keeps all open drawings.
  vi.spyOn(app.shell.updates, "isRestarting", "get").mockReturnValue(true);
  await app.window.close();
  expect(noted(app)).toBe("a* b");
});

test("one that the person opens themselves comes once, and in front", async () => {
  const app = await startTestShell();
  const [a, b, c] = ["a", "b", "c"].map((name) => join(app.folder, `${name}.pdf`)) as [string, string, string];
  for (const path of [a, b, c]) await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
  writeJsonSync(join(app.host.userData, "open-drawings.json"), [{ path: a }, { path: b, isInFront: true }]);
  openLostDrawings(app.shell);
  await app.shell.drawings.open(a, c);
  app.host.send("desktop:ready", []);
  // b was in front in the last run, but a and c were asked for by the person and go first. a is in
  // both lists and still comes once.
  await expect.poll(() => opened(app)).toMatchObject([{ name: "a.pdf" }, { name: "c.pdf" }, { name: "b.pdf" }]);
  expect(opened(app).map((file) => "comesBack" in file)).toEqual([false, false, true]);
});

test("what hasn't come back yet does so in the next page, and its unsaved markups in the next run", async () => {
  const app = await startTestShell();
  const paths = ["a", "b", "gone"].map((name) => join(app.folder, `${name}.pdf`));
  for (const path of paths.slice(0, 2)) await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
  // As a former version has noted them.
  const formerFile = join(app.host.userData, "unsaved.json");
  writeJsonSync(formerFile, paths);
  // The former file is read only where the newer one has nothing to give, so that one has to go
  // first.
  rmSync(join(app.host.userData, "open-drawings.json"), { force: true });
  openLostDrawings(app.shell);
  // Bare paths count as unsaved, and "gone" is noted too, as nobody has tried to open it yet.
  expect([noted(app), existsSync(formerFile)]).toEqual(["a! b! gone!", false]);
  app.host.send("desktop:ready", []);
  app.host.send("desktop:state", [{ active: "", dirty: false, unsaved: [] }]);
  await expect.poll(() => opened(app).length).toBe(2);
  await app.page.reload();
  app.host.send("desktop:ready", []);
  // The page never reported the two as open, so they still wait and are sent again to the next
  // page: 2 + 2.
  await expect.poll(() => opened(app).length).toBe(4);
  await app.window.close();
  // "gone" was dropped when opening it failed. The others are unsaved and unopened, which even
  // closing the window keeps.
  expect(noted(app)).toBe("a! b!");
});

test("whoever has moved an unsaved drawing is told how its changes come back", async () => {
  const { folder, host, shell } = await startTestShell();
  writeJsonSync(join(host.userData, "open-drawings.json"), [{ path: join(folder, "moved.pdf"), isUnsaved: true }]);
  openLostDrawings(shell);
  host.send("desktop:ready", []);
  await expect.poll(() => host.dialogs.shown.at(-1)?.message).toContain("Open it under this name");
});
