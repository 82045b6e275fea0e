import "@app/widgets/look";
import { carriedFilesStore } from "@app/commands/pages/attachments";
import { appStore } from "@app/state/app-store/appStore";
import type { EmbeddedAttachment } from "@quorvel/editing/pages/files/attachments/listAttachments";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AttachedFilesPanel } from "./AttachedFilesPanel";

const commands = vi.hoisted(() => ({
  renamePortfolioItem: vi.fn(),
  reorderPortfolioFiles: vi.fn(),
  removeAttachment: vi.fn(),
}));
vi.mock("@app/commands/pages/attachments", async (original) => ({
  ...(await original<typeof import("@app/commands/pages/attachments")>()),
  ...commands,
}));

let root: Root;
beforeEach(() => {
  const room = document.createElement("div");
  document.body.append(room);
  root = createRoot(room);
  appStore.set(({ doc }) => ({ doc: { ...doc, phase: "ready" } }));
  root.render(<AttachedFilesPanel />);
});
afterEach(() => {
  root.unmount();
  vi.clearAllMocks();
});

const attached = (key: string, size: number | null): EmbeddedAttachment => ({
  ...{ key, name: `${key}.txt`, size, description: "", mime: null, modified: null },
});
const entry = (key: string, order: number) => ({ key, name: key, order, size: null, folder: "" });

test("the files of a portfolio stand in their order and can be moved, renamed and removed", async () => {
  const embedded = [attached("a", 1024), attached("b", 2048), attached("c", 1024)];
  const portfolio = [entry("c", 1), entry("a", 2)];
  carriedFilesStore.set({ items: { attachments: { embedded, onPages: [] }, portfolio } });
  await expect.element(page.getByText("3 in this file, 4.0 KB")).toBeVisible();
  const rows = () => page.getByRole("listitem").elements();
  expect(rows().map((row) => row.querySelector(".name > .cut")?.textContent)).toEqual(["c.txt", "a.txt", "b.txt"]);
  await expect.element(page.getByLabelText("Move c.txt up")).toBeDisabled();
  await expect.element(page.getByLabelText("Move b.txt down")).toBeDisabled();
  await page.getByLabelText("Move a.txt up").click();
  expect(commands.reorderPortfolioFiles).toHaveBeenCalledWith(["a", "c", "b"]);

  await page.getByLabelText("Rename a.txt").click();
  const field = page.getByLabelText("New name for a.txt");
  await field.fill("   ");
  await userEvent.keyboard("{Enter}");
  await expect.element(field).not.toBeInTheDocument();
  await page.getByLabelText("Rename a.txt").click();
  await field.fill("walls.txt");
  await page.getByLabelText("Rename a.txt").click();
  await page.getByLabelText("Attached files").click();
  expect(commands.renamePortfolioItem.mock.calls).toEqual([["a", "walls.txt"]]);

  await page.getByLabelText("Remove b.txt").dblClick();
  expect(commands.removeAttachment).not.toHaveBeenCalled();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  expect(commands.removeAttachment).toHaveBeenCalledWith("b");
});

test("a sum needs every size, and a PDF that is no portfolio has no order", async () => {
  const embedded = [attached("a", 1024), attached("b", null)];
  const onPages = [2, 0].map((at) => ({ page: at, name: "pin", description: "", ref: `${at} 0 R`, rect: null }));
  carriedFilesStore.set({ items: { attachments: { embedded, onPages }, portfolio: null } });
  await expect.element(page.getByText("2 in this file", { exact: true })).toBeVisible();
  expect(page.getByLabelText(/^(Move|Rename) /).elements()).toEqual([]);
  expect(
    page
      .getByRole("heading")
      .elements()
      .map((heading) => heading.textContent),
  ).toEqual(["Page 3", "Page 1"]);
});
