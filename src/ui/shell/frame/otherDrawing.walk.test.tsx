/*
 * Walks through the commands of the menus, starting each on one drawing and switching to another
 * while it may still be running. The other drawing must keep its facts, the first must not come
 * back to the front, and dialogs that belong to it must be gone. Faults are collected, so one run
 * names them all. The titles of the dialogs seen on the way are at last compared with those found
 * in the source code.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { activate, cycle } from "@app/drawings/tabs/drawingTabs";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { hubStore, navigateHub } from "@app/state/hubStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { allCommands } from "@app/ui/menus/testCommands";
import { fetchViewsWhenIdle } from "@app/widgets/late-views/later";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { wait } from "@quorvel/core/events/wait";
import { testForm } from "@quorvel/forms/fields/testForm";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeSaved, showFrame, soon } from "./testFrame";
import { standstill } from "./testViews";

/** They are about files, or the application. */
const OUTLIVING = [
  ...["Start a session", "Join a session", "Digital IDs", "Keyboard shortcuts", "Settings", "Search commands"],
  ...["Combine files", "Create PDF portfolio", "Batch actions", "Custom tools", "Record steps", "Web page"],
];
/** These ask something, or need a drawing that has more than a form. They close as all others do. */
const NEED_MORE = [
  ...["Give a sender key", "Digital ID", "Password", "Compare", "Save recorded steps", "Split", "Web page"],
  ...["Redaction check", "Open link", "Save markups (XFDF)", "Every page is chosen", "Import as layer", "Merge layers"],
  ...["Dynamic stamp", "Scripts in this PDF", "Files in this PDF", "Media in this PDF", "Open this link?"],
  "Table to spreadsheet",
];
/** Tools and settings wait for nothing. */
const WITHOUT_WAIT = /^(Settings|Tools|Toolbar tabs) >/;

beforeEach(() => {
  // Downloads, file pickers, other windows and the printer.
  for (const { prototype } of [HTMLAnchorElement, HTMLInputElement])
    vi.spyOn(prototype, "click").mockImplementation(() => {});
  vi.spyOn(window, "open").mockReturnValue(null);
  vi.spyOn(window, "print").mockImplementation(() => {});
  return showFrame();
});
afterEach(() => void vi.restoreAllMocks());

const FORM = testForm({ price: { entries: "/FT /Tx /V (100)" } });

/** All have the same name, content and markup ids, as copies in two folders do. */
async function openCopy(): Promise<Drawing> {
  // Each drawing gets its own copy of the bytes, so that two tabs never share one array.
  const drawing = (await openBytes(FORM.slice(), "plan.pdf"))!;
  await soon(() => expect(drawing.ownMarkups).toBe("read"));
  const place = { page: 0, box: { x1: 10, y1: 10, x2: 90, y2: 40 }, rotation: 0 } as const;
  drawing.store.add([createAnnotation("square", { ...place, id: "same", contents: "Check" })]);
  return drawing;
}

/**
 * The markups come last and are spread out, so that adding or removing one changes the length of
 * the list.
 */
const factsOf = ({ bytes, changes, pageIds, store }: Drawing) => [bytes, changes, pageIds, ...store.all()];
/**
 * Facts are compared by identity: a markup replaced by an equal one counts as changed, one altered
 * in place would not.
 */
const isSame = (before: readonly unknown[], now: readonly unknown[]) =>
  before.length === now.length && before.every((fact, index) => fact === now[index]);

/** Dialogs, and cards that ask something. */
function openDialogs(): string[] {
  return [...document.querySelectorAll("dialog[open], [role=dialog]")].map(
    (dialog) => dialog.ariaLabel ?? dialog.querySelector("h2")?.textContent ?? "",
  );
}

/**
 * Cancels dialogs as Escape would, in up to five rounds with 10 ms between them, since closing one
 * may take a moment or bring up another. A dialog that stays open doesn't hang the walk.
 */
async function closeAll(): Promise<void> {
  for (let tries = 0; tries < 5 && openDialogs().length > 0; tries++) {
    for (const dialog of document.querySelectorAll("dialog[open]")) {
      dialog.dispatchEvent(new Event("cancel", { cancelable: true }));
    }
    await wait(10);
  }
  if (hubStore.get().route.view !== "viewer") navigateHub({ view: "viewer" });
}

/** The person chooses its tab, goes on with a key, or opens a third one. */
const WAYS: readonly ((other: Drawing) => unknown)[] = [({ id }) => activate(id), () => cycle(1), () => openCopy()];

const SOURCES = import.meta.glob<string>(["/src/**/*.tsx", "!/src/**/*.test.tsx"], {
  query: "?raw",
  import: "default",
});

/** Those of all dialogs that the application has, but for titles that are put together. */
async function allTitles(): Promise<readonly string[]> {
  const sources = await Promise.all(Object.values(SOURCES).map((load) => load()));
  // Only titles written as plain strings match, and only before the first ">" of the tag.
  return sources.flatMap((source) =>
    [...source.matchAll(/<DialogShell\s[^>]*?title="([^"]*)"/g)].map(([, title]) => title!),
  );
}

test("what is started on one drawing is done to no other, and its dialogs close with it", {
  timeout: 900_000,
}, async () => {
  const labels = new Set<string>();
  // The path gets " >" appended, so that the pattern fits both "Tools" itself and what lies below
  // it.
  const keys = allCommands().flatMap(({ path, label }) => {
    if (WITHOUT_WAIT.test(`${path} >`) || labels.has(label)) return []; // some stand in several menus
    labels.add(label);
    return [`${path} > ${label}`];
  });
  // With the code of the views fetched beforehand, a dialog doesn't come late merely because it is
  // still loading.
  await fetchViewsWhenIdle([]);
  const faults: string[] = [];
  const seen = new Set<string>();
  for (const [index, key] of keys.entries()) {
    // The command before may have closed or opened tabs. The first two are used again, missing
    // ones are opened, and further ones closed.
    const tabs = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);
    const plan = tabs[0] ?? (await openCopy());
    const other = tabs[1] ?? (await openCopy());
    for (const { id } of tabs.slice(2)) await closeSaved(id);
    await activate(plan.id);
    await soon(() => expect(pagePanelStore.get().busy).toBeNull()); // the tool before may still be changing its pages
    // Looked up anew in each round, as whether a command is disabled may depend on the drawing now
    // in front.
    const command = allCommands().find(({ path, label }) => `${path} > ${label}` === key);
    if (!command || command.disabled) continue;
    const before = factsOf(other);
    // Not awaited, because a command that asks something may not end before its dialog is
    // answered; the switch is meant to come in between.
    Promise.resolve(command.run()).catch(() => {}); // the person was told
    await standstill();
    for (const title of openDialogs()) seen.add(title);
    // Rounds 0, 9 and 18 open a third copy. Otherwise even rounds choose the tab and odd ones
    // cycle, so round 1 cycles and round 2 chooses.
    await WAYS[index % 9 === 0 ? 2 : index % 2]!(other);
    await inTurn(() => {});
    await wait(20);
    if (!isSame(before, factsOf(other))) faults.push(`${key} changed another drawing`);
    // The commands for the next and previous drawing change the front themselves, so the switch
    // after them may rightly lead back to the first.
    if (frontDrawing() === plan && !/(Next|Previous) drawing$/.test(key)) faults.push(`${key} came back to the front`);
    const left = openDialogs().filter((title) => !OUTLIVING.includes(title));
    if (left.length > 0) faults.push(`${key} left "${left}" open`);
    await closeAll();
  }
  expect(faults).toEqual([]);
  // A dialog with a plain title that no command brought up fails here unless NEED_MORE lists it.
  expect((await allTitles()).filter((title) => !seen.has(title) && !NEED_MORE.includes(title))).toEqual([]);
});
