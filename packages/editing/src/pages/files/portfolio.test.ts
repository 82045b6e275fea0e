/*
 * Makes portfolios, reads them back and checks keys, names, order and folders through the public
 * functions of the portfolio module. Hand-written PDFs stand for portfolios of other programs and
 * for covers. The remaining tests cover the cleaning of folder names and the refusals when limits
 * are exceeded.
 */
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../testPdfs";
import { readAttachment } from "./attachments/documentAttachments";
import { createPortfolio, folderParts, listPortfolio, renamePortfolioFile, reorderPortfolio } from "./portfolio";

/**
 * The contents are the name as given, so a test can tell which file it reads back after names have
 * changed.
 */
const file = (name: string, folder?: string) => ({ name, folder, data: new TextEncoder().encode(name) });
const listed = async (bytes: Uint8Array) =>
  (await listPortfolio(await loadPdf(bytes)))?.map(({ key, name, order, folder }) => [key, name, order, folder]);

test("a portfolio lists its files in their order and folders", async () => {
  // Folder A gets number 1, A/B 2 and A/C 3, hence the keys. The "<9>" is dropped from the second
  // name, which then collides with the third; that one becomes "a (2).txt" although their folders
  // differ.
  const files = [file("z.txt", "A/B"), file("<9>a.txt", "A\\C"), file("a.txt")];
  const { bytes, keys } = await createPortfolio(files, { title: "Plans" });
  expect([faultsOf(bytes), keys]).toEqual(["", ["<2>z.txt", "<3>a.txt", "a (2).txt"]]);
  expect(await listed(bytes)).toEqual([
    ["<2>z.txt", "z.txt", 1, "A/B"],
    ["<3>a.txt", "a.txt", 2, "A/C"],
    ["a (2).txt", "a (2).txt", 3, ""],
  ]);
  expect(new TextDecoder().decode(await readAttachment(bytes, "<3>a.txt"))).toBe("<9>a.txt");
  const moved = await reorderPortfolio(bytes, [keys[2], keys[0], keys[1]]);
  const renamed = await renamePortfolioFile(moved, keys[0], "dir/--new.txt");
  expect((await listed(renamed))?.map(([, name]) => name)).toEqual(["a (2).txt", "new.txt", "a.txt"]);
  // Three keys for three files, so the count fits and only the repetition is wrong.
  await expect(reorderPortfolio(bytes, [keys[0], keys[0], keys[1]])).rejects.toThrow(
    "The order must list every file of the portfolio once.",
  );
  for (const name of [" ", "---", "aux.pdf", "aux.tar.gz", "\u200b"]) {
    await expect(renamePortfolioFile(bytes, keys[0], name)).rejects.toThrow("Type a name for the file.");
  }
});

test("a portfolio of another program keeps its other columns", async () => {
  const carried = (name: string, entries = "") => `(${name}) << /F (${name}) ${entries} >>`;
  const names = `[${carried("b", "/CI << /Note (kept) >>")} ${carried("c")}]`;
  const foreign = testPdf({ 3: testPage() }, `/Collection << >> /Names << /EmbeddedFiles << /Names ${names} >> >>`);
  // Neither file has an order of its own, so they are numbered by their place.
  expect(await listed(foreign)).toEqual([
    ["b", "b", 1, ""],
    ["c", "c", 2, ""],
  ]);
  const moved = await loadPdf(await reorderPortfolio(foreign, ["c", "b"]));
  const objects = moved.context.enumerateIndirectObjects().map(([, object]) => String(object));
  // File b is now second, and the new number must stand beside the note it already had.
  expect(objects.join()).toMatch(/\/Note \(kept\)\s*\/Order 2/);
  expect(await listPortfolio(await loadPdf(testPdf({ 3: testPage() })))).toBeNull();
});

test("the cover shows its pages, without what they did", async () => {
  const cover = testPdf({
    3: testPage("/Contents 4 0 R /Annots [<< /Subtype /Link /Rect [0 0 1 1] >>] /AA << >>"),
    4: testStream("0 0 1 1 re f"),
  });
  const { bytes } = await createPortfolio([file("a")], { cover });
  expect(faultsOf(bytes)).toBe("");
  expect(String((await loadPdf(bytes)).getPages()[0].node)).not.toMatch(/Annots|AA/);
});

test("folders have names that every system takes", () => {
  // The part " .. " is emptied by the cleaning and adds no level.
  expect(["con/x.txt", "a\\ .. /b:c. ", "", "LPT1.x"].map(folderParts)).toEqual([
    ...[["_con", "x.txt"], ["a", "bc"], [], ["_LPT1.x"]],
  ]);
});

test.each([
  [[], "Choose at least one file for the portfolio."],
  [Array(51).fill(file("a")), "A portfolio takes at most 50 files."],
  [[file("a", "1/2/3/4/5/6/7/8/9")], "A portfolio folder can be at most 8 levels deep."],
])("portfolios beyond the limits are refused", async (files, sentence) => {
  await expect(createPortfolio(files)).rejects.toThrow(sentence);
});
