import { appStore } from "@app/state/app-store/appStore";
import { noteChange } from "@app/state/drawing/changes";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { setPageActions } from "@app/state/engine-access/pageActions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { expect, test, vi } from "vitest";
import { keepCopyOf } from "./drafts/keptFiles";
import { bringBackLostDrawings } from "./lostDrawings";
import { openBytes } from "./opening/openBytes";
import { installTabs } from "./tabs/drawingTabs";

test("drawings that the page before left unsaved are tabs again", async () => {
  setCurrentAdapter(fakeAdapter());
  setPageActions({ openBytes, goTo: () => {}, downloadBlob: () => true, copyOfOpenPdf: () => Promise.reject() });
  installTabs();
  for (const name of ["kept.pdf", "clean.pdf", "in library.pdf"])
    await keepCopyOf(name, new TextEncoder().encode(name));
  const inLibrary = { name: "in library.pdf", libraryFile: "1" };
  sessionStorage.setItem("quorvel-markup.unsaved", JSON.stringify(["kept.pdf", "gone.pdf", inLibrary]));
  const openFromLibrary = vi.fn(async () => true);
  await bringBackLostDrawings(openFromLibrary);
  expect(openFromLibrary.mock.calls).toEqual([["1", "in library.pdf"]]);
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
  libraryHooks.fileOf = () => "2";
  viewerStore.set({ menu: null });
  expect(noted()).toBe('[{"name":"kept.pdf","libraryFile":"2"}]');
});
