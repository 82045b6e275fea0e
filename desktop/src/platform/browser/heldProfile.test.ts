/*
 * Checks, against a real lock held by a second process, that `profileLetGo` returns at once for an
 * absent or unlocked file and otherwise only after the release.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { profileLetGo } from "./heldProfile";

test.runIf(process.platform === "linux")("a start waits until the browser before has let go of its files", async () => {
  const profile = mkdtempSync(join(tmpdir(), "quorvel-held-"));
  await profileLetGo(profile); // the first start ever
  const folder = join(profile, "Default", "Local Storage", "leveldb");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "LOCK"), "");
  await profileLetGo(profile);

  // `flock` runs the shell only once it has the lock, so the word "held" proves that the lock is
  // in place.
  const holder = spawn("flock", [join(folder, "LOCK"), "sh", "-c", "echo held; read line"]);
  await once(holder.stdout, "data");
  let isFree = false;
  const free = profileLetGo(profile).then(() => {
    isFree = true;
  });
  await setImmediate(); // it has looked once by then
  expect(isFree).toBe(false);
  // The newline ends `read`, and with the shell goes the lock; the next look, about 50 ms later at
  // most, finds it gone.
  holder.stdin.end("\n");
  await free;
});
