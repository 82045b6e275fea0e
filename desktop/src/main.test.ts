import { beforeAll, describe, expect, test, vi } from "vitest";
import { missingForDriver, openApp } from "../../scripts/appDriver.mjs";
import { buildIfChanged } from "../../scripts/build.mjs";

const missing = missingForDriver();
describe.skipIf(missing.length > 0)(`the whole application (needs ${missing.join(", ") || "nothing more"})`, () => {
  beforeAll(() => buildIfChanged(), 120_000);

  test("opens the sample plan, sharp at the window's pixel ratio", async () => {
    const app = await openApp({ files: ["--force-device-scale-factor=2"], width: 1600, height: 1000 });
    // The lower half shows nothing but the sheet and what lies around it.
    await vi.waitFor(async () => {
      const { pixels } = await app.stillPicture();
      const sheet = pixels.subarray(pixels.length / 2).filter((_, index) => index % 3 === 0);
      expect(sheet.filter((red) => red < 100).length / sheet.length).toBeGreaterThan(0.01);
    }, 60_000);
    const ratios = await app.evaluate(`[...document.querySelectorAll("canvas")]
      .filter((canvas) => canvas.checkVisibility() && canvas.width > 600)
      .map((canvas) => Math.round((canvas.width / canvas.getBoundingClientRect().width) * 100) / 100)`);
    await app.close();
    expect(new Set(ratios as number[])).toEqual(new Set([2]));
  }, 90_000);
});
