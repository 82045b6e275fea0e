/*
 * Runs `windowSwitches` on a temporary profile for what it writes there, and ignores the command
 * line that it returns.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { windowSwitches } from "./launchOptions";

test("the browser saves no page, no passwords and nothing that is typed, and its other settings stay", async () => {
  const profile = await mkdtemp(join(tmpdir(), "profile-"));
  const file = join(profile, "Default", "Preferences");
  await mkdir(join(profile, "Default"));
  // `version` and `zoom` are settings that the code doesn't know: one inside a group that it
  // changes, one beside it.
  await writeFile(file, JSON.stringify({ autofill: { profile_enabled: true, version: 7 }, zoom: 1 }));
  const bounds = { width: 800, height: 600 };
  // `program` must be a readable file, as its checksum names the cache folder; nothing connects to
  // the port.
  windowSwitches({ profile, program: import.meta.filename, port: 1, bounds });
  expect(JSON.parse(await readFile(file, "utf8"))).toMatchObject({
    autofill: { profile_enabled: false, credit_card_enabled: false, version: 7 },
    credentials_enable_service: false,
    zoom: 1,
  });
  // No such file existed before, so it holds our one setting alone.
  const shared = JSON.parse(await readFile(join(profile, "Local State"), "utf8"));
  expect(shared).toEqual({ select_file_dialogs: { allowed: false } });
  await rm(profile, { recursive: true });
});
