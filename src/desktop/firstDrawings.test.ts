/*
 * Plays the shell with a bare `send` function: "a" and "b" come while no opener is set, so they
 * reach the early listener and wait. The opener then gets both in their order, and "c" goes to it
 * alone.
 */
import type { OpenedFile } from "@quorvel/core/bridge/files";
import { expect, test, vi } from "vitest";
import { askForDrawings, openShellDrawings } from "./firstDrawings";

test("drawings that the shell sends before they can be opened are opened first", () => {
  let send: (file: OpenedFile) => void = () => {};
  const onOpen = (listener: typeof send) => {
    send = listener;
  };
  const desktop = { ready: vi.fn(), onOpen };
  const file = (name: string) => ({ name }) as OpenedFile;
  const early: string[] = [];
  askForDrawings(desktop, ({ name }) => early.push(name));
  expect(desktop.ready).toHaveBeenCalledOnce();
  for (const name of ["a", "b"]) send(file(name));
  const opened: string[] = [];
  openShellDrawings(desktop, ({ name }) => opened.push(name));
  send(file("c"));
  expect([early, opened]).toEqual([
    ["a", "b"],
    ["a", "b", "c"],
  ]);
});
