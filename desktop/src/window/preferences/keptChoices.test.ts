/*
 * Checks that a choice outlives a crash through its file, and that a proper close removes that
 * file.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startTestShell } from "../../startup/testShell";
import { KeptChoices } from "./keptChoices";

test("what people chose is there after a crash, and the browser's word counts after a proper end", async () => {
  const { host, shell } = await startTestShell();
  const file = join(host.userData, "choices.json");
  host.send("desktop:keep-choice", ["author", "Ann"]);
  host.send("desktop:keep-choice", ["author", "Bea"]);
  host.send("desktop:keep-choice", ["tools", 7]);
  await expect.poll(() => existsSync(file)).toBe(true);
  // A second instance on the same folder plays the next start. It gets the later author, "Bea",
  // without the number sent for "tools", and hands the choices out once.
  const afterCrash = new KeptChoices(host, shell.page, shell.window);
  expect([afterCrash.take(), afterCrash.take()]).toEqual([{ author: "Bea" }, undefined]);
  host.send("desktop:keep-choice", ["author", "Cleo"]);
  shell.window.events.emit("closing");
  expect(existsSync(file)).toBe(false);
  expect(new KeptChoices(host, shell.page, shell.window).take()).toBeUndefined();
});
