/*
 * Drives the complete frame in a real browser to see what a person would see while side panels
 * change places and while help points at a control. Both tests open a drawing first, since panels
 * and commands work on one.
 */
import { openBytes } from "@app/drawings/opening/openBytes";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { helpCommands, searchHelp } from "@app/ui/help/searchHelp";
import { endShowMe, showMe } from "@app/ui/help/showMe";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { beforeEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { showFrame, soon } from "./testFrame";

beforeEach(showFrame);

/**
 * Names the side places that are in the page at this instant. Two at once come out joined by a
 * comma, "beside left,beside right", so an overlap differs from either side alone.
 */
const sides = () => [...document.querySelectorAll(".beside")].map(({ className }) => className).join();

test("in a narrow window a panel stays until the one on the other side is ready", async () => {
  await page.viewport(900, 700);
  await openBytes(testDrawing([""]), "plan.pdf");
  showRightPanel("notes");
  await soon(() => expect(document.querySelector(".beside.right .panel")).not.toBeNull());
  const seen = new Set<string>();
  let frame = requestAnimationFrame(function look() {
    seen.add(sides());
    frame = requestAnimationFrame(look);
  });
  // Sampling already runs when the switch starts. An empty frame or one with both sides would add
  // a third entry to the set.
  showLeftPanel("bookmarks");
  await soon(() => expect(document.querySelector(".beside.left .panel")).not.toBeNull());
  showRightPanel("search");
  await soon(() => expect(document.querySelector(".beside.right .panel")).not.toBeNull());
  cancelAnimationFrame(frame);
  expect([...seen].sort()).toEqual(["beside left", "beside right"]);
});

test("help finds the control of every command that it offers to show", { timeout: 60_000 }, async () => {
  await openBytes(testDrawing([""]), "plan.pdf");
  const missing: string[] = [];
  for (const command of helpCommands()) {
    const found = searchHelp(command.label, [command], () => undefined).find(({ kind }) => kind === "command");
    const target = found?.kind === "command" ? found.target : null;
    // A command for which help gives no target is passed over, not counted as missing.
    if (target && !(await showMe(target))) missing.push(command.id);
  }
  endShowMe();
  // The one is in the desktop application alone, the other on maps.
  expect(missing).toEqual(["saveAs", "tool:geoPoint"]);
});
