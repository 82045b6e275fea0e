import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { appStore } from "../app-store/appStore";
import { EngineNotReadyError } from "../app-store/engineNotReady";
import { makeDrawing, newPageIds } from "../drawing/drawing";
import { DrawingLeftError, frontDrawing, setFrontDrawing } from "../drawing/front";
import { inTurn } from "../drawing/turns";
import { callEngine, engineFor, setCurrentAdapter } from "./adapterAccess";
import { fakeAdapter } from "./fakeAdapter";
import { answerPassword, askForPassword, pendingPassword } from "./passwordPrompt";
import {
  type SessionPermissions,
  sessionAllows,
  sessionPermissions,
  sessionRefuses,
  setSessionNotice,
  setSessionPermissions,
} from "./sessionPermissions";

const toast = () => appStore.get().toast?.text;

beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

test("a call before the adapter has started says what waits for it", () => {
  expect(callEngine("Snapping", (adapter) => adapter.undo())).toBeUndefined();
  expect(toast()).toBe(
    "Snapping is waiting on the engine. Engine package not ready: @quorvel-engine/viewer (the engine adapter has not started).",
  );
});

test.each([
  [new Error("no drawing is open"), "Search failed: no drawing is open"],
  [new Error("tags: Not implemented"), "Search is waiting on the engine. tags: Not implemented."],
  [new EngineNotReadyError("@quorvel-engine/text"), /^Search is waiting on the engine\. Engine package not ready/],
  ["a text", "Search failed: a text"],
])("a failure is shown under its label: %s", async (error, text) => {
  setCurrentAdapter(fakeAdapter({ search: () => Promise.reject(error) }));
  const choices = { caseSensitive: false, wholeWord: false, wildcard: false, tag: false };
  const unhandled = vi.fn();
  process.on("unhandledRejection", unhandled);

  callEngine("Search", (adapter) => adapter.search("AHU", choices));
  await new Promise((resolve) => setTimeout(resolve));
  expect(toast()).toEqual(typeof text === "string" ? text : expect.stringMatching(text));
  expect(unhandled).not.toHaveBeenCalled();
  process.off("unhandledRejection", unhandled);

  await expect(callEngine("Search", (adapter) => adapter.search("AHU", choices))).rejects.toBe(error);
});

test("a session's rules hold for its own drawing, in front or not", async () => {
  const open = (name: string) => makeDrawing({ name, bytes: new Uint8Array(), pageIds: newPageIds(1) });
  const [shared, own] = [open("shared"), open("own")];
  const { showDrawing } = fakeAdapter();
  const notice = vi.fn();
  const told = vi.fn();
  setSessionNotice(notice);
  const stop = sessionPermissions.subscribe(told);
  const noCopies: SessionPermissions = { saveCopy: false, print: true, markupAlert: true };

  await inTurn((turn) => showDrawing(own, turn));
  setSessionPermissions(shared, noCopies);
  expect(sessionRefuses("saveCopy")).toBe(false);
  expect(sessionRefuses("saveCopy", shared)).toBe(true);
  expect(told).not.toHaveBeenCalled();

  await inTurn((turn) => showDrawing(shared, turn));
  setSessionPermissions(shared, { ...noCopies });
  expect(told).toHaveBeenCalledTimes(1);
  expect(sessionRefuses("saveCopy")).toBe(true);
  expect(sessionAllows("print")).toBe(true);
  expect(notice.mock.calls).toEqual(Array(2).fill(["The session owner has not allowed you to save copies."]));

  await inTurn((turn) => showDrawing(own, turn));
  expect(sessionAllows("saveCopy")).toBe(true);
  stop();
});

test("one question for a password at a time", async () => {
  const first = askForPassword("a.pdf", false);
  const { seq } = pendingPassword()!;
  const second = askForPassword("b.pdf", true);
  expect(await first).toBeNull();
  expect(pendingPassword()).toEqual({ name: "b.pdf", incorrect: true, seq: seq + 1 });
  answerPassword("secret");
  expect(await second).toBe("secret");
  expect(pendingPassword()).toBeNull();

  const opening = new AbortController();
  const dropped = askForPassword("c.pdf", false, opening.signal);
  opening.abort();
  expect(await dropped).toBeNull();
  expect(pendingPassword()).toBeNull();
});

test("work that waits keeps to its drawing: once that is left, it stops and says so", async () => {
  const [plan, other] = ["plan.pdf", "other.pdf"].map((name) =>
    makeDrawing({ name, bytes: new Uint8Array(), pageIds: newPageIds(1) }),
  );
  const added: string[] = [];
  const addReply = (id: string) => void added.push(`${frontDrawing()?.name} ${id}`);
  setCurrentAdapter(fakeAdapter({ addReply }));
  const show = (drawing: typeof plan) => inTurn((turn) => setFrontDrawing(drawing, turn));
  await show(plan);
  const work = callEngine("Replying", async (engine) => {
    engine.addReply("first", "", "");
    await show(other);
    engine.addReply("second", "", "");
  });
  await expect(work).rejects.toThrow(DrawingLeftError);
  expect([added, toast()]).toEqual([["plan.pdf first"], "Replying was stopped: plan.pdf is no longer in front."]);
  const [engine, none] = [engineFor(other), engineFor(null)];
  expect(() => none.addReply("third", "", "")).toThrow(DrawingLeftError);
  await show(plan);
  expect(() => engine.addReply("third", "", "")).toThrow("other.pdf is no longer in front");
});
