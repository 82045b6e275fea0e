/*
 * Checks the two stores behind an open drawing's widgets: the picture cache and the derived
 * renderer documents. Both tests are one long sequence in which each step builds on what the steps
 * before left behind. Waiting for a timer lets the stores' own promise follow-ups run before the
 * next check.
 */
import { expect, test, vi } from "vitest";
import type { RendererDocument } from "../renderer/rendererLibrary";
import { DerivedDocuments } from "./derivedDocuments";
import { AppearanceCache } from "./pictureCache";

/** Follow-ups of promises that are settled. */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test("a cache answers with the same promise, forgets failures and follows moved pages", async () => {
  const cache = new AppearanceCache<number>({ entries: 3, pixels: 100 }, (size) => size);
  const draw = vi.fn(async (size: number) => size);
  const get = (key: string, size = 10) => cache.get(key, () => draw(size));
  const first = get("0:a");
  expect(get("0:a")).toBe(first);
  await expect(cache.get("0:b", () => Promise.reject(new Error("cancelled")))).rejects.toThrow("cancelled");
  // The failed entry is removed in a follow-up of its own, after which "0:b" is drawn anew and
  // gives 10.
  await settled();
  expect(await get("0:b")).toBe(10);

  // Renamed while still being drawn, so its 50 pixels must be booked under "5:c" once it is done.
  const slow = get("1:c", 50);
  cache.rename((key) => (key.startsWith("1") ? `5${key.slice(1)}` : key === "0:a" ? key : null));
  await slow;
  // These two reads also set the order of age: "5:c" is now older than "0:a".
  expect(get("5:c")).toBe(slow);
  expect(get("0:a")).toBe(first);
  draw.mockClear();
  // 50 + 10 + 45 is over 100, and without "5:c" 55 remain.
  await get("6:d", 45); // 105 pixels with the others, so the one unused for longest goes
  await settled();
  get("0:a");
  get("6:d");
  expect(draw).toHaveBeenCalledOnce();
  get("5:c");
  expect(draw).toHaveBeenCalledTimes(2);
});

test("three derived documents stay open, and none is destroyed while it is drawn from", async () => {
  const log: string[] = [];
  const documents = new DerivedDocuments();
  const open = (name: string) => async () => {
    log.push(`open ${name}`);
    const loadingTask = { destroy: async () => void log.push(`destroy ${name}`) };
    return { document: { loadingTask } as unknown as RendererDocument, pageNumber: 1 };
  };
  const draw = (name: string) =>
    documents.draw(name, open(name), async () => {
      await settled();
      log.push(`drawn ${name}`);
      return name;
    });
  expect(await Promise.all(["a", "b", "a", "c", "d"].map(draw))).toEqual(["a", "b", "a", "c", "d"]);
  // The second "a" opens nothing, and "a" is still the first to go when "d" makes four.
  expect(log.join(", ")).toBe("open a, drawn a, open b, drawn b, drawn a, open c, drawn c, open d, destroy a, drawn d");
  await expect(documents.draw("b", open("b"), () => Promise.reject(new Error("lost")))).rejects.toThrow("lost");
  log.length = 0;
  const late = documents.draw("e", open("e"), async () => "e");
  // Lets the opening of "e" begin, so that closing meets a draw under way.
  await Promise.resolve();
  await documents.close();
  expect(await late).toBeNull();
  expect(log.sort()).toEqual(["destroy b", "destroy c", "destroy d", "destroy e", "open e"]);
  expect(await draw("f")).toBeNull();
});
