import { appStore } from "@app/state/app-store";
import { noteChange } from "@app/state/drawing";
import { setCurrentAdapter, setPageActions } from "@app/state/engine-access";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { viewerStore } from "@app/state/viewer-store";
import { expect, test } from "vitest";
import { keepCopyOf } from "./drafts";
import { bringBackLostDrawings } from "./lostDrawings";
import { openBytes } from "./opening";
import { installTabs } from "./tabs";

test("drawings that the page before left unsaved are tabs again", async () => {
  setCurrentAdapter(fakeAdapter());
  setPageActions({ openBytes, goTo: () => {}, downloadBlob: () => true, copyOfOpenPdf: () => Promise.reject() });
  installTabs();
  for (const name of ["kept.pdf", "clean.pdf"]) await keepCopyOf(name, new TextEncoder().encode(name));
  sessionStorage.setItem("quorvel-markup.unsaved", '["kept.pdf", "gone.pdf"]');
  await bringBackLostDrawings();
  const { tabs } = viewerStore.get().tabs;
  expect([tabs.map(({ name }) => name), appStore.get().toast]).toEqual([["kept.pdf"], null]);

  // It stays noted until its drafts can be laid over it, and is noted again as soon as it is unsaved.
  const noted = () => sessionStorage.getItem("quorvel-markup.unsaved");
  expect(noted()).toBe('["kept.pdf"]');
  tabs[0].drawing.ownMarkups = "read";
  viewerStore.set({ menu: null });
  expect(noted()).toBe("[]");
  noteChange(tabs[0].drawing);
  expect(noted()).toBe('["kept.pdf"]');
});
