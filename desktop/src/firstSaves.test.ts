/*
 * Runs the handlers for saving, opening and closing against a fake host and real files in a
 * temporary folder. The tests play the page: they ask or send on its channels, then compare the
 * replies with the disk, the dialogs and the window. The register made in the setup ties it
 * together, since it gives out the tokens that saving accepts. Saves are answered before opens
 * because the opener needs that register.
 */
import { appendFile, mkdtemp, readFile, rm, truncate, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { OpenedFile } from "@quorvel/core/bridge/index";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { stateOf } from "./files/fileState";
import { answerOpens } from "./firstOpens";
import { answerSaves, guardUnsaved, type Register } from "./firstSaves";
import { FakeHost, type FakeWindow } from "./platform/fakeHost";

const bytes = new TextEncoder().encode("new");
let folder: string;
let host: FakeHost;
let register: Register;
let window: FakeWindow;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "first-saves-"));
  host = new FakeHost(folder);
  register = answerSaves(host);
  // No such file exists yet at this point. A test that wants the drawing has to write it before it
  // sends `desktop:ready`.
  answerOpens(host, register, join(folder, "plan.pdf"));
  window = await host.createWindow({} as never);
  guardUnsaved(host, window);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("the page saves to the file that it was given, and to no other", async () => {
  const path = join(folder, "plan.pdf");
  const old = Buffer.from("old");
  await writeFile(path, old);
  // The state comes from the same bytes that are on disk, so the first save finds the file
  // unchanged.
  const token = register(path, stateOf(old));
  // A path is no key in the token map, even when a registered file has it.
  expect(await host.ask("desktop:save", [path, bytes])).toMatchObject({ ok: false });
  expect(await host.ask("desktop:save", [token, "text"])).toEqual({ ok: false, error: "Nothing to save." });
  expect(await readFile(path, "utf8")).toBe("old");
  expect(await host.ask("desktop:save", [token, bytes])).toMatchObject({ ok: true });
  // This passes only because the save before it stored the state of "new". Compared with "old",
  // the file would count as changed.
  expect(await host.ask("desktop:save", [token, bytes])).toMatchObject({ ok: true });
  expect(await readFile(path, "utf8")).toBe("new");

  const others = Buffer.from("someone else's");
  await writeFile(path, others);
  // The second registration gets a token and a state of its own. The first token still expects
  // "new" and is refused.
  register(path, stateOf(others)); // opened once more, but the page stayed with what it had
  const error = "plan.pdf changed on disk since it was opened, so it was not saved into.";
  expect(await host.ask("desktop:save", [token, bytes])).toEqual({ ok: false, error });
  expect(await readFile(path, "utf8")).toBe("someone else's");
  // A missing file holds nothing that could be overwritten, so the save creates it again.
  await rm(path);
  expect(await host.ask("desktop:save", [token, bytes])).toMatchObject({ ok: true });
});

test("a big drawing is read by parts and added to, until somebody else changes it", async () => {
  const path = join(folder, "plan.pdf");
  const size = 2 ** 27;
  const end = "startxref 9 %%EOF\n";
  await writeFile(path, "%PDF");
  // Extending the file fills the gap with zeros, so only its two ends are written by hand. The
  // tail has 18 bytes: 134217728 - 18 = 134217710, and appending it brings the file to exactly
  // `size`.
  await truncate(path, size - end.length);
  await appendFile(path, end);
  host.send("desktop:ready", []);
  await vi.waitUntil(() => window.contents.received.length > 0);
  const [, drawing] = window.contents.received[0] as [string, OpenedFile];
  expect(drawing).toMatchObject({ name: "plan.pdf", bytes: new Uint8Array(), ranged: { size } });

  const { token } = drawing;
  const read = async (start: number) => {
    const part = await host.ask("desktop:read-range", [token, start, 4]);
    return part && new TextDecoder().decode(part as Uint8Array);
  };
  const update = new TextEncoder().encode("more objects startxref 99 %%EOF\n");
  const append = () => host.ask("desktop:append-update", [token, size, update]);
  // New times change no byte, so the reads and the append below must still be accepted.
  await utimes(path, 1, 1); // as some shares do
  // The append is not awaited here, so the first read runs beside it. The last read starts after
  // it has ended and must find the four bytes at the old end.
  const saving = append();
  expect([await read(0), await saving, await read(size)]).toMatchObject(["%PDF", { ok: true }, "more"]);
  // The file has grown by the 32 bytes of the update, so `size` no longer names its end.
  expect(await append()).toMatchObject({ ok: false, mismatch: true });

  const error = "plan.pdf changed on disk since it was opened, so it was not saved into.";
  // A whole save is stricter than a read: the added bytes already count as a change, though the
  // beginning is intact.
  expect(await host.ask("desktop:save", [token, bytes])).toEqual({ ok: false, error });
  expect(await read(0)).toBe("%PDF"); // what was added behind it spoils nothing
  // Cutting off the update restores the content that the token was registered with.
  await truncate(path, size);
  expect(await host.ask("desktop:save", [token, bytes])).toMatchObject({ ok: true });
  await writeFile(path, "another drawing");
  expect(await append()).toEqual({ ok: false, error, mismatch: true });
  expect(await read(0)).toBeNull();
  expect(await host.ask("desktop:read-range", ["another", 0, 4])).toBeNull();
});

test("a drawing without a file is saved where the person says", async () => {
  // The null at the end names no known file, so the dialog starts in the documents folder. The
  // slash in the name becomes an underscore and cannot lead out of it.
  const saveAs = () => host.ask("desktop:save-as", [bytes, "../plan.pdf", "pdf", null]);
  expect(await saveAs()).toBeNull();
  expect(host.dialogs.shown).toMatchObject([{ path: join(host.documents, ".._plan.pdf") }]);
  host.dialogs.answers.push(join(folder, "other"));
  const saved = await saveAs();
  expect(saved).toMatchObject({ name: "other.pdf" });
  expect(await host.ask("desktop:save", [(saved as { token: string }).token, bytes])).toMatchObject({ ok: true });

  // The second answer is the button with index 1, Cancel. The question comes up because the
  // earlier save created other.pdf, while the dialog was told "other".
  host.dialogs.answers.push(join(folder, "other"), 1);
  expect(await saveAs()).toBeNull();
  expect(host.dialogs.shown.at(-1)).toMatchObject({ message: "other.pdf is there already. Replace it?" });
});

test("unsaved markups keep the window open until they are saved or given up", async () => {
  const report = (dirty: boolean) => host.send("desktop:state", [{ active: "plan.pdf", dirty, unsaved: [] }]);
  report(true);
  expect(window.title).toBe("plan.pdf * - Quorvel PDF");
  await window.close();
  expect(window.isOpen).toBe(true);
  expect(host.dialogs.shown).toMatchObject([{ message: "Save the markups on plan.pdf?" }]);

  // Button 0 is Save. The request has number 1, as the unanswered question before it sent none.
  host.dialogs.answers.push(0);
  await window.close();
  expect(window.contents.received).toEqual([["desktop:save-all", 1]]);
  host.send("desktop:save-all-done", [1, false]);
  // The page still counts as unsaved, so this closing asks a third question, and without an answer
  // the window stays.
  host.send("desktop:save-all-done", [1, true]); // with a markup that was drawn meanwhile
  expect([host.dialogs.shown.length, window.isOpen]).toEqual([3, true]);
  report(false);
  // Number 1 is still the latest request, and nothing is unsaved any more, so the window closes
  // without a question.
  host.send("desktop:save-all-done", [1, true]);
  await vi.waitUntil(() => !window.isOpen);
});

test("drawings are opened from dialogs, drops and further starts", async () => {
  for (const name of ["plan", "next", "third"]) await writeFile(join(folder, `${name}.pdf`), name);
  const startAgain = (name: string) =>
    host.events.emit("second-instance", { argv: ["node", "main.mjs", "--new", name], workingFolder: folder });
  const shows = (name: string) =>
    vi.waitFor(() => expect(window.contents.received.at(-1)).toMatchObject(["desktop:open", { name }]));

  startAgain("next.pdf"); // before the page could show the first drawing
  // The pause gives a wrongly early message time to arrive. Without it the empty list would prove
  // little.
  await wait(50);
  expect(window.contents.received).toEqual([]);
  host.send("desktop:ready", []);
  await shows("next.pdf");
  host.dialogs.answers.push([join(folder, "plan.pdf")]);
  host.send("desktop:open-dialog", []);
  await shows("plan.pdf");
  host.send("desktop:open-picked", [join(folder, "third.pdf")]);
  await shows("third.pdf");
  startAgain("plan.pdf");
  await shows("plan.pdf");

  const told = async (picked: unknown) => {
    // The count is taken before sending, so the index points at the dialog still to come and not
    // at an older one.
    const { length } = host.dialogs.shown;
    host.send("desktop:open-picked", [picked]);
    return vi.waitUntil(() => host.dialogs.shown[length]?.message);
  };
  expect(await told("plan.pdf")).toBe("That file cannot be opened here.");
  expect(await told(`${folder}/gone.pdf`)).toBe("gone.pdf could not be found. It may have been moved or deleted.");
});
