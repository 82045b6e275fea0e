import { openForCommands } from "@app/commands/pages/testCommands";
import { appStore } from "@app/state/app-store/appStore";
import { goTo } from "@app/state/engine-access/engineCommands";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { beforeAll, expect, test, vi } from "vitest";
import { savePageActions } from "./PageActionsDialog";
import { pageActionsState } from "./pageActionsState";
import { readPageActionsCached } from "./readingActions";
import { watchPageActions } from "./watchPages";

const address = (uri: string) => `<< /S /URI /URI (${uri}) >>`;
/** Leaving page 1 leads to page 4; page 2 asks to open an address, and so does page 4. */
const PLAN = testPdf({
  3: testPage("/AA << /C << /S /GoTo /D [6 0 R /Fit] >> >>"),
  4: testPage(`/AA << /O ${address("https://example.com/two")} >>`),
  5: testPage(),
  6: testPage(`/AA << /O ${address("https://example.com/four")} >>`),
});

beforeAll(async () => {
  const unwatch = watchPageActions();
  const { end } = await openForCommands(PLAN);
  return async () => {
    unwatch();
    await end();
  };
});

test("pages do what they should when they are left and shown, and nothing after that", async () => {
  expect(pageActionsState.get().link).toBeNull();
  goTo(2);
  await vi.waitFor(() => expect(pageActionsState.get().link).toBe("https://example.com/two"));
  expect(appStore.get().page).toBe(4);
  pageActionsState.set({ link: null });
  goTo(3);
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect([appStore.get().page, pageActionsState.get().link]).toEqual([3, null]);

  expect(await savePageActions({ page: 2, open: { kind: "goto", page: 0 }, close: null })).toBe(true);
  expect(appStore.get().toast?.text).toBe("Page 3: actions saved");
  expect((await readPageActionsCached())[2]).toEqual({ open: { kind: "goto", page: 0 }, close: null });
  expect(appStore.get().page).toBe(3);
});
