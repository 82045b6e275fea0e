/*
 * Switches layers on made-up files and checks which ones show when the drawing is opened again.
 * Each fake file numbers its layers by position, so a layer added in front shifts the ids of the
 * rest. switchAsBefore runs on a config before noteSwitched, as it records what the file itself
 * says.
 */
import type { Drawing } from "@app/state/drawing/drawing";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { expect, test } from "vitest";
import { forgetSwitched, noteSwitched, switchAsBefore } from "./switchedLayers";

/** The layers of a file as it is read anew, "-" before those that it hides. */
function opened(...layers: readonly string[]) {
  const groups = new Map(
    layers.map((layer, id) => [`${id}R`, { name: layer.replace("-", ""), visible: layer[0] !== "-" }]),
  );
  const config = {
    [Symbol.iterator]: () => groups.entries(),
    setVisibility: (id: string, visible: boolean) => groups.set(id, { ...groups.get(id)!, visible }),
  } as unknown as OptionalContentConfig;
  return { config, shown: () => [...groups.values()].filter(({ visible }) => visible).map(({ name }) => name) };
}

test("layers stay as a person switched them until the file says otherwise, or they are forgotten", () => {
  // An empty object will do, as the drawing serves only as a key.
  const drawing = {} as Drawing;
  const shownAgain = (...layers: readonly string[]) => {
    const { config, shown } = opened(...layers);
    switchAsBefore(drawing, config);
    return shown();
  };
  const { config } = opened("Walls", "Doors", "-Text");
  switchAsBefore(drawing, config);
  config.setVisibility("0R", false);
  config.setVisibility("2R", true);
  noteSwitched(drawing, config);
  // Walls has moved from 0R to 1R and is still found by its name.
  expect(shownAgain("New", "Walls", "Doors", "-Text")).toEqual(["New", "Doors", "Text"]);
  // All three layers now differ from what the file said at the switching, so the file wins.
  expect(shownAgain("-Walls", "-Doors", "Text")).toEqual(["Text"]);
  forgetSwitched(drawing);
  expect(shownAgain("Walls", "Doors", "-Text")).toEqual(["Walls", "Doors"]);
});

test("a layer that was hidden stays so on the revision of its sheet, also when the file hid it", () => {
  const drawing = {} as Drawing;
  const shownAgain = (...layers: readonly string[]) => {
    const { config, shown } = opened(...layers);
    switchAsBefore(drawing, config);
    return shown();
  };
  const { config } = opened("Walls", "Doors", "-Text");
  switchAsBefore(drawing, config);
  config.setVisibility("0R", false);
  noteSwitched(drawing, config);
  const revised = ["Walls", "Doors", "-Text", "Walls", "Doors", "Text", "New"];
  // The second Walls and Text are hidden because their known namesakes were off. Doors was on, and
  // New has no namesake.
  expect(shownAgain(...revised)).toEqual(["Doors", "Doors", "New"]);
  // Opening the revision again must not flip the layers that were hidden by name.
  expect(shownAgain(...revised)).toEqual(["Doors", "Doors", "New"]);
  expect(shownAgain("Walls", "Doors", "-Text")).toEqual(["Doors"]);
});
