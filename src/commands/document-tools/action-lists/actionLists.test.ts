/*
 * Exercises the checks, the import, the kept list and the recorder of custom tools together, over
 * a Map in place of localStorage. The modules keep their state between tests, so the list is
 * emptied before each one. Another window is played by writing to the Map directly, which leaves
 * the list in memory behind what is stored. What the recorder tells people is read from the toast
 * in appStore.
 */
import { appStore } from "@app/state/app-store/appStore";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { STEP_TOOLS, toolByKind } from "../steps/stepTools";
import { exportActionList, importActionList } from "./actionFile";
import { actionLists, deleteAction, reloadActionLists, renameAction, setActionLists } from "./actionLists";
import { checkAction, checkStepOptions } from "./checkAction";
import { recordStamp, recordStep, saveRecordedTool, startRecording } from "./recorder";

/**
 * Goes through checkAction, so the tool has an id and complete options. Storing and reading it
 * again then gives an equal object, which the comparisons below rely on.
 */
const action = (name: string, steps: readonly unknown[] = [{ kind: "flatten" }]) => {
  const checked = checkAction({ name, steps });
  if ("message" in checked) throw new Error(checked.message);
  return checked.value;
};

const stored = new Map<string, string>();
const storage = { getItem: (key: string) => stored.get(key) ?? null, setItem: stored.set.bind(stored) };

beforeEach(() => {
  vi.stubGlobal("localStorage", storage);
  // Must come after the stub, because it writes to localStorage. A write that succeeds also clears
  // the mark that a refused one in an earlier test may have left.
  setActionLists([]);
});
afterEach(() => vi.unstubAllGlobals());

test.each([
  ["watermark", [], "Watermark: options must be an object"],
  ["watermark", { colour: 1 }, 'Watermark: unknown option "colour"'],
  ["watermark", { size: "5" }, "Watermark: Size (pt) is out of range"],
  ["watermark", { size: Number.NaN }, "Watermark: Size (pt) is out of range"],
  ["watermark", { behind: 1 }, "Watermark: Behind the drawing must be on or off"],
  ["bates", { position: "x".repeat(600) }, "Bates numbers: Position must be text of at most 500 characters"],
  ["bates", { position: "middle" }, "Bates numbers: Position has an unknown choice"],
])("options of %s that can't be (%#)", (kind, options, message) => {
  expect(checkStepOptions(toolByKind(kind)!, options)).toEqual({ message });
});

test("an action holds all options of its steps, and an id that can be stored", () => {
  // The space and the exclamation mark make the id unfit, so a new one is given instead of a
  // refusal. The missing allowSigned comes from the defaults.
  const checked = checkAction({ id: "bad id!", name: " Plans ", steps: [{ kind: "pdfa", options: { part: "3b" } }] });
  expect(checked).toEqual({
    value: {
      id: expect.stringMatching(/^a[a-z0-9]+$/),
      name: "Plans",
      steps: [{ kind: "pdfa", options: { part: "3b", allowSigned: false } }],
    },
  });
  expect(checkAction({ name: "Plans", steps: [{ kind: "print" }] })).toEqual({
    message: 'Plans: unknown step "print"',
  });
});

test("an imported action takes the place of the one with its name, and nothing is taken from a list with a fault", () => {
  const [plans, other] = [action("Plans"), action("Other")];
  const file = exportActionList([action("Plans", [{ kind: "ocr" }]), action("plans")]);
  const imported = importActionList(file, [plans, other]);
  if ("message" in imported) throw new Error(imported.message);
  expect(imported.actions.map(({ name, steps }) => [name, steps[0].kind])).toEqual([
    ["Plans", "ocr"],
    ["Other", "flatten"],
    ["plans", "flatten"],
  ]);
  // The tool from the file had an id of its own, which gives way to that of the tool it replaces.
  expect(imported.actions[0].id).toBe(plans.id);

  // With 28 tools in the list, "a" and "b" fill it to 30 and "c" is refused. The whole import then
  // fails, including the two that had room.
  const full = Array.from({ length: 28 }, (_, index) => action(`Tool ${index}`));
  const more = exportActionList(["a", "b", "c"].map((name) => action(name)));
  expect(importActionList(more, full)).toEqual({ message: "At most 30 actions" });
  expect(importActionList("{", [])).toEqual({ message: "That file is not valid JSON" });
  expect(importActionList("{}", [])).toEqual({ message: "That file is not a Quorvel action list" });
});

test("names are told apart without regard to case", () => {
  const [plans, other] = [action("Plans"), action("Other")];
  setActionLists([plans, other]);
  expect(renameAction(other.id, " ")).toBe("A name of 1 to 60 characters");
  expect(renameAction(other.id, "PLANS")).toBe("Another tool has that name");
  expect(actionLists()).toEqual([plans, other]);
});

test("a list that the browser refuses stays in view, and one with faults is read without them", () => {
  const plans = action("Plans");
  // The write throws here, which has to come out as false and not as an error.
  vi.stubGlobal("localStorage", { ...storage, setItem: () => expect.unreachable() });
  expect(setActionLists([plans])).toBe(false);
  // Reading again must not drop the tool that stands in memory alone: the stored list doesn't have
  // it.
  reloadActionLists();
  expect(actionLists()).toEqual([plans]);

  vi.stubGlobal("localStorage", storage);
  // This write succeeds and so lifts the mark of the refused one. Without it the reload below
  // would do nothing.
  setActionLists([]);
  // "print" is no known step, so the first tool is dropped on reading and the second stays.
  stored.set("quorvel.batchActions.v1", JSON.stringify([{ name: "Bad", steps: [{ kind: "print" }] }, plans]));
  reloadActionLists();
  expect(actionLists()).toEqual([plans]);
});

test("what another window has added since stays when one is deleted, renamed or recorded here", () => {
  const [plans, other, theirs] = [action("Plans"), action("Other"), action("Theirs")];
  for (const change of [
    () => deleteAction(plans.id),
    () => renameAction(other.id, "Renamed"),
    () => {
      startRecording();
      recordStep("ocr", {});
      return saveRecordedTool("Issue");
    },
  ]) {
    setActionLists([plans, other]);
    // Only the stored text gets the third tool. A change that started from the list in memory
    // would write two tools back and lose it.
    stored.set("quorvel.batchActions.v1", JSON.stringify([plans, other, theirs]));
    // Null means that the change was made and stored, so the next line can't pass on a change that
    // was refused.
    expect(change()).toBeNull();
    expect(actionLists()).toContainEqual(theirs);
  }
});

test("a list that is on screen takes over what another window stores, so that no change here undoes it", async () => {
  // The listener for changes from elsewhere is attached while the module loads. The module
  // therefore has to be loaded afresh once addEventListener leads to this target; the copy
  // imported at the top wouldn't hear the event.
  const window = new EventTarget();
  vi.stubGlobal("addEventListener", window.addEventListener.bind(window));
  vi.resetModules();
  const here = await import("./actionLists");
  const [plans, theirs] = [action("Plans"), action("Theirs")];
  here.setActionLists([plans]);
  stored.set("quorvel.batchActions.v1", JSON.stringify([plans, theirs]));
  window.dispatchEvent(Object.assign(new Event("storage"), { key: "quorvel.batchActions.v1" }));
  expect(here.actionLists()).toEqual([plans, theirs]);
});

test("what is recorded becomes a custom tool, and what a step can't hold is named", () => {
  recordStep("ocr", {}); // nobody records yet
  expect(saveRecordedTool("Issue")).toBe("No steps were recorded");
  startRecording();
  // The header's size goes into the step, so the toast doesn't name it, while the Bates step below
  // has no place for a size and has 14 named.
  const margins = { top: 1, bottom: 1, left: 1, right: 1 };
  const look = { font: "Courier", size: 12, colour: [1, 0, 0] } as const;
  recordStamp(
    { kind: "Header", margins, texts: { "top-centre": "A", "top-left": "B" }, look, pages: { range: "2" } },
    true,
  );
  expect(appStore.get().toast?.text).toBe(
    "Recorded Header and footer (not kept: page range, font, colour, other positions)",
  );
  const numbers = { kind: "Bates", start: 1, digits: 6, position: "top-left", margins } as const;
  recordStamp({ ...numbers, look: { size: 14 } }, false);
  expect(appStore.get().toast?.text).toBe("Recorded Bates numbers (not kept: size)");
  recordStamp({ kind: "Watermark", image: new Uint8Array(1) }, false);
  expect(appStore.get().toast?.text).toBe("A watermark picture is a file, so it is not recorded");
  // The header and the Bates numbers are two steps already, and the picture made none. So 18 of
  // these 20 fit, and the last two bring the toast about the limit.
  for (let step = 0; step < 20; step++) recordStep("ocr", {});
  expect(appStore.get().toast?.text).toBe("At most 20 steps in a tool");
  saveRecordedTool("Issue");
  const [{ steps }] = actionLists();
  expect(steps).toHaveLength(20);
  expect(steps[0].options).toMatchObject({ headerText: "A", footerText: "", size: 12, allowSigned: true });
});

test("every default is one that its own field allows", () => {
  for (const tool of STEP_TOOLS) expect(checkStepOptions(tool, tool.defaults)).toEqual({ value: tool.defaults });
});
