/*
 * Checks against the browser's real locks which draft key an opening gets. Workers play the other
 * windows: one takes the lock for a key, and the tests see whether an opening waits, goes on to
 * the next place or gets the key back once it is free. Locks can outlast a test, so random content
 * or names keep the tests apart.
 */
import { namesOfLocks, takeLock } from "@app/state/browserLocks";
import { makeDrawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";
import { afterEach, expect, test, vi } from "vitest";
import { draftKey } from "../drafts/draftKeys";
import { DraftStorage } from "../drafts/draftStorage";
import { MemoryDurableStore } from "../drafts/memoryStore";
import { letGoOfDraftKey } from "../drafts/openPages";
import { openFrom } from "../opening/openFiles";
import { draftKeyForOpening, hasFoundDrafts, hasWorkElsewhere, newDraftKey } from "./draftPlaces";

/** Another window that holds the key until it is closed. */
async function openWindow(key: string): Promise<Worker> {
  // The lock lasts until the callback's promise settles, which it never does, so only the worker's
  // end frees it. JSON.stringify turns the name into a valid literal for the worker's source.
  const hold = `navigator.locks.request(${JSON.stringify(`quorvel-drafts ${key}`)}, () => {
    postMessage("held");
    return new Promise(() => {});
  })`;
  const other = new Worker(URL.createObjectURL(new Blob([hold])));
  // Going on before this message would let a test ask for the key while it is still free.
  await new Promise((resolve) => {
    other.onmessage = resolve;
  });
  return other;
}

afterEach(() => void vi.restoreAllMocks());

test("however many windows have the same drawing, each keeps drafts of its own", async () => {
  const file = new TextEncoder().encode(`%PDF ${Math.random()} %%EOF`);
  const key = draftKey("plan.pdf", [file]);
  // The plain key and its places 2 to 5 are taken, so 6 is the first one free.
  const others = await Promise.all([key, `${key}-2`, `${key}-3`, `${key}-4`, `${key}-5`].map(openWindow));
  const storage = new DraftStorage(new MemoryDurableStore());
  expect(await draftKeyForOpening("plan.pdf", file, { storage, heldKeys: () => new Set() })).toBe(`${key}-6`);
  letGoOfDraftKey(`${key}-6`);
  expect(await newDraftKey("plan.pdf", [file], null)).toBe(`${key}-6`); // as after a save, or the end of a session
  for (const other of others) other.terminate();
});

test("two windows with the same drawing keep their drafts apart, and a closed one leaves its own", async () => {
  const file = new TextEncoder().encode(`%PDF ${Math.random()} %%EOF`);
  const key = draftKey("plan.pdf", [file]);
  const storage = new DraftStorage(new MemoryDurableStore());
  await storage.keep(key, { name: "plan.pdf", xfdf: "<xfdf/>", at: 1, seq: 1 });
  const open = () => draftKeyForOpening("plan.pdf", file, { storage, heldKeys: () => new Set() });

  const other = await openWindow(key);
  const waits = vi.spyOn(AbortSignal, "timeout");
  // By this clock the page has run for a minute, so the held key is passed over at once and no
  // timeout signal is made.
  vi.spyOn(performance, "now").mockReturnValue(60_000);
  expect([await open(), waits.mock.calls]).toEqual([`${key}-2`, []]);
  letGoOfDraftKey(`${key}-2`);
  vi.spyOn(performance, "now").mockReturnValue(10); // the page before this one may still be there
  // Not awaited yet, because the lock has to come free while the opening is under way.
  const opening = open();
  other.terminate();
  expect(await opening).toBe(key);
  const toldOf = (place: string) => {
    const drawing = makeDrawing({ name: "", bytes: file, pageIds: [], drafts: [{ key: place, pageIds: [] }] });
    return { here: hasFoundDrafts(drawing), elsewhere: hasWorkElsewhere(drawing) };
  };
  expect(toldOf(key)).toEqual({ here: true, elsewhere: false });
  expect(toldOf(`${key}-2`)).toEqual({ here: false, elsewhere: true });

  // Closed and opened again at once: the last drafts are written first, and no other window gets in between.
  let isWritten = false;
  const written = new Promise((done) => setTimeout(done, 50)).then(() => {
    isWritten = true;
  });
  letGoOfDraftKey(key, written);
  // Array items are evaluated in order, so isWritten is read only after the opening has its key;
  // the null shows that the lock is taken again by then.
  expect([await open(), isWritten, await takeLock(`quorvel-drafts ${key}`)]).toEqual([key, true, null]);
});

test("a big file that fails to open leaves its drafts to other windows", async () => {
  const name = `${crypto.randomUUID()}.pdf`;
  const isHeld = async () => (await namesOfLocks()).some((lock) => lock.includes(name));
  const openFilePreview = async () => ({ pages: [], bytes: async () => new Uint8Array(1) });
  const openLazyFile = async () => {
    // The message records whether the lock was held at the moment of failure, which can't be told
    // afterwards.
    throw new Error(`the share is gone, drafts held: ${await isHeld()}`);
  };
  setCurrentAdapter(fakeAdapter({ openFilePreview, openLazyFile }));
  // The blob holds four bytes but reports the smallest size for a lazy opening, so no large buffer
  // is needed.
  const file = Object.defineProperty(new Blob(["%PDF"]), "size", { value: LAZY_OPEN_MIN_BYTES });
  const opening = inTurn((turn) => openFrom(file, name, turn, new AbortController().signal));
  await expect(opening).rejects.toThrow("the share is gone, drafts held: true");
  await expect.poll(isHeld).toBe(false);
});
