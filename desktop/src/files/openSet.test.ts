/*
 * Takes the open-set note through a crash and a normal close in one test shell. The page sends its
 * set, a second `keepOpenSet` reads the note back from disk, and closing the window must leave
 * null in the file.
 */
import { readFileSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { startTestShell } from "../startup/testShell";
import { keepOpenSet } from "./openSet";

test("after a crash the page gets its set with the drawings that are still there, and after closing the window none", async () => {
  const app = await startTestShell();
  const { host, shell, folder, window } = app;
  const paths = ["a.pdf", "b.pdf"].map((name) => join(folder, name));
  for (const path of paths) await writeFile(path, "%PDF-1.7\nstartxref\n9\n%%EOF\n");
  const [a, b] = paths.map((path) => shell.drawings.registry.register(path));
  // The last two entries are no known drawings. They come back as null, so the list keeps its four
  // places.
  host.send("desktop:keep-set", ["the set", [a, b, "/etc/secret.pdf", null]]);
  rmSync(paths[1]!);
  keepOpenSet(shell); // as the next start does
  const kept = { text: "the set", files: [{ token: a, name: "a.pdf" }, null, null, null] };
  expect(await host.ask("desktop:kept-set", [])).toEqual(kept);

  host.send("desktop:ready", []);
  host.send("desktop:open-known", [a]);
  await vi.waitFor(() => expect(app.received("desktop:open")).toMatchObject({ name: "a.pdf" }));
  await window.close();
  // The closing handler has already written null, and this late message must not put the set back.
  host.send("desktop:keep-set", ["the set", [a]]); // the page goes
  expect(JSON.parse(readFileSync(join(host.userData, "open-set.json"), "utf8"))).toBeNull();
});
