/*
 * Checks that a write refused for want of room makes the desktop shell bring its window back once
 * focus is lost, and not before.
 */
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { afterEach, expect, test, vi } from "vitest";
import { DraftStorage, NO_DATABASE } from "./draftStorage";

afterEach(() => {
  window.quorvelDesktop = undefined;
  vi.restoreAllMocks();
});

test("the browser's own message about a full disk takes the keys from nobody", async () => {
  const shell = vi.fn();
  window.quorvelDesktop = { shell } as Partial<QuorvelDesktop> as QuorvelDesktop;
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const appendJournal = () => Promise.reject(new DOMException("", "QuotaExceededError"));
  const storage = new DraftStorage({ ...NO_DATABASE, appendJournal });
  await expect(storage.appendJournal("plan.pdf|1|a", [])).rejects.toThrow();
  expect(shell).not.toHaveBeenCalled();
  // The listener is there for one blur only: the first calls the shell, the second, from a person
  // leaving on purpose, must not.
  for (const _ of ["the message", "the person, who goes elsewhere"]) window.dispatchEvent(new Event("blur"));
  expect(shell.mock.calls).toEqual([["bringToFront"]]);
});
