/*
 * Runs the whole way of a kept sheet in a real browser: a sheet is laid out and kept, and what was
 * handed to the shell is fed back as if at the next start. The picture must then cover the same
 * place, and go away or never appear when the file or the page differs.
 */
import type { OpenedFile } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { afterEach, expect, test, vi } from "vitest";
import { checkKeptSheet, endKeptSheet, keepSheet, showKeptSheet } from "./keptSheet";

const opened = (digest: string) => ({ token: "token", name: "plan.pdf", state: { size: 9, digest } }) as OpenedFile;

function sheetOnPage() {
  const [box, paper, pixels] = [document.createElement("div"), document.createElement("div"), makePixels()];
  // Four different insets and a fractional offset, so that mixed-up sides or rounding would show
  // in the comparison of places.
  box.style.cssText = "position:fixed;inset:30px 20px 10px 40px;background:rgb(1, 2, 3)";
  paper.style.cssText = "position:absolute;left:12.5px;top:4px;width:100px;height:60px";
  paper.append(pixels);
  box.append(paper);
  document.body.append(box);
  return { box, paper, pixels };
}

function makePixels(): HTMLCanvasElement {
  // Twice as many pixels as the 100px it is shown at, as on a dense screen. The kept picture must
  // have all 200.
  const pixels = Object.assign(document.createElement("canvas"), { width: 200, height: 120 });
  pixels.style.width = "100px";
  pixels.getContext("2d")!.fillRect(0, 0, 10, 10);
  return pixels;
}

const picture = () => document.querySelector("img");

afterEach(endKeptSheet);

test("the next start shows the sheet in its place, unless the page or the file is another", async () => {
  const keep = vi.fn();
  const settings = { theme: null };
  const sheet = sheetOnPage();
  const place = sheet.pixels.getBoundingClientRect().toJSON();
  // Takes more than three seconds, since `keepSheet` waits that long before it encodes the
  // picture.
  await keepSheet({ settings, keepSheet: keep } as unknown as QuorvelDesktop, opened("one"), sheet);
  sheet.box.remove();
  // The third argument is the look as JSON text, which goes back in unchanged.
  const look: string = keep.mock.calls[0]![2];
  const next = { settings, keepSheet: keep, keptSheet: { name: "plan.pdf", digest: "one", look } };

  await showKeptSheet(next as unknown as QuorvelDesktop);
  expect(picture()!.getBoundingClientRect().toJSON()).toEqual(place);
  expect(picture()!.naturalWidth).toBe(200);
  checkKeptSheet(opened("one"));
  expect(picture()).not.toBeNull();
  // The digest differs from the one the sheet was kept with, so the picture is taken down.
  checkKeptSheet(opened("another"));
  expect(picture()).toBeNull();

  // A decoding that never settles: only the time limit inside `showKeptSheet` lets the next call
  // finish.
  const decode = vi.spyOn(HTMLImageElement.prototype, "decode").mockReturnValue(new Promise(() => {}));
  await showKeptSheet(next as unknown as QuorvelDesktop); // the application starts out of sight, too
  decode.mockRestore();
  endKeptSheet();

  // The theme is part of what the page is compared by, so a dark one no longer matches the look
  // kept with `null`.
  const dark = { ...next, settings: { theme: { mode: "dark" } } };
  await showKeptSheet(dark as unknown as QuorvelDesktop);
  expect(picture()).toBeNull();
});
