/*
 * Opens one drawing several times, as a person coming back would, and checks that unsent replies
 * return from the browser's storage together with newly typed ones. Each `makeDrawing` gives a new
 * object without replies in memory, so only the shared token or session id leads to the kept ones.
 * Random ids keep the tests apart. The waits of 600 ms outlast the 300 ms after which a change is
 * written.
 */
import { recordOrigin } from "@app/collab/library/store/origins";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { wait } from "@quorvel/core/events/wait";
import { expect, test, vi } from "vitest";
import { commentPanelStore, setReplyDraft } from "./commentPanelStore";

test("a reply that is begun while a drawing is still read leaves those of the last time there", async () => {
  const token = crypto.randomUUID();
  const open = async (readingMs: number) => {
    setCurrentAdapter(fakeAdapter({ settleBackgroundWork: async () => void (await wait(readingMs)) }));
    const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: ["1"], token });
    await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  };
  await open(0);
  setReplyDraft("a", "First");
  await wait(600);
  await open(1000);
  // Typed while the reading waits its 1000 ms. The write falls due after 300 ms but awaits that
  // reading, or it would replace "First" with "Second" alone.
  setReplyDraft("b", "Second");
  await expect.poll(() => commentPanelStore.get().drafts).toEqual({ a: "First", b: "Second" });
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("a reply that is begun while the browser's storage can't be read leaves those that are kept there", async () => {
  setCurrentAdapter(fakeAdapter());
  const token = crypto.randomUUID();
  const open = async () => {
    const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: ["1"], token });
    await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  };
  await open();
  setReplyDraft("a", "First");
  await wait(600);
  const reading = vi.spyOn(IDBObjectStore.prototype, "get").mockImplementationOnce(() => {
    throw new DOMException("not now", "UnknownError");
  });
  await open();
  // The failure must have happened before the spy goes. The failed reading is then forgotten, and
  // the write of "Second" reads again and finds "First".
  await expect.poll(() => reading.mock.results.length).toBe(1);
  reading.mockRestore();
  setReplyDraft("b", "Second");
  await wait(600);
  await open();
  await expect.poll(() => commentPanelStore.get().drafts).toEqual({ a: "First", b: "Second" });
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

test("a half reply on a drawing that only a live session has is there when the person is back in it", async () => {
  setCurrentAdapter(fakeAdapter());
  const id = crypto.randomUUID();
  const join = async () => {
    const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: ["1"] });
    await inTurn(async (turn) => setFrontDrawing(drawing, turn));
    // Without a token the origin gives the drawing its home. Reading lets another turn pass before
    // it asks for that, so recording it after the drawing is in front is soon enough.
    recordOrigin(drawing, { kind: "session", id, name: "plan.pdf" });
  };
  await join();
  setReplyDraft("a", "Half a re");
  await wait(600);
  await join(); // as after a crash
  await expect.poll(() => commentPanelStore.get().drafts).toEqual({ a: "Half a re" });
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});
