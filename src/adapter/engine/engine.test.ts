import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makeScale } from "@quorvel/measure/scales/scale";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { beforeEach, expect, test, vi } from "vitest";
import type { Adapter } from "./adapter";
import { engineOperations } from "./engineOperations";
import { checkEngineParts, requireEngine } from "./engineParts";
import { toEngineScale } from "./engineScale";
import type { MarkupEngine } from "./openDrawing";
import { createOpenDrawing } from "./openDrawingRecord";
import { startingState } from "./startingState";

let adapter: Adapter;
beforeEach(() => {
  adapter = { state: startingState(), readerSpace: () => null } as unknown as Adapter;
  Object.assign(adapter, engineOperations(adapter));
});

const square = (id: string, more = {}) =>
  createAnnotation("square", { id, page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0, ...more });

/** A drawing in front with a store and a history, and nothing else. */
function openPlan() {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  const open = createOpenDrawing(drawing, {} as never);
  const history = new MarkupHistory(drawing.store);
  open.mk = { store: drawing.store, history } as MarkupEngine;
  adapter.state.doc = open;
  adapter.state.viewer = {} as never;
  return { store: drawing.store, history };
}

test("a part that is missing stops only what needs it", () => {
  const missing = () => {
    throw new Error("Not implemented yet");
  };
  expect(() => adapter.requireEngine("core")).toThrow("Engine package not ready: @quorvel-engine/core");
  const parts = checkEngineParts({ core: () => null, forms: missing } as never);
  const detail = "contract only, implementation not integrated yet";
  expect(parts).toEqual([
    { name: "@quorvel-engine/core", ready: true, detail: "integrated" },
    { name: "@quorvel-engine/forms", ready: false, detail },
  ]);
  expect(() => requireEngine("core", "forms")).toThrow(`@quorvel-engine/forms (${detail})`);
  expect(checkEngineParts().filter(({ ready }) => !ready)).toEqual([]);
  expect(() => adapter.needDoc()).toThrow("no drawing is open");
  expect(() => adapter.requireMarkupEngine()).toThrow("Open a drawing first.");
});

test("work behind the adapter is waited for by its kind, and what comes meanwhile too", async () => {
  const done: string[] = [];
  const work = (name: string, ms: number) =>
    new Promise((resolve) => setTimeout(resolve, ms)).then(() => done.push(name));
  let endReading = () => {};
  const reading = new Promise<void>((resolve) => {
    endReading = resolve;
  });
  adapter.trackBackgroundWork(
    reading.then(() => done.push("reading")),
    "reading",
  );
  adapter.trackBackgroundWork(
    work("writing", 5).then(() => {
      adapter.trackBackgroundWork(work("more", 5), "writing");
      throw new Error("its owner tells of it");
    }),
    "writing",
  );
  await adapter.settleBackgroundWork("writing");
  expect(done).toEqual(["writing", "more"]);
  expect([adapter.hasBackgroundWork("writing"), adapter.hasBackgroundWork()]).toEqual([false, true]);
  endReading();
  await adapter.settleBackgroundWork();
  expect([done.length, adapter.hasBackgroundWork()]).toEqual([3, false]);
});

test("several changes are one step to undo, also when one begins within another", () => {
  const { store, history } = openPlan();
  const hold = vi.spyOn(history, "hold");
  adapter.asOneHistoryStep(() => {
    store.add([square("a")]);
    adapter.asOneHistoryStep(() => store.add([square("b")]));
  });
  expect(hold).toHaveBeenCalledTimes(1);
  history.undo();
  expect(store.size).toBe(0);
  const fail = () => {
    throw new Error("half-way");
  };
  expect(() => adapter.asOneHistoryStep(fail)).toThrow("half-way");
  adapter.asOneHistoryStep(() => {});
  expect(hold).toHaveBeenCalledTimes(3);
});

test("groups and comments are told", () => {
  const { store } = openPlan();
  const member = { inReplyTo: "head", replyType: "group" };
  store.add([
    square("head", { contents: "A", data: { secret: 1, layer: "x" } }),
    square("member", { ...member, contents: "B" }),
    square("answer", { inReplyTo: "head", replyType: "reply", contents: "C" }),
  ]);
  expect([adapter.groupRootId("member"), adapter.groupRootId("gone")]).toEqual(["head", "gone"]);
  expect(adapter.markupComments().map(({ id, root }) => [id, root])).toEqual([
    ["head", "head"],
    ["member", "head"],
  ]);
  const xfdf = adapter.withoutDataKeys("member", ["secret"]);
  expect([xfdf?.includes("secret"), xfdf?.includes('name="head"')]).toEqual([false, true]);
  expect(adapter.withoutDataKeys("gone", [])).toBeNull();
});

test("a foot on the ground shows as feet and inches", () => {
  const scale = { pageValue: 1, pageUnit: "in", worldValue: 8, worldUnit: "ft" } as const;
  expect(toEngineScale(scale)).toEqual(makeScale(1, "in", 8, "ft-in"));
  expect(toEngineScale({ ...scale, worldUnit: "m" })).toEqual(makeScale(1, "in", 8, "m"));
});
