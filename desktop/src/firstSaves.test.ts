import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { answerSaves, guardUnsaved } from "./firstSaves";
import { FakeHost } from "./platform/fakeHost";

const bytes = new TextEncoder().encode("new");
let folder: string;
let host: FakeHost;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "first-saves-"));
  host = new FakeHost(folder);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("the page saves to the file that it was given, and to no other", async () => {
  const path = join(folder, "plan.pdf");
  await writeFile(path, "old");
  const token = answerSaves(host)(path);
  expect(await host.ask("desktop:save", [path, bytes])).toMatchObject({ ok: false });
  expect(await host.ask("desktop:save", [token, "text"])).toEqual({ ok: false, error: "Nothing to save." });
  expect(await readFile(path, "utf8")).toBe("old");
  expect(await host.ask("desktop:save", [token, bytes])).toMatchObject({ ok: true });
  expect(await readFile(path, "utf8")).toBe("new");
});

test("a drawing without a file is saved where the person says", async () => {
  answerSaves(host);
  expect(await host.ask("desktop:save-as", [bytes, "../plan.pdf", "pdf", null])).toBeNull();
  expect(host.dialogs.shown).toMatchObject([{ path: join(host.documents, "plan.pdf") }]);
  host.dialogs.answers.push(join(folder, "other.pdf"));
  const saved = await host.ask("desktop:save-as", [bytes, "plan.pdf", "pdf", null]);
  expect(saved).toMatchObject({ name: "other.pdf" });
  expect(await host.ask("desktop:save", [(saved as { token: string }).token, bytes])).toMatchObject({ ok: true });
});

test("unsaved changes keep the window open until the person gives them up", async () => {
  const window = await host.createWindow({} as never);
  guardUnsaved(host, window);
  host.send("desktop:state", [{ active: "plan.pdf", dirty: true, unsaved: ["plan.pdf"] }]);
  await window.close();
  expect(window.isOpen).toBe(true);
  expect(host.dialogs.shown).toMatchObject([{ message: "plan.pdf has changes that are not saved." }]);
  host.dialogs.answers.push(0);
  await window.close();
  expect(window.isOpen).toBe(false);
});
