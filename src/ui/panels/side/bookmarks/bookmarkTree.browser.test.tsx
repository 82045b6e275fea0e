/*
 * Drives the bookmark tree and its panel in a real browser, since focus, scrolling and double
 * clicks are what is being checked. The first tests wrap the tree in a small stateful parent,
 * which feeds its callbacks back as props and leaves the latest titles in a shared record for the
 * assertions. The later ones render the whole panel, which takes its document and outline from the
 * app's stores, so those are filled before rendering.
 */
import "@app/widgets/look";
import "./bookmarks.css";
import { outlineStore } from "@app/commands/pages/bookmarks/outlineStore";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { makeOutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { BookmarksPanel } from "./BookmarksPanel";
import { BookmarkTree } from "./BookmarkTree";

/**
 * A row shows the page as "1", since page 0 has no label in the empty list that the tree is given.
 */
const dest = { page: 0, left: 0, top: 0, zoom: null, fit: "Fit" } as const;
/**
 * Two hundred rows overflow the 300 pixel host, so moving by keys has to scroll.
 */
const outline = Array.from({ length: 200 }, (_, place) => makeOutlineItem(`Mark ${place}`, dest));
/**
 * The wrapper writes here and the tests read it, which saves them from looking for state in the
 * page.
 */
const shown = { active: "", renamed: "" };
const titleOf = (id: string | null) => outline.find((item) => item.id === id)?.title ?? "";

function Tree({ renamed = null }: { readonly renamed?: string | null }) {
  const [activeId, setActiveId] = useState<string | null>(null);
  const [marked, setMarked] = useState<readonly string[]>([]);
  // Written on every render, so it follows the active id that the tree last reported.
  shown.active = titleOf(activeId);
  return (
    <BookmarkTree
      {...{ outline, labels: [], isOff: false, isLocked: false, activeId, marked, renamed }}
      onActivate={setActiveId}
      onMark={setMarked}
      onRename={(id) => {
        // The title is just recorded and the prop stays as it was, so no name field opens through
        // this callback.
        shown.renamed = titleOf(id);
      }}
      onDelete={() => {}}
    />
  );
}

const host = document.createElement("div");
let root: Root;
beforeEach(() => {
  setCurrentAdapter(fakeAdapter());
  // The tree needs a bounded height to scroll within, and the host gives it one.
  host.style.cssText = "display: flex; flex-direction: column; width: 300px; height: 300px";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  // Unmounting comes before the store is reset, so no mounted component has to react to the
  // emptied state.
  root.unmount();
  host.remove();
  appStore.reset();
});

test("a clicked bookmark stays under the pointer, and the keys go on from it", async () => {
  root.render(<Tree />);
  // The trailing 1 is the page text of the row. Names match by substring, so "Mark 2" alone would
  // also find "Mark 20".
  const row = (place: number) => page.getByRole("treeitem", { name: `Mark ${place} 1` });
  await userEvent.click(row(2));
  // From Mark 2, seventy steps down end at Mark 72, which shows that the keys start at the clicked
  // row.
  await userEvent.keyboard("{ArrowDown>70/}");
  expect(shown.active).toBe("Mark 72");

  const tree = page.getByRole("tree").element();
  // Scrolled by 16 pixels, the first row is cut by the top edge. Had the first click of the pair
  // scrolled it fully into view, the offset would no longer be 16 afterwards.
  tree.scrollTop = 16;
  await userEvent.dblClick(tree, { position: { x: 90, y: 6 } });
  expect([shown.renamed, tree.scrollTop]).toEqual(["Mark 0", 16]);

  // What is left of several chosen ones is what the buttons change.
  await userEvent.click(row(3), { modifiers: ["Control"] });
  // The first click with Control adds Mark 3 to the choice and the second takes it out, so Mark 0
  // is left and must be the active one again.
  await userEvent.click(row(3), { modifiers: ["Control"] });
  expect(shown.active).toBe("Mark 0");
});

test("who leaves a name in typing for another field types there", async () => {
  // The renamed id stays set throughout, so the tree is still told to rename while the focus moves
  // to the other field.
  root.render([<input key="field" aria-label="Beside" />, <Tree key="tree" renamed={outline[0]!.id} />]);
  await expect.element(page.getByLabelText("Bookmark name")).toHaveFocus();
  await userEvent.click(page.getByLabelText("Beside"));
  await expect.element(page.getByLabelText("Beside")).toHaveFocus();
});

test("the question before bookmarks go is about those it was asked for, and goes with their drawing", async () => {
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready" } });
  outlineStore.set({ items: outline.slice(0, 2) });
  root.render(<BookmarksPanel />);
  const question = (title: string) => page.getByRole("group", { name: `Delete ${title}?` });
  await userEvent.click(page.getByRole("treeitem", { name: "Mark 0" }));
  await userEvent.keyboard("{Delete}");
  // Another bookmark becomes the active one while the question is open, and the question must
  // still name Mark 0.
  await userEvent.click(page.getByRole("treeitem", { name: "Mark 1" }));
  await expect.element(question("Mark 0")).toBeVisible();

  // The click on the new row waits until it is drawn, so the last check looks at the panel after
  // the outline was replaced and not before.
  outlineStore.set({ items: [makeOutlineItem("Of another drawing", dest)] });
  await userEvent.click(page.getByRole("treeitem", { name: "Of another drawing" }));
  await expect.element(page.getByRole("button", { name: "Rename" })).toBeVisible();
  await expect.element(question("Of another drawing")).not.toBeInTheDocument();
});

test("a bookmark of a part of the sheet leads to that part", async () => {
  const goToPoint = vi.fn();
  // The spy takes the place of the adapter set before each test, and does so before the panel is
  // rendered.
  setCurrentAdapter(fakeAdapter({ goToPoint }));
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready" } });
  const detail = { page: 2, left: 300, top: 500, right: 400, bottom: 420, zoom: null, fit: "FitR" } as const;
  outlineStore.set({ items: [makeOutlineItem("Detail", detail)] });
  root.render(<BookmarksPanel />);
  await userEvent.click(page.getByRole("treeitem", { name: "Detail" }));
  expect(goToPoint).toHaveBeenCalledWith(3, 300, 500);
});
