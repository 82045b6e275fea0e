import type { OpenedFile } from "@quorvel/core/bridge";
import { expect, test, vi } from "vitest";
import { askForDrawings, openShellDrawings } from "./firstDrawings";

test("drawings that the shell sends before they can be opened are opened first", () => {
  let send: (file: OpenedFile) => void = () => {};
  const onOpen = (listener: typeof send) => {
    send = listener;
  };
  const desktop = { ready: vi.fn(), onOpen };
  const file = (name: string) => ({ name }) as OpenedFile;
  askForDrawings(desktop);
  expect(desktop.ready).toHaveBeenCalledOnce();
  for (const name of ["a", "b"]) send(file(name));
  const opened: string[] = [];
  openShellDrawings(desktop, ({ name }) => opened.push(name));
  send(file("c"));
  expect(opened).toEqual(["a", "b", "c"]);
});
