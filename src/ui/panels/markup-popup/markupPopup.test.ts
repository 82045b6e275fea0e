import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { menuHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { noteWishes } from "@app/state/noteFocus";
import { afterEach, expect, test, vi } from "vitest";
import { placeMarkupPopup } from "./popupPlace";
import { installSelectionMenuActions } from "./selectionMenuActions";

const host = { x: 100, y: 50, width: 800, height: 600 };
const size = { width: 200, height: 36 };
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const still = { x: 0, y: 0 };

test.each([
  ["below", box(400, 300, 100, 50), [], still, { x: 350, y: 360 }],
  ["clear of the handles", box(400, 300, 100, 50), [box(440, 360, 20, 20)], still, { x: 350, y: 390 }],
  ["past handles without a place", box(400, 300, 100, 50), [box(Number.NaN, 0, 9, 9)], still, { x: 350, y: 360 }],
  ["above, at the lower edge", box(400, 580, 100, 50), [], still, { x: 350, y: 534 }],
  ["beside what fills the height", box(200, 60, 100, 580), [], still, { x: 310, y: 332 }],
  ["nowhere, with too little in view", box(400, 627, 100, 50), [], still, null],
  ["beside a thin line", box(400, 300, 100, 0), [], still, { x: 350, y: 310 }],
  ["aside, and never out of the sheet's room", box(400, 300, 100, 50), [], { x: 900, y: -40 }, { x: 700, y: 320 }],
])("the popup goes %s", (_, selection, handles, moved, place) => {
  expect(placeMarkupPopup(host, { selection, handles }, size, moved)).toEqual(place);
});

const turnSelection = vi.fn(() => 1);
vi.stubGlobal("window", { innerWidth: 1440 });
const end = installSelectionMenuActions();
afterEach(() => appStore.reset());

test("entries of the sheet's menu rename and turn what is selected, and keep the last page", () => {
  setCurrentAdapter(fakeAdapter({ turnSelection, groupRootId: (id) => (id === "b" ? "a" : id) }));
  const page = { number: 1, width: 1, height: 1, label: "1" };
  appStore.set({ selection: ["b"], doc: { ...EMPTY_DOC, phase: "ready", pages: [page] } });
  const run = (id: string) => menuHooks.contextAction?.(id, 1);
  expect(["rotateMarkupCw", "rotateMarkupCcw", "rename", "deletePage", "zoomHere"].map(run)).toEqual([
    ...[true, true, true, true, false],
  ]);
  expect(turnSelection.mock.calls).toEqual([[-90], [90]]);
  expect([noteWishes.get().renamed, appStore.get().selection]).toEqual(["a", ["a"]]);
  expect(appStore.get().toast?.text).toBe("A drawing keeps at least one page.");
  end();
  expect(run("rename")).toBeUndefined();
});
