import { encryptInWorker } from "@app/commands/document-tools/encryption";
import { openBytes } from "@app/drawings/opening/openBytes";
import { changeCompare } from "@app/search/compare/comparison/comparison";
import {
  compareWithItself,
  overlayOfSheet,
  startComparison,
  swapSides,
} from "@app/search/compare/comparison/runningComparison";
import { saveChangeList } from "@app/search/compare/comparison/saveChangeList";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { setSessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { testForm } from "@quorvel/forms/fields/testForm";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

beforeEach(showFrame);

const SIZE = { width: 1000, height: 700 };
const WALL = "100 100 600 10 re f 100 100 10 400 re f";
const DOOR = "300 300 60 60 re f";
const comparison = () => viewerStore.get().compare!;
const listed = () =>
  comparison().changes.map(({ id, kind, removed = 0, added = 0 }) => [id, kind, removed > 0, added > 0]);

test("compares the drawing in front with another one, and leaves it as it was", async () => {
  const opened = await openBytes(testDrawing([`${WALL} ${DOOR}`, WALL], SIZE), "P2.pdf");
  const { store } = engineInFront().requireMarkupEngine();
  store.add(createAnnotation("square", { page: 0, box: { x1: 10, y1: 10, x2: 90, y2: 90 }, rotation: 0 }));
  const changes = opened!.changes;
  await userEvent.click(page.getByRole("button", { name: "Compare", exact: true }));
  await expect.element(page.getByText("Compare P2.pdf with")).toBeVisible();
  viewerStore.set({ dialog: null });

  await startComparison(testDrawing([WALL], SIZE), "P1.pdf", { chosenRevised: false });
  await soon(() => expect(comparison().busy).toBe(false));
  expect(comparison()).toMatchObject({ oldName: "P1.pdf", newName: "P2.pdf", sheets: 2, error: null });
  expect(listed()).toEqual([
    ["1-d0", "drawing", false, true],
    ["2-sheet", "sheet", false, false],
  ]);
  const { area } = comparison().changes[0]!;
  expect([area!.x1, area!.y1, area!.x2, area!.y2].map((value) => Math.round(value / 5) * 5)).toEqual([
    300, 300, 360, 360,
  ]);
  await expect.element(page.getByRole("button", { name: "Line work added" })).toBeVisible();
  expect(document.querySelector(".header [aria-label='Comments']")).toHaveProperty("disabled", true);
  await userEvent.click(page.getByRole("menuitem", { name: "Edit" }));
  await expect
    .element(page.getByRole("menuitem", { name: "Find..." }))
    .toHaveAttribute("title", "Close the comparison first");
  await userEvent.keyboard("{Escape}{Escape}");
  const sheetBottoms = () =>
    [...document.querySelectorAll(".compare-pane .page[data-page='0']")].map(
      (sheet) => sheet.getBoundingClientRect().bottom,
    );
  const [bottom] = sheetBottoms();
  await userEvent.keyboard("{F1}");
  await soon(() => expect(sheetBottoms()[0]).not.toBe(bottom));
  await soon(() => expect(sheetBottoms()[1]).toBeCloseTo(sheetBottoms()[0], 0));
  await userEvent.click(page.getByRole("button", { name: "Close help" }));
  await userEvent.click(page.getByRole("radio", { name: "Overlay" }));
  await expect.element(page.getByRole("img", { name: "Changes on sheet 1" })).toBeVisible();
  changeCompare({ sheet: 2 });
  expect((await overlayOfSheet(2))?.sheet).toBe(2);

  swapSides();
  await soon(() => expect(comparison().busy).toBe(false));
  expect(listed()[0]).toEqual(["1-d0", "drawing", true, false]);
  expect(comparison().sheetInfo.map(({ kind }) => kind)).toEqual(["matched", "removed"]);

  await userEvent.keyboard("{Control>}a{/Control}{Delete}{Escape}");
  expect(viewerStore.get().compare).toBeNull();
  expect(appStore.get().doc).toMatchObject({ phase: "ready", name: "P2.pdf" });
  expect(engineInFront().engineHandles()?.backend.pageCount).toBe(2);
  expect([store.size, opened!.changes]).toEqual([1, changes]);
});

test("a drawing beside itself begins at the page that was looked at", async () => {
  await openBytes(testDrawing([WALL, DOOR], SIZE), "plan.pdf");
  engineInFront().goTo(2);
  await soon(() => expect(appStore.get().page).toBe(2));
  compareWithItself();
  const panes = () => [...document.querySelectorAll(".compare-pane")];
  await soon(() => expect(panes()).toHaveLength(2));
  for (const pane of panes()) {
    const distance = () => {
      const sheet = pane.querySelector(".page[data-page='1']");
      return sheet ? sheet.getBoundingClientRect().top - pane.getBoundingClientRect().top : Number.NaN;
    };
    await soon(() => expect(Math.abs(distance())).toBeLessThan(100));
  }
});

test("what is filled into a form is compared, typed a moment ago or not", async () => {
  const priced = (price: string) => testForm({ price: { entries: `/FT /Tx /V (${price})` } });
  await openBytes(priced("12.50"), "offer.pdf");
  const changes = async (other: string) => {
    await startComparison(priced(other), "contract.pdf", { chosenRevised: true });
    await soon(() => expect(comparison().busy).toBe(false));
    return comparison().changes.flatMap(({ kind, before, after }) => (kind === "drawing" ? [] : [[before, after]]));
  };
  expect(await changes("99.50")).toEqual([["12.50", "99.50"]]);
  viewerStore.set({ compare: null });
  await userEvent.fill(page.getByRole("textbox", { name: "price" }), "99.50");
  expect(await changes("99.50")).toEqual([]);
});

test("the report is locked when one of the drawings is, and isn't made of one that may not be copied", async () => {
  const passwords = { openPassword: "", permissionsPassword: "owner", permissions: DEFAULT_PERMISSIONS };
  const locked = await encryptInWorker(testDrawing([WALL], SIZE), { kind: "passwords", ...passwords });
  const chosenDrawing = await openBytes(locked.slice(), "locked.pdf");
  const unlocked = chosenDrawing!.bytes!;
  await openBytes(testDrawing([DOOR], SIZE), "open.pdf");
  const saved: Promise<Blob>[] = [];
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(fetch(this.href).then((response) => response.blob()));
  });
  for (const [content, options] of [[locked], [unlocked, { chosenDrawing }]] as const) {
    await startComparison(content, "locked.pdf", { chosenRevised: true, ...options });
    await soon(() => expect(comparison().busy).toBe(false));
    await saveChangeList("pdf");
    expect(await (await saved.pop()!).text()).toContain("/Encrypt");
  }
  setSessionPermissions(chosenDrawing!, { saveCopy: false, print: true, markupAlert: false });
  await saveChangeList("pdf");
  click.mockRestore();
  expect(saved).toEqual([]);
});

test("ends with the drawing that it compares", async () => {
  const first = await openBytes(testDrawing([WALL], SIZE), "P1.pdf");
  await startComparison(testDrawing([DOOR], SIZE), "other.pdf", { chosenRevised: true });
  expect(comparison().oldName).toBe("P1.pdf");
  expect(first).not.toBeNull();
  await openBytes(testDrawing([DOOR], SIZE), "P2.pdf");
  expect(viewerStore.get().compare).toBeNull();
});

test("sheets of different sizes open at one zoom: a wall is as long on both", async () => {
  await openBytes(testDrawing([WALL], SIZE), "large.pdf");
  await startComparison(testDrawing([WALL], { width: 500, height: 350 }), "small.pdf", { chosenRevised: false });
  const widths = () =>
    [...document.querySelectorAll(".compare-pane .page[data-page='0']")].map(
      (sheet) => sheet.getBoundingClientRect().width,
    );
  await soon(() => expect(widths()[1]! / widths()[0]!).toBeCloseTo(2, 1));
});
