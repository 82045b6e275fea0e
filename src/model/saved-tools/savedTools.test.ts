import { customScale } from "@quorvel/measure/scales/drawingScale";
import { afterEach, describe, expect, test, vi } from "vitest";
import { readSavedTool, type SavedTool } from "./savedTool";
import { loadSavedTools, savedToolsHooks, saveSavedTools } from "./savedToolStorage";
import { linkFromEngine, linkToEngine, readLinkTarget, toolLinkLabel } from "./toolLinks";
import { parseScaleRatio, placementScale, readBaselineScale } from "./toolScales";
import { mergeSavedTools, readToolSetFile, writeToolSetFile } from "./toolSetFile";

const door = { id: "d1", name: "Door", set: "Doors", tool: "count", style: { color: "#FF0000" } };

function savedTool(record: object = {}): SavedTool {
  const read = readSavedTool({ ...door, ...record }, 0);
  if (!read.ok) throw new Error(read.reason);
  return read.tool;
}

function file(record: object): string {
  return JSON.stringify({ format: "quorvel-markup-toolset", version: 2, tools: [door], ...record });
}

/** A page's storage that refuses what goes beyond its room. */
function memoryStorage(room = Number.POSITIVE_INFINITY) {
  const texts = new Map<string, string>();
  return {
    texts,
    getItem: (key: string) => texts.get(key) ?? null,
    setItem(key: string, text: string) {
      const others = [...texts].filter(([other]) => other !== key).reduce((sum, [, kept]) => sum + kept.length, 0);
      if (others + text.length > room) throw new Error("quota exceeded");
      texts.set(key, text);
    },
  };
}

describe("tool set files", () => {
  test("a tool with all it can have reads as it was written", () => {
    const tool = savedTool({
      subject: " Fire door ",
      layer: "Doors",
      style: {
        color: "#00ff00",
        width: 2,
        fill: "#ffffff",
        dashed: true,
        hatch: "cross",
        hatchAngle: 30,
        textAlign: "right",
      },
      mode: "properties",
      shape: '<xfdf xmlns="x"></xfdf>',
      sequence: { style: "RomanBig", prefix: "D-" },
      counter: { doc: "plan.pdf", next: 4, pages: {}, placed: [{ ids: ["a"], page: 0, value: 3 }] },
      scale: "1:50",
      sizeScale: 2,
      link: { kind: "page", page: 3 },
      symbol: "valve",
      columns: [{ name: "Supplier", value: "Acme" }, { name: "Zone" }],
      countShape: "square",
      countCode: "CO2",
      measure: { units: "ft", precision: 0.01 },
    });
    expect(Object.keys(tool)).toHaveLength(19);
    const text = writeToolSetFile([tool]);
    expect(readToolSetFile(text)).toEqual({ ok: true, tools: [tool] });
    expect(readToolSetFile(text.replace('"version": 2', '"version": 1'))).toEqual({ ok: true, tools: [tool] });
  });

  test.each([
    ["{", "The file is not valid JSON."],
    ["[]", "This is not a Quorvel tool set file."],
    [file({ version: 3 }), "Tool set version 3 is not supported. Expected version 1 or 2."],
    [file({ tools: {} }), "The tool set has no tools list."],
    [file({ tools: Array(501).fill(door) }), "The tool set has 501 tools; at most 500 are kept."],
    [file({ tools: [door, 7] }), "Tool 2 is not an object."],
    [file({ tools: [{ ...door, name: "  " }] }), "Tool 1 has no name."],
    [file({ tools: [{ ...door, tool: "laser" }] }), 'Tool 1 "Door" uses an unknown tool "laser".'],
    [file({ tools: [{ ...door, style: "red" }] }), 'Tool 1 "Door" has no style.'],
    [file({ tools: [{ ...door, style: { color: "red" } }] }), 'Tool 1 "Door" has a colour that is not #rrggbb.'],
  ])("refuses %.60s", (text, reason) => expect(readToolSetFile(text)).toEqual({ ok: false, reason }));

  test("leaves out what breaks its rule", () => {
    const bare = savedTool();
    expect(bare).toEqual({
      id: "d1",
      name: "Door",
      set: "Doors",
      tool: "count",
      subject: "",
      layer: "Markups",
      style: { color: "#ff0000", width: 1, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter" },
    });
    const broken = {
      mode: "other",
      shape: "<svg/>",
      counter: { next: 4 },
      sizeScale: -1,
      link: { kind: "url", url: "javascript:alert(1)" },
      columns: [{ name: " " }, 4],
      countCode: "C-1",
      measure: 5,
      style: { ...door.style, fill: "red", hatchSpacing: 9, lineStyle: "cloud" },
    };
    expect(savedTool(broken)).toEqual(bare);
    expect(savedTool({ sizeScale: 1 })).toEqual(bare);
    expect(savedTool({ sizeScale: 250 }).sizeScale).toBe(100);
    expect(savedTool({ columns: [{ name: "Zone" }, { name: "zone", value: "2" }] }).columns).toEqual([
      { name: "Zone" },
    ]);
    expect(savedTool({ measure: { units: "cubits", precision: 99.6 } }).measure).toMatchObject({
      units: "both",
      precision: 64,
    });
  });
});

test("merging numbers names that are taken, and replaces only when asked", () => {
  const tools = [savedTool(), savedTool({ id: "d2", name: "Door (2)" }), savedTool({ id: "w", name: "Window" })];
  const merged = mergeSavedTools(tools, [savedTool()]);
  expect(merged[3].name).toBe("Door (3)");
  expect(merged[3].id).toMatch(/^ts-\w+-\w+-\w{5}$/);

  const wide = savedTool({ subject: "wide" });
  const replaced = mergeSavedTools(tools, [wide, savedTool({ subject: "narrow" })], true);
  expect(replaced[0]).toBe(wide);
  expect(replaced[3]).toMatchObject({ name: "Door (3)", subject: "narrow" });

  const long = savedTool({ name: "x".repeat(80) });
  expect(mergeSavedTools([long], [long])[1].name).toBe(`${"x".repeat(76)} (2)`);
});

describe("the stored tool chest", () => {
  const TOOLS = "quorvel-markup.toolsets.v1";
  const KEPT = "quorvel-markup.toolsets.kept.v1";

  afterEach(() => {
    savedToolsHooks.keptAside = null;
  });

  test("comes back as it was saved", () => {
    const storage = memoryStorage();
    expect(loadSavedTools(storage)).toEqual({ ok: true, tools: [] });
    expect(saveSavedTools(storage, [savedTool()])).toBeNull();
    expect(loadSavedTools(storage)).toEqual({ ok: true, tools: [savedTool()] });
    expect([...storage.texts.keys()]).toEqual([TOOLS]);
  });

  test("is put aside before the first write when it could not be read", () => {
    const storage = memoryStorage();
    const keptAside = vi.fn();
    savedToolsHooks.keptAside = keptAside;
    const damaged = file({ tools: [door, { name: "Odd" }] });
    storage.texts.set(TOOLS, damaged);
    expect(loadSavedTools(storage)).toEqual({
      ok: false,
      reason: 'Saved tools were not loaded: Tool 2 "Odd" uses an unknown tool "".',
    });
    expect(saveSavedTools(storage, [savedTool()])).toBeNull();
    expect(saveSavedTools(storage, [])).toBeNull();
    expect(storage.texts.get(KEPT)).toBe(damaged);
    expect(keptAside.mock.calls).toEqual([[KEPT]]);

    // A second one doesn't cost the first.
    storage.texts.set(TOOLS, "{");
    saveSavedTools(storage, []);
    expect(storage.texts.get(KEPT)).toBe(damaged);
    expect(storage.texts.get(`${KEPT}.2`)).toBe("{");
  });

  test("is never written over when there is no room to put it aside", () => {
    const storage = memoryStorage(1000);
    const damaged = `{${" ".repeat(600)}`;
    storage.texts.set(TOOLS, damaged);
    expect(saveSavedTools(storage, [])?.reason).toBe(
      "Saved tools could not be written. Browser storage may be full or blocked.",
    );
    expect([...storage.texts]).toEqual([[TOOLS, damaged]]);
  });

  test("refuses what can't be kept", () => {
    const large = savedTool({ shape: `<xfdf>${"x".repeat(1_200_000)}` });
    expect(saveSavedTools(null, [])?.reason).toBe("This browser does not allow saving tools.");
    expect(saveSavedTools(memoryStorage(), Array(501).fill(large))?.reason).toBe(
      "At most 500 tools can be kept. Delete some first.",
    );
    expect(saveSavedTools(memoryStorage(), [large, large, large])?.reason).toBe(
      "The tool chest is too large to keep in this browser. Delete some tools first.",
    );
  });
});

test.each([
  ["https://Example.com/a", "https://example.com/a"],
  ["http://user:secret@example.com", null],
  ["https://example.com/a b", null],
  ["file:///etc/passwd", null],
  [`https://example.com/${"é".repeat(1000)}`, null], // its normal form is too long to be read again
])("the address %.40s is kept as %s", (url, kept) =>
  expect(readLinkTarget({ kind: "url", url })).toEqual(kept && { kind: "url", url: kept }),
);

test("links go to and fro between tools and drawings", () => {
  const page = linkFromEngine({ enabled: true, kind: "goto-file", path: "", page: 8 })!;
  expect(toolLinkLabel(page)).toBe("Go to page 9");
  expect(linkToEngine(page, 9)).toEqual({ kind: "page", page: 8 });
  expect(linkToEngine(page, 5)).toBeNull();
  expect(linkFromEngine({ enabled: true, kind: "goto-file", path: "other.pdf", page: 0 })).toBeNull();
  expect(linkFromEngine({ enabled: false, kind: "uri", uri: "https://example.com" })).toBeNull();
  expect(toolLinkLabel(linkFromEngine({ enabled: true, kind: "uri", uri: "https://example.com:81/a" })!)).toBe(
    "Open example.com:81",
  );
});

test("reads ratios and sizes copies to the page", () => {
  expect(["1 : 50", "2:1", "0:5", "1:2000000", "1-50", "1:50:2"].map(parseScaleRatio)).toEqual([
    50,
    0.5,
    null,
    null,
    null,
    null,
  ]);
  expect(readBaselineScale(" 1 : 50 ", true)).toEqual({ baselineScale: "1:50", doScale: true });
  expect(readBaselineScale("  ", true)).toEqual({});
  expect(readBaselineScale("1:200000", true)).toEqual({ error: "A ratio such as 1:50" });

  const pageScale = customScale(1, "mm", 100, "mm");
  const set = { baselineScale: "1:50", doScale: true, pageScale };
  expect(placementScale(set)).toBeCloseTo(0.5);
  expect(placementScale({ ...set, itemScale: 3 })).toBeCloseTo(1.5);
  expect(placementScale({ ...set, doScale: false, itemScale: -3 })).toBe(1);
  expect(placementScale({ ...set, pageScale: null })).toBe(1);
  expect(placementScale({ ...set, itemScale: 1000 })).toBe(100);
});
