import "@app/widgets/look";
import "./bookmarks.css";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { makeOutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { BookmarkTree } from "./BookmarkTree";

const dest = { page: 0, left: 0, top: 0, zoom: null, fit: "Fit" } as const;
const outline = Array.from({ length: 200 }, (_, place) => makeOutlineItem(`Mark ${place}`, dest));
const shown = { active: "", renamed: "" };
const titleOf = (id: string | null) => outline.find((item) => item.id === id)?.title ?? "";

function Tree() {
  const [activeId, setActiveId] = useState<string | null>(null);
  const [marked, setMarked] = useState<readonly string[]>([]);
  shown.active = titleOf(activeId);
  return (
    <BookmarkTree
      {...{ outline, labels: [], isOff: false, isLocked: false, activeId, marked, renamed: null }}
      onActivate={setActiveId}
      onMark={setMarked}
      onRename={(id) => {
        shown.renamed = titleOf(id);
      }}
      onDelete={() => {}}
    />
  );
}

const host = document.createElement("div");
const root = createRoot(host);
afterEach(() => {
  root.unmount();
  host.remove();
});

test("a clicked bookmark stays under the pointer, and the keys go on from it", async () => {
  setCurrentAdapter(fakeAdapter());
  host.style.cssText = "display: flex; flex-direction: column; width: 300px; height: 300px";
  document.body.append(host);
  root.render(<Tree />);
  const row = (place: number) => page.getByRole("treeitem", { name: `Mark ${place} 1` });
  await userEvent.click(row(2));
  await userEvent.keyboard("{ArrowDown>70/}");
  expect(shown.active).toBe("Mark 72");

  const tree = page.getByRole("tree").element();
  tree.scrollTop = 16;
  await userEvent.dblClick(tree, { position: { x: 90, y: 6 } });
  expect([shown.renamed, tree.scrollTop]).toEqual(["Mark 0", 16]);

  // What is left of several chosen ones is what the buttons change.
  await userEvent.click(row(3), { modifiers: ["Control"] });
  await userEvent.click(row(3), { modifiers: ["Control"] });
  expect(shown.active).toBe("Mark 0");
});
