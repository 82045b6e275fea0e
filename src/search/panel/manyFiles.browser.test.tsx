/*
 * Takes the panel through its two searches over many files, in a real browser with real PDFs. The
 * test stamps a PDF, writes it into a folder of the browser's private file system beside a broken
 * and a wrongly named file, and gives what pdfsInFolder finds first to the Bates search, then to
 * the catalog. The folder and both file lists outlive a test, so they are cleared after it.
 */
import "@app/widgets/look";
import { addStamps } from "@quorvel/editing/pages/output/stamps/pageStamps";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { pdfsInFolder } from "../added-files/addedFiles";
import { addBatesFiles, clearBatesFiles } from "../bates/batesSearch";
import { addCatalogueFiles, clearCatalogueFiles } from "../catalogues/catalogueSearch";
import { SearchPanel } from "./SearchPanel";

const MARGINS = { top: 10, bottom: 10, left: 10, right: 10 };
let root: Root;
let folder: FileSystemDirectoryHandle;

beforeEach(async () => {
  // The folder's name is the first part of the paths that the test expects.
  folder = await (await navigator.storage.getDirectory()).getDirectoryHandle("Job 7", { create: true });
  const host = document.createElement("div");
  host.style.cssText = "display: grid; width: 320px; height: 500px";
  document.body.append(host);
  root = createRoot(host);
  root.render(<SearchPanel />);
  // Rendering isn't finished when render returns; the focus shows that the panel's effect has run.
  await expect.element(page.getByRole("textbox", { name: "Find text" })).toHaveFocus();
});
afterEach(async () => {
  root.unmount();
  document.body.replaceChildren();
  clearBatesFiles();
  clearCatalogueFiles();
  await (await navigator.storage.getDirectory()).removeEntry("Job 7", { recursive: true });
});

async function write(within: FileSystemDirectoryHandle, name: string, bytes: Uint8Array): Promise<void> {
  const file = await (await within.getFileHandle(name, { create: true })).createWritable();
  await file.write(bytes as Uint8Array<ArrayBuffer>);
  // What was written reaches the file when the stream is closed.
  await file.close();
}

test("stamped numbers are found in the files of a folder, and words too", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const plain = testPdf({ 3: testPage(), 4: testPage(), 5: testPage() });
  // Three pages numbered from 12 with six digits get ABC000012, ABC000013 and ABC000014.
  const numbering = { kind: "Bates", prefix: "ABC", digits: 6, start: 12, position: "bottom-right" } as const;
  const stamped = await addStamps(plain, { ...numbering, margins: MARGINS });
  await write(await folder.getDirectoryHandle("Sub", { create: true }), "Plumbing.pdf", stamped);
  // Nine zero bytes aren't a PDF, so this file is the one skipped later. Its capital ending must
  // still be accepted.
  await write(folder, "Broken.PDF", new Uint8Array(9));
  // The content is a real PDF, so just the name can keep this file out.
  await write(folder, "notes.txt", stamped);
  const files = await pdfsInFolder(folder);
  // Sorted, because the order in which a folder lists its entries isn't fixed.
  expect(files.map(({ path }) => path).toSorted()).toEqual(["Job 7/Broken.PDF", "Job 7/Sub/Plumbing.pdf"]);

  await page.getByRole("radio", { name: "Bates number" }).click();
  // The range means 13 to 20. Of the stamped numbers 13 and 14 lie in it, on pages 2 and 3, hence
  // two results.
  await userEvent.fill(page.getByRole("textbox", { name: "Bates number" }), "ABC000013-20");
  await page.getByRole("button", { name: "Find" }).click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Add some PDFs or a folder first.");
  addBatesFiles(files);
  await page.getByRole("button", { name: "Find" }).click();
  await expect.element(page.getByRole("status")).toHaveTextContent("2 results in 1 file");
  expect(page.getByRole("list", { name: "Bates results" }).element().textContent).toBe(
    "ABC000013Page 2, Plumbing.pdfABC000014Page 3, Plumbing.pdf",
  );
  await expect.element(page.getByText("Skipped files (1)")).toBeVisible();

  await page.getByRole("radio", { name: "Catalog" }).click();
  addCatalogueFiles(files);
  await userEvent.fill(page.getByRole("textbox", { name: "Catalog words" }), "abc000014");
  // The first round reads the PDF; the second finds it in the saved catalog and reads nothing. The
  // broken file is skipped both times.
  for (const known of ["1 read, 0", "0 read, 1"]) {
    await page.getByRole("button", { name: "Find" }).click();
    await expect
      .element(page.getByRole("status"))
      .toHaveTextContent(`1 files, ${known} from the saved catalog, 1 skipped`);
  }
  await expect.element(page.getByRole("button", { name: "Page 3" })).toHaveTextContent("abc000014");
});
