/*
 * Runs the settings dialog in a real browser, with real stores and a fake engine adapter. Each
 * test opens one tab with `open`, works it by mouse and keyboard, and then checks the stores as
 * well as the page. Stores and local storage outlive a test, so the hooks clear them around each
 * one. The last test needs no dialog and checks only the sentences about the default PDF program.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { startTheme, themeStore } from "@app/state/theme/themeStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { defaultPdfStatusText } from "./settings-dialog/DefaultPdfRow";
import { SettingsDialog } from "./settings-dialog/SettingsDialog";
import { settingsSearchIndex } from "./settings-dialog/searchIndex";

let root: Root;
let host: HTMLElement;
const onClose = vi.fn();

beforeEach(async () => {
  await page.viewport(1000, 800);
  // Cleared before the theme starts, so that it does not begin with what an earlier test stored.
  localStorage.clear();
  startTheme();
  setCurrentAdapter(fakeAdapter());
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  // Shortcuts are put back by hand, or a key changed in one test would still be taken in the next.
  viewerStore.set({ shortcuts: {} });
  onClose.mockClear();
});

const open = (tab: string, focus?: string) => {
  // The dialog reads `tab` and `focus` only as it mounts, so the key makes a new one for each
  // pair. `flushSync` has the focus set before `open` returns.
  flushSync(() => root.render(<SettingsDialog key={`${tab} ${focus}`} tab={tab} focus={focus} onClose={onClose} />));
};
/**
 * Without `exact`, "Delete" would also match "Delete Office".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("every setting that the search lists can be found and focused", async () => {
  // Collected rather than checked one by one, so a failure names all the settings that were
  // missed.
  const missed: string[] = [];
  for (const { tab, label } of settingsSearchIndex()) {
    open(tab, label);
    const focused = document.activeElement!;
    // The focus is on a control, while the name often stands beside it, so the text of the whole
    // row or group is compared.
    const place = focused.closest(".theme-card, .colour-row, .switch-row, .field, fieldset") ?? focused;
    if (!place.textContent!.toLowerCase().includes(label.toLowerCase()))
      missed.push(`${label}: ${focused.outerHTML.slice(0, 90)}`);
  }
  expect(missed).toEqual([]);
});

test("a command gets the key that is pressed, and takes it from another one when told to", async () => {
  open("keys");
  await page.getByRole("button", { name: "Change Undo" }).click();
  // Shift pressed alone is not taken as a shortcut. Ctrl+W is refused, yet the editor goes on
  // listening, so the next key needs no new click.
  await userEvent.keyboard("{Shift}{Control>}w{/Control}");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Ctrl+W cannot be used: the browser");
  await userEvent.keyboard("{Control>}d{/Control}");
  await button("Replace").click();
  // The empty string records that Duplicate has lost its key, which differs from having no entry.
  expect(viewerStore.get().shortcuts).toEqual({ undo: "Ctrl+D", duplicate: "" });
  // Reset would give Duplicate its Ctrl+D back, but Undo holds that now, so the editor asks first.
  await page.getByRole("button", { name: /^Reset Duplicate/ }).click();
  await expect.element(page.getByText("Ctrl+D is already Undo.")).toBeVisible();
  await button("Cancel").click();
  await button("Reset Undo").click();
  await page.getByRole("button", { name: "Change Undo" }).click();
  // Escape ends the wait for a key and must not reach the dialog, which would close.
  await userEvent.keyboard("{Escape}");
  expect(onClose).not.toHaveBeenCalled();
  // Undo has no entry after its reset, and the cancelled reset has left Duplicate without a key.
  expect(viewerStore.get().shortcuts).toEqual({ duplicate: "" });
});

test("changed colours are kept as a theme, which can be renamed and deleted", async () => {
  open("appearance");
  const name = themeStore.get().name;
  await page.getByRole("textbox", { name: `Accent colour, ${name} theme` }).fill("#aa3300");
  // The colour may stand in the root's own style or in the theme's style element, so both are
  // searched.
  expect(
    document.documentElement.style.cssText + document.querySelector("#quorvel-theme-colours")!.textContent,
  ).toContain("--accent: #aa3300");
  await page.getByRole("textbox", { name: "Theme name" }).fill("Site");
  await button("Save as theme").click();
  await expect.element(page.getByRole("radio", { name: "Site" })).toBeChecked();
  await button("Rename Site").click();
  // The typed name replaces "Site" instead of following it, as the next button is "Delete Office".
  await userEvent.keyboard("Office{Enter}");
  await button("Delete Office").click();
  // The second button confirms; the first one only asks.
  await button("Delete").click();
  expect(themeStore.get().prefs.saved).toEqual([]);
  await expect.element(page.getByText('Deleted "Office".')).toBeVisible();
});

test("who passes the brightness by the Tab key changes no colour", async () => {
  open("appearance");
  const { prefs } = themeStore.get();
  page.getByRole("slider", { name: "Colour wheel" }).element().focus();
  await userEvent.keyboard("{Tab}");
  await expect.element(page.getByRole("slider", { name: "Brightness" })).toHaveFocus();
  // The same object, not just an equal one: passing through has written nothing.
  expect(themeStore.get().prefs).toBe(prefs);
  // One real step and then leaving adds exactly one recent colour.
  await userEvent.keyboard("{ArrowLeft}{Tab}");
  expect(themeStore.get().prefs.recent).toHaveLength(prefs.recent.length + 1);
});

test("a profile keeps the layout and brings it back", async () => {
  appStore.set({ panels: { left: null, right: "search", notesWide: false, scale: false } });
  open("profiles");
  await page.getByRole("textbox", { name: "Profile name" }).fill("Finding");
  await userEvent.keyboard("{Enter}");
  // Closes the search panel, so the screen no longer matches the profile and is marked as
  // modified.
  appStore.set({ panels: { left: null, right: null, notesWide: false, scale: false } });
  await expect.element(page.getByText("(modified)")).toBeVisible();
  await button("Use Finding").click();
  expect(appStore.get().panels.right).toBe("search");
  await expect.element(page.getByText("(modified)")).not.toBeInTheDocument();
  expect(localStorage.getItem("quorvel-markup.profiles")).toContain("Finding");
});

test("what is said of the default PDF program", () => {
  // The last two cases differ only in `ok`: the hint about Default apps needs a success.
  const other = { isDefault: false };
  expect([
    defaultPdfStatusText(null, null).text,
    defaultPdfStatusText({ isDefault: true }, null).offersChange,
    defaultPdfStatusText(other, { ok: true, how: "settings" }).text,
    defaultPdfStatusText(other, { ok: false, how: "settings" }).text,
  ]).toEqual([
    "Checking...",
    false,
    "Windows has opened Default apps. Choose Quorvel PDF for .pdf there.",
    "Another program opens PDF files by default.",
  ]);
});
