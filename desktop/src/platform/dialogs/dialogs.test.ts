import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { Dialogs, MessageBox } from "../desktopHost";
import type { RunTool } from "../system/helperPrograms";
import { fewDialogs } from "./fewDialogs";
import { macDialogs } from "./macDialogs";
import type { QuestionAnswer, WindowQuestion } from "./questionWindow";
import { typedDialogs } from "./typedDialogs";
import { windowsDialogs } from "./windowsDialogs";

const box: MessageBox = {
  kind: "warning",
  title: "Quorvel PDF",
  message: "Save the markups on Größe.pdf?",
  buttons: ["Save", "Don't save", "Cancel"],
};
const anyFile = { title: "Attach", filters: [{ name: "All files", extensions: ["*"] }] };
const open = { title: "Open drawing", filters: [{ name: "PDF drawings", extensions: ["pdf"] }], multiple: true };

test("the dialogs of macOS: texts are arguments, and a failure is a cancel", async () => {
  const run = vi.fn<RunTool>();
  const { showMessage, openFiles, saveFile, chooseFolder } = macDialogs(run);
  const asked = () => [run.mock.lastCall![1].at(-2), JSON.parse(run.mock.lastCall![1].at(-1)!)];
  run.mockResolvedValueOnce({ code: 0, output: "Don't save\n" });
  expect(await showMessage(box)).toBe(1);
  expect(asked()).toMatchObject(["displayDialog", { defaultButton: "Save", cancelButton: "Cancel" }]);
  run.mockResolvedValueOnce({ code: 0, output: '["/plans/a.pdf","/plans/two\\nlines.pdf"]\n' });
  expect(await openFiles(open)).toEqual(["/plans/a.pdf", "/plans/two\nlines.pdf"]);
  expect(asked()[1]).toMatchObject({ ofType: ["pdf"] });
  run.mockResolvedValueOnce({ code: 0, output: '["/plans/LICENCE"]\n' });
  expect(await openFiles(anyFile)).toEqual(["/plans/LICENCE"]);
  expect(asked()[1]).not.toHaveProperty("ofType");
  run.mockResolvedValueOnce({ code: 0, output: '["/plans/b.pdf"]\n' });
  expect(await saveFile({ title: "Save", path: "/plans/a.pdf", filters: [] })).toBe("/plans/b.pdf");
  expect(asked()).toEqual(["chooseFileName", { withPrompt: "Save", folder: "/plans", defaultName: "a.pdf" }]);

  run.mockResolvedValue({ code: 1, output: "" });
  expect([await showMessage(box), await openFiles(open), await chooseFolder(open)]).toEqual([2, [], null]);
});

test("the dialogs of Windows: texts of every language arrive whole", async () => {
  const run = vi.fn<RunTool>();
  const answer = (...values: unknown[]) => {
    const output = Buffer.from(JSON.stringify(values)).toString("base64");
    run.mockResolvedValueOnce({ code: 0, output });
  };
  const { showMessage, openFiles, saveFile, chooseFolder } = windowsDialogs(run, "powershell.exe");
  answer(1);
  expect(await showMessage(box)).toBe(1);
  const [program, , input] = run.mock.lastCall!;
  expect(program).toBe("powershell.exe");
  expect(input).toMatch(/^[ -~]+$/);
  expect(JSON.parse(input!)).toMatchObject({ text: box.message, defaultButton: 0, cancelButton: 2 });
  answer("C:\\Pläne\\a.pdf");
  expect(await openFiles(open)).toEqual(["C:\\Pläne\\a.pdf"]);
  expect(JSON.parse(run.mock.lastCall![2]!)).toMatchObject({ filter: "PDF drawings|*.pdf", multiple: true });
  answer();
  expect(await saveFile({ title: "Save", path: "C:\\a.pdf", filters: [] })).toBeNull();
  answer();
  expect(await chooseFolder(open)).toBeNull();
});

test("a typed path opens drawings only, and replaces no file without a question", async () => {
  const folder = await mkdtemp(join(tmpdir(), "typed-dialogs-"));
  const [plan, notes] = [join(folder, "plan.pdf"), join(folder, "notes.txt")];
  for (const file of [plan, notes]) await writeFile(file, "");
  await mkdir(join(folder, "folder.pdf"));
  const asked: WindowQuestion[] = [];
  const answers: (QuestionAnswer | null)[] = [];
  const { openFiles, saveFile, showMessage } = typedDialogs(async (question) => {
    asked.push(question);
    return answers.shift() ?? { button: question.cancelButton, text: "" };
  });
  const type = (...texts: string[]) => answers.push(...texts.map((text) => ({ button: 0, text })));

  type("plan.pdf", notes, join(folder, "folder.pdf"), join(folder, "gone.pdf"), plan);
  expect(await openFiles(open)).toEqual([plan]);
  expect(asked.splice(0).map(({ detail }) => detail?.slice(0, 18))).toEqual([
    "",
    "A whole path begin",
    "It must be one of ",
    "There is no such f",
    "There is no such f",
  ]);
  type(notes);
  expect(await openFiles(anyFile)).toEqual([notes]);
  const save = () => saveFile({ title: "Save", path: plan, filters: [] });
  type(join(folder, "new.pdf"));
  expect(await save()).toBe(join(folder, "new.pdf"));
  type(plan);
  expect(await save()).toBeNull();
  expect(asked.at(-1)!.message).toBe(`${plan} is there already. Replace it?`);
  type(plan, "");
  expect(await save()).toBe(plan);

  vi.spyOn(console, "error").mockReturnValueOnce();
  answers.push(null);
  expect(await showMessage(box)).toBe(2); // no window could be shown
  await rm(folder, { recursive: true });
});

test("a page can't cover the screen with dialogs", async () => {
  const ends: (() => void)[] = [];
  const shown = vi.fn(() => new Promise<never>((end) => ends.push(() => end(0 as never))));
  const dialogs = fewDialogs({ showMessage: shown, openFiles: shown, saveFile: shown, chooseFolder: shown } as Dialogs);
  const choosing = dialogs.openFiles(open);
  expect([await dialogs.openFiles(open), await dialogs.chooseFolder(open)]).toEqual([[], null]);
  expect([shown.mock.calls.length, dialogs.isOpen]).toEqual([1, true]);
  ends.pop()!();
  await choosing;
  expect(dialogs.isOpen).toBe(false);

  vi.spyOn(console, "error").mockReturnValue();
  const boxes = Array.from({ length: 9 }, () => dialogs.showMessage(box));
  expect(await Promise.race(boxes)).toBe(2); // the last ones are cancelled unseen
  expect(shown).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
});
