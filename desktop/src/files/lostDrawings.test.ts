import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { startTestShell } from "../startup/testShell";
import { writeJsonSync } from "../window/preferences/jsonFiles";
import { openLostDrawings } from "./lostDrawings";

test("drawings that were unsaved when the application died are opened again, and no others", async () => {
  const { folder, host, shell, window, received } = await startTestShell();
  const noted = () => JSON.parse(readFileSync(join(host.userData, "unsaved.json"), "utf8"));
  const [a, b] = ["a.pdf", "b.pdf"].map((name) => join(folder, name));
  const open = async (path: string) => {
    await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
    await shell.drawings.open(path);
  };
  host.send("desktop:ready", []);
  await open(a);
  await open(b);
  expect(received("desktop:open")).toMatchObject({ name: "b.pdf" });
  host.send("desktop:state", [{ active: "b.pdf", dirty: false, unsaved: ["a.pdf"] }]);
  expect(noted()).toEqual([a]);

  openLostDrawings(shell); // as the next start does
  await expect.poll(() => received("desktop:open")).toMatchObject({ name: "a.pdf" });
  // Another drawing came in front before the draft was back.
  host.send("desktop:state", [{ active: "a.pdf", dirty: false, unsaved: [] }]);
  host.send("desktop:state", [{ active: "b.pdf", dirty: false, unsaved: [], unread: ["a.pdf"] }]);
  expect(noted()).toEqual([a]);
  host.send("desktop:state", [{ active: "a.pdf", dirty: true, unsaved: ["a.pdf"] }]);
  host.dialogs.answers.push(1); // Don't save
  const closing = window.close();
  await vi.waitFor(() => expect(received("desktop:discard-all")).toBe(1)); // or the drafts would be back, too
  expect(window.isOpen).toBe(true);
  host.send("desktop:save-all-done", [1, true]);
  await closing;
  expect(noted()).toEqual([]);
});

test.each(["the window's browser died", "the person logged out", "an update was installed"])(
  "the drawing is there again after %s",
  async (end) => {
    const { folder, host, shell, window, received } = await startTestShell();
    const plan = join(folder, "plan.pdf");
    await writeFile(plan, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
    host.send("desktop:ready", []);
    await shell.drawings.open(plan);
    host.send("desktop:state", [{ active: "plan.pdf", dirty: false, unsaved: [] }]);
    if (end.includes("update")) {
      vi.spyOn(shell.updates, "isRestarting", "get").mockReturnValue(true);
      await window.close();
    } else if (end.includes("logged out")) {
      host.send("desktop:state", [{ active: "plan.pdf", dirty: true, unsaved: ["plan.pdf"] }]);
      const parting = host.partingWork();
      expect(received("desktop:keep-all")).toBe(1);
      host.send("desktop:save-all-done", [1, true]);
      await parting;
      window.events.emit("closed");
    } else window.events.emit("closed");
    expect(JSON.parse(readFileSync(join(host.userData, "unsaved.json"), "utf8"))).toEqual([plan]);
  },
);

test("a drawing whose draft nobody has looked at since the last crash is there again after the next", async () => {
  const { folder, host, shell, window } = await startTestShell();
  host.send("desktop:ready", []);
  const paths = ["a.pdf", "b.pdf"].map((name) => join(folder, name));
  for (const path of paths) {
    await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
    await shell.drawings.open(path);
  }
  host.send("desktop:state", [{ active: "b.pdf", dirty: true, unsaved: ["b.pdf"], unread: ["a.pdf"] }]);
  window.events.emit("closed");
  expect(JSON.parse(readFileSync(join(host.userData, "unsaved.json"), "utf8"))).toEqual(paths);
});

test("the drawing in front is opened again last, and so is in front again", async () => {
  const { folder, host, shell, window } = await startTestShell();
  host.send("desktop:ready", []);
  const paths = ["a.pdf", "b.pdf", "c.pdf"].map((name) => join(folder, name));
  for (const path of paths) {
    await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
    await shell.drawings.open(path);
  }
  const noted = () => JSON.parse(readFileSync(join(host.userData, "unsaved.json"), "utf8"));
  const [a, b, c] = paths;
  host.send("desktop:state", [{ active: "a.pdf", dirty: true, unsaved: ["a.pdf", "b.pdf", "c.pdf"] }]);
  expect(noted()).toEqual([b, c, a]);
  host.send("desktop:state", [{ active: "b.pdf", dirty: true, unsaved: ["a.pdf", "b.pdf", "c.pdf"] }]);
  window.events.emit("closed");
  expect(noted()).toEqual([a, c, b]);
});

test("of two drawings with one name the unsaved one alone is opened again", async () => {
  const { folder, host, shell } = await startTestShell();
  host.send("desktop:ready", []);
  const paths = ["north", "south"].map((place) => join(folder, place, "plan.pdf"));
  for (const path of paths) {
    await mkdir(dirname(path));
    await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
    await shell.drawings.open(path);
  }
  const [north, south] = paths.map((path) => shell.drawings.registry.register(path));
  const files = { active: [north], unsaved: [south], unread: [] };
  host.send("desktop:state", [{ active: "plan.pdf", dirty: false, unsaved: ["plan.pdf"], files }]);
  expect(JSON.parse(readFileSync(join(host.userData, "unsaved.json"), "utf8"))).toEqual([paths[1]]);
  expect(shell.drawings.shown).toEqual([paths[0]]);
});

test("one that the person opens themselves comes once, and in front", async () => {
  const { folder, host, shell, page } = await startTestShell();
  const [a, b, c] = ["a.pdf", "b.pdf", "c.pdf"].map((name) => join(folder, name)) as [string, string, string];
  for (const path of [a, b, c]) await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
  writeJsonSync(join(host.userData, "unsaved.json"), [a, b]);
  openLostDrawings(shell);
  await shell.drawings.open(a, c);
  host.send("desktop:ready", []);
  const opened = () => page.received.flatMap(([name, file]) => (name === "desktop:open" ? [file] : []));
  await expect.poll(opened).toMatchObject([{ name: "b.pdf" }, { name: "a.pdf" }, { name: "c.pdf" }]);
});

test("whoever has moved such a drawing is told how its changes come back", async () => {
  const { folder, host, shell } = await startTestShell();
  writeJsonSync(join(host.userData, "unsaved.json"), [join(folder, "moved.pdf")]);
  openLostDrawings(shell);
  host.send("desktop:ready", []);
  await expect.poll(() => host.dialogs.shown.at(-1)?.message).toContain("Open it under this name");
});
