import { expect, test } from "vitest";
import { DraftStorage, draftKey, letGoOfDraftKey, MemoryDurableStore } from "../drafts";
import { draftKeyForOpening } from "./draftPlaces";

/** Another window that holds the key until it is closed. */
async function openWindow(key: string): Promise<Worker> {
  const hold = `navigator.locks.request(${JSON.stringify(`quorvel-drafts ${key}`)}, () => {
    postMessage("held");
    return new Promise(() => {});
  })`;
  const other = new Worker(URL.createObjectURL(new Blob([hold])));
  await new Promise((resolve) => {
    other.onmessage = resolve;
  });
  return other;
}

test("two windows with the same drawing keep their drafts apart, and a closed one leaves its own", async () => {
  const file = new TextEncoder().encode(`%PDF ${Math.random()} %%EOF`);
  const key = draftKey("plan.pdf", [file]);
  const storage = new DraftStorage(new MemoryDurableStore());
  await storage.keep(key, { name: "plan.pdf", xfdf: "<xfdf/>", at: 1, seq: 1 });
  const open = () => draftKeyForOpening("plan.pdf", file, storage, () => new Set());

  const other = await openWindow(key);
  expect(await open()).toBe(`${key}-2`);
  letGoOfDraftKey(`${key}-2`);
  const opening = open(); // while the page is loaded anew, the one before it may still be there
  other.terminate();
  expect(await opening).toBe(key);
});
