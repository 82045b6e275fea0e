/*
 * Checks how the catalogue normalises words, finds them and is built again from what was saved.
 * The search tests use a catalogue made in place. The build tests use a store in memory and a
 * made-up page reader, and tell by `read` and `reused` which files were opened.
 */
import { expect, test, vi } from "vitest";
import { buildCatalogue, filesWithoutWords, normalWords, searchCatalogue } from "./catalogue";

/**
 * The time is the same for all, so a test marks a file as changed by giving it another size.
 */
const entry = (name: string, size = 1) => ({ name, size, lastModified: 5 });
/**
 * The pages pass through `normalWords` as they do in a build; the search compares with normalised
 * text.
 */
const catalogOf = (...pages: string[]) => ({
  version: 1 as const,
  files: [{ ...entry("a.pdf"), pages: pages.map(normalWords) }],
});

test("words are found whole, in any spelling of theirs", () => {
  const catalog = catalogOf("Café at A-1, planning", "Floor plan: fire door, FIRE  DOOR", "İstanbul Straße 東京");
  // Written as page, "x" and count: "2x2" is twice on page 2.
  const pagesOf = (query: string) =>
    searchCatalogue(catalog, query).flatMap(({ pages }) => pages.map(({ page, count }) => `${page}x${count}`));
  // "A-1," and "A/1" both become "a 1". "plan" isn't found in "planning", because a match has to
  // end at a blank or at the end of the text. The dotted capital of Istanbul breaks up into a
  // letter and a mark, and the mark is dropped. " - " leaves no words, which finds nothing rather
  // than everything.
  const cases: [string, string[]][] = [
    ["CAFÉ", ["1x1"]],
    ["cafe", ["1x1"]],
    ["A/1", ["1x1"]],
    ["plan", ["2x1"]],
    ["fire door", ["2x2"]],
    ["istanbul", ["3x1"]],
    ["東京", ["3x1"]],
    ["door fire floor", []],
    [" - ", []],
  ];
  expect(cases.map(([query]) => pagesOf(query))).toEqual(cases.map(([, pages]) => pages));
});

test("files are named whose pages have no words", () => {
  expect(filesWithoutWords(catalogOf("Notice", " ", ""))).toEqual([{ name: "a.pdf", why: "2 of 3 pages" }]);
  expect(filesWithoutWords(catalogOf("Notice"))).toEqual([]);
});

test("what stands around the words is cut between words, and the list ends at its limit", () => {
  const words = Array.from({ length: 20 }, (_, index) => `word${index}`).join(" ");
  const [hit] = searchCatalogue(catalogOf(`${words} door ${words}`), "Door")[0]!.pages;
  expect(hit).toMatchObject({ match: "door", at: words.length + 1 });
  // The last 48 characters begin within word13, so the cut moves on to the next blank.
  expect(hit!.before).toBe("word14 word15 word16 word17 word18 word19 ");
  // Here 48 characters end exactly with word7, and the cut at the last blank takes that word away
  // as well.
  expect(hit!.after).toBe(" word0 word1 word2 word3 word4 word5 word6");
  const many = searchCatalogue(catalogOf(...Array<string>(600).fill("door")), "door");
  expect(many[0]!.pages).toHaveLength(500);
});

test("only what has changed is read again", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const store = {
    text: null as string | null,
    load: async () => store.text,
    save: vi.fn(async (text: string) => (store.text = text)),
  };
  const readPages = vi.fn(async ({ name }: { name: string }) => (name === "broken.pdf" ? null : ["Fire door"]));
  const build = (...entries: ReturnType<typeof entry>[]) => buildCatalogue(entries, readPages, store, () => {});
  // The last two are left out without a reason given: one is no PDF, the other's path leads out of
  // the folder.
  const files = [entry("a.pdf"), entry("b/c.PDF"), entry("d.txt"), entry("../e.pdf")];
  const huge = entry("huge.pdf", 2 ** 30);

  expect(await build(...files, huge, entry("broken.pdf"))).toMatchObject({
    ...{ read: 2, reused: 0 },
    skipped: [
      { name: "huge.pdf", why: "too large" },
      { name: "broken.pdf", why: "could not be read" },
    ],
  });
  // Nothing was read and the saved catalogue holds as many files, so no second save follows.
  expect(await build(...files)).toMatchObject({ read: 0, reused: 2 });
  expect(store.save).toHaveBeenCalledTimes(1);
  expect(await build(entry("a.pdf", 2), entry("b/c.PDF"))).toMatchObject({ read: 1, reused: 1 });
  // One bad name makes the saved text void as a whole, so b/c.PDF is read again too.
  store.text = store.text!.replace("a.pdf", "/a.pdf");
  expect(await build(...files)).toMatchObject({ read: 2, reused: 0 });
  // A save that fails is ignored; the catalogue is still returned.
  store.save.mockRejectedValue(new Error("The disk is full."));
  const many = Array.from({ length: 2002 }, (_, index) => entry(`${index}.pdf`));
  const { catalog, skipped } = await build(...many);
  expect([catalog.files.length, skipped.length]).toEqual([2000, 2]);
});

test("who stops and asks again goes on from there", async () => {
  const saved: string[] = [];
  const store = { load: async () => saved.at(-1) ?? null, save: async (text: string) => saved.push(text) };
  const stop = new AbortController();
  const files = [entry("a.pdf"), entry("b.pdf"), entry("c.pdf")];
  const readPages = vi.fn(async ({ name }: { name: string }) => {
    // The abort comes during the second read, which still ends well. Both files are saved before
    // the build rejects, and the third is never begun.
    if (name === "b.pdf") stop.abort();
    return ["door"];
  });
  await expect(buildCatalogue(files, readPages, store, () => {}, stop.signal)).rejects.toThrow();
  expect(await buildCatalogue(files, readPages, store, () => {})).toMatchObject({ read: 1, reused: 2 });
});

test("a catalogue too long to be taken back is saved in part", async () => {
  const saved: string[] = [];
  const store = { load: async () => saved.at(-1) ?? null, save: async (text: string) => saved.push(text) };
  const page = "door ".repeat(20_000);
  // The size serves as the number of pages: 1 for the small file and 260 for the big one. At about
  // 100,000 characters a page, the big one comes to some 26 million and doesn't fit into the saved
  // text, so the next build reads it again.
  const readPages = async ({ size }: { size: number }) => Array<string>(size).fill(page);
  const build = () => buildCatalogue([entry("small.pdf"), entry("big.pdf", 260)], readPages, store, () => {});
  expect((await build()).read).toBe(2);
  expect(await build()).toMatchObject({ read: 1, reused: 1 });
});
