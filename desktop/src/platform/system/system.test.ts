import { expect, test } from "vitest";
import { parseDisplays } from "./displays";
import { KeyringStorage } from "./keyring";
import type { RunTool } from "./tools";

test("displays are read with the main one first", () => {
  const listing = `Screen 0: minimum 8 x 8, current 4480 x 1440, maximum 32767 x 32767
HDMI-1 connected 2560x1440+1920+0 (normal left inverted right x axis y axis) 597mm x 336mm
DP-1 disconnected (normal left inverted right x axis y axis)
eDP-1 connected primary 1920x1080+0-20 (normal left inverted right x axis y axis) 344mm x 194mm`;
  expect(parseDisplays(listing)).toEqual([
    { x: 0, y: -20, width: 1920, height: 1080 },
    { x: 1920, y: 0, width: 2560, height: 1440 },
  ]);
});

test("secrets are sealed with a key of the keyring, and not at all without one", async () => {
  let kept = "";
  const keyring: RunTool = async (_, [verb], input) => {
    if (verb === "store") kept = input!;
    return { code: verb === "lookup" && !kept ? 1 : 0, output: kept };
  };
  const storage = new KeyringStorage(keyring, "secret-tool");
  const sealed = await storage.seal("sécret");
  expect(await new KeyringStorage(keyring, "secret-tool").open(sealed)).toBe("sécret");
  await expect(storage.open(sealed.with(-1, sealed.at(-1)! ^ 1))).rejects.toThrow();

  const without = new KeyringStorage(keyring, null);
  expect(await without.isAvailable()).toBe(false);
  await expect(without.seal("secret")).rejects.toThrow("no keyring");
});
